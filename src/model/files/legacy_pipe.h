#pragma once

#include "engine/pipe.h"

#include <QDataStream>

#include <map>
#include <vector>

// What became of a pipe that an older version stored.
struct UpgradedPipe {
    pipe_t pipe;
    std::map<ParamIndex, ParamIndex> movedParams; // old number to new, for its mappings
};

// Reads one pipe of a file of that format and brings it up to date. An old Filter can become two
// pipes. Links are not stored; whoever reads looks at the stream's status.
std::vector<UpgradedPipe> readPipeRecord(QDataStream &stream, int format);
