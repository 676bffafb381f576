#pragma once

#include "automation/api_values.h"

struct ApiEditor;

// A client brings a device and the editor together. It must confirm that another device is left,
// and that the open preset gives way to a different one.

ApiReply apiConnectAssessment(ApiEditor &editor, const QJsonObject &body); // changes nothing
ApiReply apiConnect(ApiEditor &editor, const QJsonObject &body);
