/*
 * Makes random edits to a document, with one seeded generator behind every choice. A call of
 * makeOne() draws a cell, then the sort of edit, then its arguments. Each draw moves the shared
 * generator on, so a draw that is added or left out changes the edits after it.
 */
#pragma once

#include "model/document/pipeline_model.h"
#include "model/pipes/kind_table.h"

#include <random>

// Edits a preset like somebody who tries everything. The same seed makes the same edits.
class RandomEdits
{
public:
    RandomEdits(PipelineModel &document, int seed)
        : m_document(document), m_random(static_cast<unsigned>(seed))
    {}

    // Gives 0 to limit - 1. The limit must be above 0, as the remainder by zero is undefined.
    int below(int limit) { return static_cast<int>(m_random() % limit); }

    void makeOne()
    {
        const QModelIndex cell = anyCell();
        const pipe_id_t id = m_document.getPipeIdAt(cell);
        // Cases 0 to 3 share one body, so 4 of the 12 numbers add a pipe; 11 falls to the default.
        switch (below(12)) {
        case 0:
        case 1:
        case 2:
        case 3: {
            const auto kinds = pipeKinds();
            const auto &kind = kinds[below(static_cast<int>(kinds.size()))];
            m_document.addNewPipe({kind.makeDefault(), {}, {}}, cell, below(2));
            break;
        }
        case 4:
            m_document.movePipe(cell, anyCell());
            break;
        case 5:
            m_document.removePipe(cell);
            break;
        case 6:
            // Without this bound, copies of copies could keep enlarging the preset.
            if (m_document.getPipes().usedCount() < 100)
                m_document.duplicatePipeline(cell.row(), true);
            break;
        case 7:
            m_document.addComment(cell, QString("comment %1").arg(below(1000)), below(2));
            break;
        case 8:
            m_document.setComment(cell, below(2) ? "" : "changed");
            break;
        case 9:
            m_document.mapParameter(id, below(128),
                                    {.parameter = static_cast<std::uint8_t>(below(20))});
            break;
        case 10:
            m_document.toggleBypass(cell);
            break;
        default:
            m_document.setPipeParameter(id, m_document.getPipeById(id), below(25), below(128));
        }
    }

private:
    QModelIndex anyCell()
    {
        // Reaches one row past the last and two columns past the row's end: with 3 rows, the row
        // is 0 to 3. The additions also keep both limits above 0 when the document is empty.
        const int row = below(m_document.table().getRowCount() + 1);
        return m_document.index(row, below(m_document.table().getColumnCount(row) + 2));
    }

    PipelineModel &m_document;
    std::mt19937 m_random;
};
