#pragma once

#include "engine/param_mapping.h"

#include <QDataStream>

// Pipes and mappings as preset files and drag data hold them. The serial line has another form.
// Whoever reads looks at the stream's status afterwards.

// 11 bytes of the 12-byte record, in the order 10, 3 2 1 0, 7 6 5 4, 9 8. Byte 11, the link to the
// next pipe, is left out: the order of the pipes says the same.
void writeStoredPipe(QDataStream &stream, const pipe_t &pipe);
pipe_t readStoredPipe(QDataStream &stream);

// The 8 bytes of the record, from the last to the first.
void writeStoredMapping(QDataStream &stream, const ParamMapping &mapping);
ParamMapping readStoredMapping(QDataStream &stream);
