#pragma once

#include "model/i_pipe_name_provider.h"

#include <QIcon>

// How a pipe looks: a rounded card in the colour of its group, with the group's sign and, below it,
// the pipe's label. An unknown kind has no picture.

QSize pipePictureSize(); // at the present zoom; 64 x 80 at 100 %
// The label may have several lines.
QPixmap pipePicture(const pipe_t &pipe, const QString &label, double devicePixelRatio);
// What the grid shows; documents take it as DocumentServices::pipeIcon.
QIcon pipeIcon(const pipe_t &pipe, const IPipeNameProvider *names);
// For lists: the sign alone on a small card.
QIcon pipeGroupIcon(const pipe_t &pipe);
QSize pipeGroupIconSize();
