#pragma once

#include "model/pipes/descriptors.h"

#include <optional>

// What the editor knows of each kind of pipe, in one row: the name that the grid, the preset JSON
// and the menus use, the record of a new one, and the descriptor.
struct PipeKind {
    int kind; // in the record; an LFO has two, and the modes of kind 38 are kinds of their own here
    const char *name;
    pipe_t (*makeDefault)();
    descriptors::Maker *makeDescriptor;
};

std::span<const PipeKind> pipeKinds();            // in the order of the numbers
const PipeKind *findPipeKind(const pipe_t &pipe); // null for an empty or unknown record

// "Unknown" for a record of no kind.
QString getPipeDisplayName(const pipe_t &pipe);
// The same, as messages about parameters say it: every kind 38 is a "Note to Degree".
QString pipeTypeDisplayName(const pipe_t &pipe);
// The default record that a name stands for; names are compared exactly.
std::optional<pipe_t> pipeFromTypeName(const QString &name);
