#pragma once

#include <QJsonArray>

// The registered parameters that the MIDI standard defines for every synthesizer, in the form in
// which the catalog gives its bindings.
QJsonArray standardRpnBindings();
