#pragma once

#include "engine/param_mapping.h"

#include <QDataStream>

// Pipes and mappings as preset files and dragged pipes hold them. Of a pipe's record the link to
// the next one is left out.
QDataStream &operator<<(QDataStream &stream, const pipe_t &pipe);
QDataStream &operator>>(QDataStream &stream, pipe_t &pipe);
QDataStream &operator<<(QDataStream &stream, const ParamMapping &mapping);
QDataStream &operator>>(QDataStream &stream, ParamMapping &mapping);
