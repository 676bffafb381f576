#pragma once

#include "automation/api_values.h"

struct ApiEditor;

// The names of the ports: the preset's own, the device's default ones, and those that show.

ApiReply apiPortNames(ApiEditor &editor);
// The preset's names change in an undo step, the default ones on the device and at once.
ApiReply apiSetPortNames(ApiEditor &editor, const QJsonObject &body);
