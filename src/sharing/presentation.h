#pragma once

#include "sharing/records.h"

#include <QImage>

// Makes what the service sends fit to be shown. Any thread may call these functions.

QString htmlToPlainText(const QString &html);
// Turns the title and the excerpt from HTML into plain text, and cuts what no item can show.
void makePlain(presetgarden::Patch &patch);

// What a preset's description has room for, in pixels at a pixel ratio of 2.
constexpr QSize largestArtwork(400, 240);
// A larger picture is scaled down. Null for a huge one, and for what is no picture of pixels.
QImage decodeArtwork(QByteArray bytes);
// The square in the middle, 80 logical pixels wide at a pixel ratio of 2. Null for a null image.
QImage makeThumbnail(const QImage &image);

// "3 days ago"
QString modifiedText(const presetgarden::Patch &patch);
