#pragma once

#include "model/preset/midi_pipeline_table_model.h"

#include <QMimeData>

#include <optional>

// Pipes and comments on their way from one place of a grid to another, or to another program. What
// comes in is checked: it may come from anywhere.

struct PipeDrag {
    Cell source; // of the first pipe; invalid for a new pipe from the palette
    std::vector<StoredPipe> pipes;
};

struct CommentDrag {
    int sourceRow;
    QString text;
};

// The base of the drags that come from this program's own pane of shared presets. The type tells
// them: other programs may offer the same formats.
class SharedPresetData : public QMimeData
{
    Q_OBJECT
};

namespace drag {

inline constexpr char pipesFormat[] = "application/x-midipipes",
                      commentFormat[] = "application/x-comment",
                      sharedPresetFormat[] = "application/x-zentrix-online-preset";

// Pipes are their source column and row (32 bits each), then the records as record_stream.h writes
// them; their mappings travel in a format of their own. A comment is its row and its text.
void write(QMimeData &data, const PipeDrag &pipes);
void write(QMimeData &data, const CommentDrag &comment);
void writeOwner(QMimeData &data, quint64 token);

std::optional<PipeDrag> readPipes(const QMimeData &data); // at least one pipe
std::optional<CommentDrag> readComment(const QMimeData &data);
bool isSharedPreset(const QMimeData &data);
bool isFrom(const QMimeData &data, quint64 token);

} // namespace drag
