/*
 * Converts comments to and from the byte block that carries them, and measures that block. Writer
 * and reader agree on one count byte, then text, end mark and two key bytes for a comment. The
 * size functions count the same bytes, so the room they report is what the encoder accepts.
 */
#include "model/preset/annotations.h"

#include <algorithm>

namespace {

constexpr char textEnd = '\xFF';  // occurs in no UTF-8 text
constexpr int entryOverhead = 3;  // the end of the text and the key
constexpr int mostComments = 255; // the block begins with their number

} // namespace

QByteArray encodeAnnotations(const Annotations &comments, int capacity)
{
    // Holds the place of the count, which is known only after the loop.
    QByteArray block(1, 0);
    int count = 0;
    for (auto comment = comments.begin(); comment != comments.end(); ++comment) {
        const QByteArray text = comment->toUtf8();
        if (block.size() + text.size() + entryOverhead > capacity)
            break;
        block += text;
        block += textEnd;
        block += static_cast<char>(comment.key() >> 8);
        block += static_cast<char>(comment.key());
        ++count;
    }
    block[0] = static_cast<char>(count);
    return block;
}

DecodedAnnotations decodeAnnotations(const QByteArray &block)
{
    // The -1 of an empty block cannot equal `read`, so such a block does not pass as whole.
    const int count = block.isEmpty() ? -1 : static_cast<uchar>(block[0]);
    Annotations comments;
    int read = 0;
    for (int start = 1; read < count && start < block.size(); ++read) {
        const int end = block.indexOf(textEnd, start);
        if (end < 0 || end + entryOverhead > block.size())
            break;
        const int key =
            static_cast<uchar>(block[end + 1]) << 8 | static_cast<uchar>(block[end + 2]);
        // With its length given, a text goes on behind a NUL.
        comments[static_cast<quint16>(key)] = QString::fromUtf8(block.data() + start, end - start);
        // Steps over the key as well, whose bytes may be 0xFF themselves.
        start = end + entryOverhead;
    }
    // The size is measured anew because an invalid byte decodes to a replacement character, which
    // takes three bytes in UTF-8.
    return {comments, read == count && annotationsByteSize(comments) <= annotationBlockCapacity};
}

int annotationsByteSize(const Annotations &comments)
{
    int size = 1;
    for (const QString &text : comments)
        size += text.toUtf8().size() + entryOverhead;
    return size;
}

int annotationsFreeBytes(const Annotations &comments, int capacity)
{
    return std::max(0, capacity - annotationsByteSize(comments));
}

int annotationTextCapacity(const Annotations &comments, int capacity)
{
    if (comments.size() >= mostComments)
        return 0;
    // With no comments, a capacity of 1024 leaves 1023 bytes free and 1020 for the text.
    return std::max(0, annotationsFreeBytes(comments, capacity) - entryOverhead);
}
