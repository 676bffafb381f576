#pragma once

#include "engine/midi_mappings.h"
#include "engine/pipe_graph.h"
#include "model/preset/annotations.h"

#include <optional>
#include <vector>

// A place in the grid: a row, and in a pipeline a pipe of its chain.
struct Cell {
    int row = -1, column = -1;

    bool isValid() const { return row >= 0 && column >= 0; }
    friend bool operator==(const Cell &, const Cell &) = default;
};

// A pipe that was taken out of the grid, with what has to come back with it.
struct StoredPipe {
    pipe_t record{};
    std::vector<MidiMappings::param_info_t> mappings; // they return under new numbers
    QByteArray panelState;                            // of the properties pane; null: none
};

// The pipes and comments of a preset as the rows of a grid: a row is a pipeline, one pipe per
// column, or a comment. Rows are worked out from the stores; whoever changes the stores past this
// class calls rebuildRows() afterwards.
class MidiPipelineTableModel
{
public:
    enum RowKind { NoRow = -1, PipelineRow = 0, CommentRow = 1 };

    struct Row {
        RowKind kind;
        int columnCount; // 1 for a comment
        int port;        // the port list of the first pipe; -1 for a comment
        pipe_id_t firstPipe;
        int key; // sorts the rows; a comment's key in Annotations
    };

    void attach(MidiPipes &pipes, MidiMappings &mappings);
    void clear();
    void rebuildRows();

    const std::vector<Row> &rows() const { return m_rows; }
    int getRowCount() const { return static_cast<int>(m_rows.size()); }
    RowKind getRowType(int row) const;
    int getColumnCount(int row) const; // 0 outside the grid
    int getColumnSpan() const;         // columns that a view offers, with room to add pipes
    bool hasPipelineRow() const;

    pipe_id_t getPipeIdAt(Cell cell) const; // 0: none
    pipe_t getPipeAt(Cell cell) const;      // the empty record when there is none
    Cell findPipe(pipe_id_t id) const;      // invalid for a pipe in no row
    std::optional<int> findPipeOfType(int row, int kind) const; // the first column with that kind
    StoredPipe storedPipe(Cell cell) const
    {
        return {getPipeAt(cell), m_mappings->mappingsOfPipe(getPipeIdAt(cell)), {}};
    }

    // Whether a pipeline starts or ends at the port.
    bool isPortUsed(int port) const;
    // A destination for an output at the end of the row that closes no loop: `port` or, when it is
    // virtual, another virtual one.
    std::optional<port_t> findLoopFreePort(int port, int row) const;

    const PipeGraph &graph() const { return m_graph; }

    // Edits. They keep the rows up to date; the caller makes sure that the result is sound.
    void setParams(pipe_id_t id, const std::vector<std::pair<ParamIndex, std::uint32_t>> &changes);
    void storeRecord(pipe_id_t id, const pipe_t &record);       // keeps the pipe's links
    pipe_id_t insertPipeline(int row, const StoredPipe &first); // a new row; 0: there is no room
    pipe_id_t insertPipeAt(Cell cell, const StoredPipe &pipe);  // column above 0 of a pipeline
    StoredPipe removePipeAt(Cell cell); // column 0 only as the last pipe of its row, which goes too
    bool moveRow(int from, int to);     // true when the comments got new keys

    const Annotations &getAnnotations() const { return m_comments; }
    void setAnnotations(const Annotations &comments);
    QString getComment(int row) const; // empty for a row without one
    // The comments with one more, which stands at `row` and moves that row and those below it down.
    Annotations withComment(int row, const QString &text) const;
    Annotations withoutComment(int row) const;
    Annotations withCommentText(int row, const QString &text) const;

    int getAnnotationCapacity() const { return m_annotationCapacity; }
    void setAnnotationCapacity(int bytes) { m_annotationCapacity = bytes; }
    // How many bytes the text of that row's comment may have; for any other row, those of a new
    // comment.
    int getCommentByteLimit(int row) const;

private:
    // The grid from top to bottom: comment texts, and nothing for each pipeline.
    using Order = std::vector<std::optional<QString>>;

    Order order() const;
    static Annotations numbered(const Order &order); // deals out the keys anew, without gaps
    pipe_id_t insertAfter(pipe_id_t predecessor, const StoredPipe &pipe);

    MidiPipes *m_pipes = nullptr;
    MidiMappings *m_mappings = nullptr;
    PipeGraph m_graph;
    std::vector<Row> m_rows;
    Annotations m_comments;
    int m_annotationCapacity = annotationBlockCapacity;
};
