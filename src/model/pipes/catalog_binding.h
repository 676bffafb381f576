#pragma once

#include "engine/pipe.h"

#include <QJsonObject>

#include <optional>

// The record of `current` (a CC, CC RPN or CC NRPN pipe) after it was set to a parameter from the
// catalog; empty for a parameter that no pipe can send.
std::optional<pipe_t> pipeFromCatalogBinding(const QJsonObject &binding, const pipe_t &current);
