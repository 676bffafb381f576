#pragma once

#include "model/i_pipe_name_provider.h"

#include <QIcon>

// How a pipe looks: a rounded card in the colour of its group, with the group's sign and, below it,
// the pipe's label. All pictures are drawn from one SVG per group.

QString pipeIconSvg(const pipe_t &pipe); // its resource; empty for an unknown kind
// The SVG with a label of several lines, 64 x 80.
QByteArray labelPipeIconSvg(const QString &resource, const QString &label);

// The picture of a cell at the present zoom; documents take it as DocumentServices::pipeIcon.
QIcon pipeIcon(const pipe_t &pipe, const IPipeNameProvider *names);
QIcon pipeGroupIcon(const pipe_t &pipe, int size); // the sign alone, on a square card
