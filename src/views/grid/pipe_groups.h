#pragma once

#include "engine/pipe.h"

#include <QColor>
#include <QStringList>

#include <span>

// Kinds that belong together: in the palette under one heading, in the grid by their colour.
struct PipeGroup {
    const char *name;
    QColor color;      // light enough for dark text
    QStringList kinds; // by their names
};

std::span<const PipeGroup> pipeGroups();
const PipeGroup *findPipeGroup(const pipe_t &pipe); // null for an unknown kind
