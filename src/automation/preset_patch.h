#pragma once

#include "automation/api_values.h"

struct ApiEditor;

// The open preset as JSON, and the edit that AI clients make: a patch on that JSON.

ApiReply apiCurrentPreset(ApiEditor &editor);
// The result is checked like a file. It becomes one undo step, or nothing changes.
ApiReply apiApplyPresetPatch(ApiEditor &editor, const QJsonObject &body);
