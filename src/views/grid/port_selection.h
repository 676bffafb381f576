#pragma once

#include "engine/pipe_graph.h"
#include "model/pipes/port_names.h"

#include <optional>

class QWidget;

// The ports that all inputs or all outputs of one port can change to.
struct PortChoice {
    std::array<QString, portCount> labels;
    PipeGraph::FreePorts isFree; // false where the port would close a loop
    int current;
};

// Empty when the user cancels.
std::optional<int> choosePort(const PortChoice &choice, QWidget *parent);
