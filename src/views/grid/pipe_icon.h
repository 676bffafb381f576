#pragma once

#include "model/pipes/pipe_descriptor.h"

#include <QIcon>

// How a pipe looks: a rounded card in the colour of its group, with the sign of its kind and, below
// it, the pipe's label. An unknown kind has no picture.

QSize pipePictureSize(); // at the present zoom; 64 x 80 at 100 %
// The label may have several lines.
QPixmap pipePicture(const pipe_t &pipe, const QString &label, double devicePixelRatio);
QIcon pipeIcon(const pipe_t &pipe, const IPipeContext &context); // what the grid shows
// For lists and texts: the sign alone on a tile, which is 40 x 30 at scale 1.
QPixmap pipeSign(const pipe_t &pipe, double scale, double devicePixelRatio);
QSize pipeSignSize(double scale);
// Signs for pipes of known kinds. Another thread paints them; an icon waits when it is first drawn.
QList<QIcon> pipeSignIcons(const QList<pipe_t> &pipes, double scale, double devicePixelRatio);
