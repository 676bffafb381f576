#include "app/main_window.h"

#include "app/file_names.h"
#include "base/finish_editing.h"
#include "model/files/preset_file.h"
#include "views/description/description_pane.h"
#include "views/dialogs/port_name_commands.h"
#include "views/grid/pipeline_view.h"

#include <QCloseEvent>
#include <QFileInfo>
#include <QMessageBox>
#include <QMimeData>
#include <QTimer>

namespace {

// The path of the one preset file among dragged things; empty for anything else.
QString draggedPreset(const QMimeData &data)
{
    const QList<QUrl> urls = data.urls();
    const QString path = urls.size() == 1 ? urls.first().toLocalFile() : QString();
    return isPresetName(path) ? path : QString();
}

} // namespace

void MainWindow::newDocument()
{
    if (confirmUnsavedChanges(EditorAction::NewPreset))
        installDocument(PresetContent(), {});
}

void MainWindow::openDocument()
{
    const QString path = askPresetToOpen(this);
    if (!path.isEmpty())
        openPreset(path);
}

bool MainWindow::openPreset(const QString &path)
{
    if (!confirmUnsavedChanges(EditorAction::OpenPreset))
        return false;
    PresetFile file(m_document);
    const std::optional<PresetContent> preset = file.read(path);
    showReport(file);
    if (preset)
        installDocument(*preset, path);
    return preset.has_value();
}

void MainWindow::appendDocument() { m_document.insertPresetFromFile(m_questions, -1); }

void MainWindow::importPortNames()
{
    showHelp(HelpTopic::PortNaming);
    const QString path = askPresetToOpen(this);
    if (path.isEmpty())
        return;
    PresetFile file(m_document);
    const std::optional<PresetContent> preset = file.read(path);
    showReport(file);
    if (preset)
        ::importPortNames(m_document, *preset, this);
}

bool MainWindow::saveDocument()
{
    return m_fileName.isEmpty() ? saveDocumentAs() : writeDocument(m_fileName);
}

bool MainWindow::saveDocumentAs()
{
    const QString path = askPresetToSave(this, m_fileName);
    return !path.isEmpty() && writeDocument(path);
}

bool MainWindow::writeDocument(const QString &path)
{
    finishEditing();
    m_description->storeText();
    PresetFile file(m_document);
    const bool isWritten = file.write(path, m_document.content());
    showReport(file);
    if (!isWritten)
        return false;
    m_fileName = path;
    m_undoStack.setClean();
    updateTitle();
    return true;
}

void MainWindow::showReport(const PresetFile &file)
{
    if (!file.warnings().isEmpty())
        QMessageBox::warning(this, tr("Product association warnings"), file.warnings().join('\n'));
    if (!file.error().isEmpty())
        QMessageBox::critical(this, tr("Error"), file.error());
}

void MainWindow::installDocument(const PresetContent &preset, const QString &fileName)
{
    // Undo steps and states belong to the pipes that go.
    m_propertiesStates.showPipe(0, m_document);
    m_propertiesStates.clear();
    m_undoStack.clear();
    m_grid->setDocument(nullptr);

    m_document.load(preset);
    m_document.setVersion(m_document.getVersion() + 1);
    m_grid->setDocument(&m_document, &m_questions);
    m_description->reset();
    m_fileName = fileName;
    updateTitle();
}

void MainWindow::updateTitle()
{
    const QString name = m_fileName.isEmpty() ? tr("Untitled") : QFileInfo(m_fileName).fileName();
    setWindowTitle(tr("%1[*] - Zentrix Editor").arg(name));
    setWindowModified(!m_undoStack.isClean() || m_description->hasUnstoredText());
}

bool MainWindow::confirmUnsavedChanges(EditorAction reason)
{
    finishEditing();
    if (!connectConfirmations(reason, false, false, isWindowModified()).inWindow)
        return true;
    switch (askToSave(this)) {
    case SaveAnswer::Save:
        return saveDocument();
    case SaveAnswer::Discard:
        return true;
    case SaveAnswer::Cancel:
        break;
    }
    return false;
}

void MainWindow::closeEvent(QCloseEvent *event)
{
    event->setAccepted(confirmUnsavedChanges(EditorAction::CloseWindow));
    if (event->isAccepted())
        saveSettings();
}

void MainWindow::dragEnterEvent(QDragEnterEvent *event)
{
    if (!draggedPreset(*event->mimeData()).isEmpty())
        event->acceptProposedAction();
}

// The other program waits until this returns, so questions come later.
void MainWindow::dropEvent(QDropEvent *event)
{
    event->acceptProposedAction();
    const QString path = draggedPreset(*event->mimeData());
    QTimer::singleShot(0, this, [this, path] { openPreset(path); });
}
