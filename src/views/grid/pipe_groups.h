#pragma once

#include "engine/pipe.h"

#include <QStringList>

#include <span>

// Kinds that belong together: in the palette under one heading, in the grid by colour and sign.
struct PipeGroup {
    const char *name;
    const char *picture; // its SVG; null: ports have one for each kind of port
    QStringList kinds;   // by their names
};

std::span<const PipeGroup> pipeGroups();
const PipeGroup *findPipeGroup(const pipe_t &pipe); // null for an unknown kind
