#pragma once

#include <QByteArray>
#include <QMap>
#include <QString>

// The comments of a preset by key. The key places a comment among the pipelines: its high byte is
// the number of pipelines above it, its low byte orders the comments of one gap. A pipeline sorts
// as the last key of the gap above it, so sorting by key gives the rows of the grid.
using Annotations = QMap<quint16, QString>;
constexpr int pipelineKey(int generatorOrder) { return generatorOrder * 256 + 255; }

// Comments travel to the device and into files as one block: their count, then for each its text in
// UTF-8, the byte 0xFF and the key, high byte first. `capacity` limits the whole block.
constexpr int annotationBlockCapacity = 1024;

// Leaves out the first comment that does not fit, and all behind it.
QByteArray encodeAnnotations(const Annotations &comments, int capacity = annotationBlockCapacity);

struct DecodedAnnotations {
    Annotations comments; // of a damaged block, the complete entries before the damage
    bool isWhole; // neither damaged, nor more than a block can hold when it is written again
};
DecodedAnnotations decodeAnnotations(const QByteArray &block);

// Sizes of the block, and of the room in it, in bytes.
int annotationsByteSize(const Annotations &comments);
int annotationsFreeBytes(const Annotations &comments, int capacity);
// For the text of one more comment.
int annotationTextCapacity(const Annotations &comments, int capacity);
