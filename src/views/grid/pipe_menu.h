#pragma once

#include "views/grid/preset_inserter.h"

#include <vector>

// A line of the menu of a cell. The view shows it and hands the action's number back.
struct PipeMenuEntry {
    enum Kind { Action, CheckableOff, CheckableOn, Separator };

    QString text;
    int action = -1; // none for separators and sub-menus
    bool enabled = true;
    Kind kind = Action;
    std::vector<PipeMenuEntry> children = {}; // makes it a sub-menu
};

// The menu of a cell of the grid: what it offers, and what its entries do. It is good for the
// preset that it was made for: once that changes, the cell may hold something else.
class PipeMenu
{
    Q_DECLARE_TR_FUNCTIONS(PipeMenu)

public:
    PipeMenu(PipelineModel &document, IModelDataProvider &provider, QWidget *parent)
        : m_document(document), m_version(document.getVersion()),
          m_inserter(document, provider, parent), m_parent(parent)
    {}

    std::vector<PipeMenuEntry> getPipeMenuEntries(Cell cell) const;
    void triggerPipeMenuEntry(Cell cell, int action) const;

private:
    void addPipeEntries(std::vector<PipeMenuEntry> &entries, const pipe_t &pipe) const;
    PipeMenuEntry presetMenu(const QString &verb, bool hasRoom) const;
    void duplicatePipeline(int row, bool withMappings) const;
    void askChangePortOfAll(const QModelIndex &index) const;
    bool isUpToDate() const; // tells the user if not

    PipelineModel &m_document;
    const std::size_t m_version;
    const PresetInserter m_inserter;
    QWidget *const m_parent; // of dialogs
};

// Asks for the text of a comment for that row, when the document can take one.
void requestAddComment(PipelineModel &document, int row, QWidget *parent);
void warnOfLostMappings(int count, QWidget *parent); // silent for 0
