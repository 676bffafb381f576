#include "app/main_window.h"

#include "app/file_names.h"
#include "app/unsaved_changes.h"
#include "automation/zentrix_local_api_server.h"
#include "base/finish_editing.h"
#include "model/document/document_context.h"
#include "model/files/preset_file.h"
#include "views/dialogs/port_name_commands.h"
#include "views/grid/pipeline_view.h"

#include <QCloseEvent>
#include <QFileInfo>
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

bool carriesFile(const QMimeData &data)
{
    return std::ranges::any_of(data.urls(), &QUrl::isLocalFile);
}

// After a move, the program that the file is dragged from would delete it.
void acceptCopy(QDropEvent &event)
{
    event.setDropAction(Qt::CopyAction);
    event.setAccepted(event.dropAction() != Qt::MoveAction); // which may be all that it offers
}

} // namespace

void MainWindow::newDocument()
{
    const auto command = m_bench.beginCommand();
    if (!confirmUnsavedChanges(EditorAction::NewPreset))
        return;
    replaceDocument(PresetContent(), {});
}

void MainWindow::openDocument()
{
    const QString path = askPresetToOpen(this);
    if (!path.isEmpty())
        openPreset(path);
}

bool MainWindow::openPreset(const QString &path)
{
    const auto command = m_bench.beginCommand();
    // Whoever opens the open file wants back what it holds.
    const bool isOpen = m_bench.hasFile() && QFileInfo(path) == QFileInfo(m_bench.fileName());
    if (!confirmUnsavedChanges(isOpen ? EditorAction::ReloadFile : EditorAction::OpenPreset))
        return false;
    const Result<LoadedPreset> loaded = readPresetFile(path);
    if (!loaded)
        return false;
    if (!m_bench.hasRoomFor(loaded->preset)) {
        showError(tr("Preset couldn't be loaded!"));
        return false;
    }
    m_knownFiles[path] = checksum(loaded->bytes);
    replaceDocument(loaded->preset, path);
    return true;
}

void MainWindow::replaceDocument(const PresetContent &preset, const QString &path)
{
    m_document.endNotes();
    m_bench.installDocument(preset, path);
    uploadDocument();
}

void MainWindow::appendDocument()
{
    PresetInserter(m_document, m_questions, this).insertPresetFromFile({});
}

void MainWindow::importPortNames(PortNameSet set)
{
    const auto command = m_bench.beginCommand();
    showHelp(HelpTopic::PortNaming);
    const QString path = askPresetToOpen(this);
    if (path.isEmpty())
        return;
    const Result<LoadedPreset> loaded = readPresetFile(path);
    if (loaded)
        ::importPortNames(m_document, loaded->preset, this, set);
}

bool MainWindow::saveDocument()
{
    if (!m_bench.hasFile())
        return saveDocumentAs();
    const auto command = m_bench.beginCommand();
    return mayReplaceChanged(this, m_bench.fileName(), m_knownFiles[m_bench.fileName()]) &&
           writeDocument(m_bench.fileName());
}

bool MainWindow::saveDocumentAs() { return saveToChosenFile(m_bench.fileName()); }

bool MainWindow::saveToChosenFile(const QString &proposal)
{
    const auto command = m_bench.beginCommand();
    const QString path = askPresetToSave(this, proposal);
    return !path.isEmpty() && writeDocument(path);
}

bool MainWindow::writeDocument(const QString &path)
{
    finishEditing();
    const Result<SavedPreset> saved =
        PresetFile(DocumentContext(m_document)).write(path, m_document.content());
    if (!saved) {
        showError(saved.error());
        return false;
    }
    m_knownFiles[path] = checksum(saved->bytes);
    m_bench.markSaved(path);
    showProductWarnings(saved->warnings, this);
    return true;
}

Result<LoadedPreset> MainWindow::readPresetFile(const QString &path)
{
    Result<LoadedPreset> loaded = PresetFile(DocumentContext(m_document)).read(path);
    reportLoading(loaded, this);
    return loaded;
}

void MainWindow::updateTitle()
{
    const QString &path = m_bench.fileName();
    const QString name = path.isEmpty() ? tr("Untitled") : QFileInfo(path).fileName();
    setWindowTitle(tr("%1[*] - Zentrix Editor").arg(name));
    setWindowModified(m_bench.isModified());
}

bool MainWindow::confirmUnsavedChanges(EditorAction reason)
{
    finishEditing();
    m_bench.noticeStoreAtDevice();
    const UnsavedWork work = m_bench.connectConfirmations(reason);
    if (!work.onDevice && !work.inWindow)
        return true;
    // A preset of the device goes back there. Any other would take the place of the stored one.
    const bool belongsToDevice = work.onDevice && m_bench.belongsInActiveSlot();
    const UnsavedWork proposal{belongsToDevice,
                               work.inWindow && !(belongsToDevice && m_bench.canStoreAll())};
    const std::optional<UnsavedWork> saved =
        askToSave(work, proposal, m_sync.currentPreset(), this);
    if (saved && saved->onDevice && !m_sync.isConnected()) // It went while the user was asked.
        return confirmUnsavedChanges(reason);
    const auto save = [this, reason] { // A file that is opened again must not be replaced before.
        return reason == EditorAction::ReloadFile ? saveToChosenFile({}) : saveDocument();
    };
    return saved && (!saved->inWindow || save()) &&
           (!saved->onDevice || report(m_bench.deviceStore(m_sync.currentPreset())));
}

// A disabled window waits for the browser, and closes by itself afterwards.
void MainWindow::closeEvent(QCloseEvent *event)
{
    const auto command = m_bench.beginCommand();
    event->setAccepted(isEnabled() &&
                       (m_closingForUpdate || confirmUnsavedChanges(EditorAction::CloseWindow)));
    if (!event->isAccepted())
        return;
    saveSettings();
    if (m_localApi)
        m_localApi->stop(); // What a client changed from now on would be lost.
}

// A text field would take the address of a file as text, and may tell its source to delete it.
bool MainWindow::eventFilter(QObject *object, QEvent *event)
{
    if (event->type() != QEvent::DragEnter || !object->isWidgetType() ||
        static_cast<QWidget *>(object)->isWindow() ||
        !carriesFile(*static_cast<QDragEnterEvent *>(event)->mimeData()))
        return QMainWindow::eventFilter(object, event);
    event->ignore(); // so it goes on to the window
    return true;
}

void MainWindow::dragEnterEvent(QDragEnterEvent *event)
{
    if (!draggedPreset(*event->mimeData()).isEmpty())
        acceptCopy(*event);
}

// The program that the file is dragged from waits until this returns, so questions come later.
void MainWindow::dropEvent(QDropEvent *event)
{
    acceptCopy(*event);
    const QString path = draggedPreset(*event->mimeData());
    QTimer::singleShot(0, this, [this, path] { openPreset(path); });
}
