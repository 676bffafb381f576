#pragma once

#include "views/dialogs/port_name_commands.h"
#include "views/grid/preset_inserter.h"

#include <QDialog>

class PipelineView;
class PropertiesPane;
class QLabel;
class QPushButton;
class QUndoStack;

// Shows a preset before it is inserted into the open one. What the user changes here happens to a
// copy, with undo steps of its own.
class InsertPreviewWindow final : public QDialog
{
    Q_OBJECT

public:
    // `open` is the preset to insert into. Its provider serves the menus of cells here too.
    InsertPreviewWindow(const PresetContent &preset, const IModelDataProvider::Insertion &insertion,
                        const PipelineModel &open, IModelDataProvider &provider, QWidget *parent);
    ~InsertPreviewWindow() override;

    // Whoever opens the window serves the mappings that the properties ask for.
    PropertiesPane &properties() { return *m_properties; }
    // As it is to be inserted, once the user has accepted. It outlives the window.
    std::shared_ptr<PipelineModel> preset() const;

    void done(int result) override;

private:
    struct EditedPreset;

    QWidget *createViews(IModelDataProvider &provider);
    QLayout *layOutEnd(bool atEnd);
    QPushButton *createButton(const char *name, const QString &text,
                              void (InsertPreviewWindow::*click)());
    void addShortcut(const char *keys, void (QUndoStack::*step)());
    void showRoom();
    void showNameChanges();
    void editNames() { editNamesFrom(0); }
    void editNamesFrom(int port);
    void mergeNames();

    const std::shared_ptr<EditedPreset> m_preset;
    const PipelineModel &m_open;
    const int m_freePipes, m_freeMappings;
    const bool m_mergesDefaultNames;          // a merge is about default names as well
    std::optional<PortNameChoices> m_choices; // of the last merge
    const bool m_isShared;                    // the preset comes from the sharing service
    struct {
        unsigned started = 0, accepted = 0;
    } m_merges, m_nameEdits;

    PipelineView *m_grid;
    PropertiesPane *m_properties;
    QLabel *m_room, *m_nameChanges;
    QPushButton *m_insert;
};
