/*
 * Turns dragged pipes and comments into MIME data and back. Pipes and their mappings go into two
 * separate formats, and a mapping entry names its pipe by the place in the drag. Reading is strict
 * about pipes, where one bad record refuses the whole drag, but lenient about mappings, which are
 * dropped while the pipes stay. Writers and readers set the same stream version and must keep the
 * same field order.
 */
#include "model/document/pipe_drag.h"

#include "model/files/record_stream.h"

#include <map>

namespace {

constexpr char mappingsFormat[] = "application/x-midimappings";
constexpr char ownerFormat[] = "application/x-owner";
// Pipe id 0 stands for no pipe, so one slot fewer is left for real ones.
constexpr int maxPipes = MidiPipes::maxSlots - 1;

// Collects one format's bytes. m_bytes must be declared before the stream that writes into it, so
// that it is destroyed after it.
class Writer
{
public:
    Writer() : m_stream(&m_bytes, QIODevice::WriteOnly)
    {
        // A fixed version keeps the encoding the same between programs built with different Qt
        // releases. The readers must set the same one.
        m_stream.setVersion(QDataStream::Qt_5_15);
    }
    template <typename T> Writer &operator<<(const T &value)
    {
        m_stream << value;
        return *this;
    }
    QDataStream &stream() { return m_stream; }
    void putInto(QMimeData &data, const char *format) const { data.setData(format, m_bytes); }

private:
    QByteArray m_bytes;
    QDataStream m_stream;
};

// The number of mapped pipes; for each, its place in the drag, a count, and that many pairs of slot
// and record. Damaged data gives no pipe any mapping.
void readMappings(const QByteArray &bytes, std::vector<StoredPipe> &pipes)
{
    // Held apart from the pipes until the stream has been read, because an error may show up as
    // late as the last record.
    std::map<int, std::vector<MidiMappings::param_info_t>> mappings;
    QDataStream stream(bytes);
    stream.setVersion(QDataStream::Qt_5_15);
    qint32 entries = 0;
    stream >> entries;
    for (int entry = 0; entry < entries && entry < maxPipes; ++entry) {
        qint32 pipe = 0, count = 0;
        stream >> pipe >> count;
        // The count comes from the data, so the end of the stream also stops the loop. A count of
        // a million with two records behind it ends after those two.
        for (int i = 0; i < count && !stream.atEnd(); ++i) {
            qint8 slot = 0;
            stream >> slot;
            const ParamMapping mapping = readStoredMapping(stream);
            // A negative slot is skipped only after its record has been read, which keeps the
            // stream in step for the next pair.
            if (slot >= 0)
                mappings[pipe].push_back({mapping, 0, static_cast<std::uint8_t>(slot)});
        }
    }
    if (stream.status() != QDataStream::Ok)
        return;
    for (auto &[pipe, infos] : mappings) {
        // Places that no pipe of the drag has are ignored.
        if (pipe >= 0 && pipe < static_cast<int>(pipes.size()))
            pipes[pipe].mappings = std::move(infos);
    }
}

} // namespace

namespace drag {

void write(QMimeData &data, const PipeDrag &drag)
{
    Writer pipes, mappings;
    pipes << static_cast<qint32>(drag.source.column) << static_cast<qint32>(drag.source.row);
    qint32 mapped = 0;
    for (const StoredPipe &pipe : drag.pipes) {
        writeStoredPipe(pipes.stream(), pipe.record);
        mapped += pipe.mappings.empty() ? 0 : 1;
    }
    mappings << mapped;
    // Goes from the last pipe to the first. With mappings on pipes 0 and 2 it writes the count 2,
    // then the entry for 2, then that for 0. The reader goes by the stored place, so the order
    // does not matter to it.
    for (int i = static_cast<int>(drag.pipes.size()) - 1; i >= 0; --i) {
        if (drag.pipes[i].mappings.empty())
            continue;
        mappings << static_cast<qint32>(i) << static_cast<qint32>(drag.pipes[i].mappings.size());
        for (const MidiMappings::param_info_t &info : drag.pipes[i].mappings) {
            mappings << static_cast<qint8>(info.slot);
            writeStoredMapping(mappings.stream(), info.mapping);
        }
    }
    pipes.putInto(data, pipesFormat);
    mappings.putInto(data, mappingsFormat);
}

void write(QMimeData &data, const CommentDrag &comment)
{
    Writer writer;
    writer << static_cast<qint32>(comment.sourceRow) << comment.text;
    writer.putInto(data, commentFormat);
}

void writeOwner(QMimeData &data, quint64 token)
{
    Writer writer;
    writer << static_cast<qint64>(token);
    writer.putInto(data, ownerFormat);
}

std::optional<PipeDrag> readPipes(const QMimeData &data)
{
    QDataStream stream(data.data(pipesFormat));
    stream.setVersion(QDataStream::Qt_5_15);
    PipeDrag drag;
    qint32 column, row;
    stream >> column >> row;
    // The stream holds the column first, while a Cell takes the row first.
    drag.source = {row, column};
    while (!stream.atEnd() && drag.pipes.size() < maxPipes) {
        const pipe_t pipe = readStoredPipe(stream);
        // Kind 0 is an empty record, and kinds from kind::count on are unknown here.
        if (stream.status() != QDataStream::Ok || pipe.kind() == 0 || pipe.kind() >= kind::count)
            return {};
        drag.pipes.push_back({pipe, {}, {}});
    }
    if (drag.pipes.empty())
        return {};
    // Without the mappings format the data is empty, readMappings gives up at once, and the pipes
    // arrive unmapped.
    readMappings(data.data(mappingsFormat), drag.pipes);
    return drag;
}

std::optional<CommentDrag> readComment(const QMimeData &data)
{
    QDataStream stream(data.data(commentFormat));
    stream.setVersion(QDataStream::Qt_5_15);
    qint32 row;
    CommentDrag comment;
    stream >> row >> comment.text;
    comment.sourceRow = row;
    if (stream.status() != QDataStream::Ok || comment.text.isEmpty())
        return {};
    return comment;
}

bool isSharedPreset(const QMimeData &data) { return qobject_cast<const SharedPresetData *>(&data); }

bool isFrom(const QMimeData &data, quint64 token)
{
    QDataStream stream(data.data(ownerFormat));
    stream.setVersion(QDataStream::Qt_5_15);
    qint64 owner;
    stream >> owner;
    // Data without the owner format fails the status check. Comparing the number alone would let
    // it match a token of 0.
    return stream.status() == QDataStream::Ok && static_cast<quint64>(owner) == token;
}

} // namespace drag
