#pragma once

#include "model/document/pipeline_model.h"
#include "model/pipes/kind_table.h"
#include "views/grid/preset_inserter.h"

// Fills an empty preset. Rows read like "Input > Transpose" or "# a comment".
inline void addRows(PipelineModel &document, const QStringList &rows)
{
    for (int row = 0; row < rows.size(); ++row) {
        if (rows[row].startsWith('#')) {
            document.addComment(document.index(row, 0), rows[row].mid(2), false);
            continue;
        }
        const QStringList kinds = rows[row].split(" > ");
        for (int column = 0; column < kinds.size(); ++column)
            document.addNewPipe({*pipeFromTypeName(kinds[column]), {}, {}},
                                document.index(row, column), false);
    }
    document.getUndoStack().clear();
}

// For views that show the menus of cells, in tests that insert nothing.
struct NoPresets final : IModelDataProvider {
    QString askFileName() override { return {}; }
    std::shared_ptr<PipelineModel> loadForInsertion(const Insertion &,
                                                    const PresetContent &) override
    {
        return {};
    }
};
