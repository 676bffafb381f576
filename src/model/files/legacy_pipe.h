#pragma once

#include "engine/pipe.h"

#include <QDataStream>

#include <map>
#include <vector>

// A pipe of an older file format, brought up to date.
struct UpgradedPipe {
    pipe_t pipe;
    std::map<ParamIndex, ParamIndex> movedParams; // old number to new, for its mappings
};

// Reads one pipe of a file of that format and brings it up to date. An old Filter can become two
// pipes. Links are not stored; whoever reads looks at the stream's status.
std::vector<UpgradedPipe> readPipeRecord(QDataStream &stream, int format);
