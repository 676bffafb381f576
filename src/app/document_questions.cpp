#include "app/document_questions.h"

#include "app/file_names.h"
#include "app/main_window.h"
#include "base/editor_window.h"
#include "catalog/parameter_catalog.h"
#include "model/document/document_services.h"
#include "model/files/preset_file.h"
#include "views/dialogs/insert_preview.h"
#include "views/grid/pipe_icon.h"
#include "views/grid/port_selection.h"

#include <QMessageBox>

QString DocumentQuestions::askFileName() { return askPresetToOpen(&m_window); }

std::shared_ptr<PipelineModel> DocumentQuestions::loadForInsertion(const Insertion &insertion,
                                                                   QIODevice &device)
{
    PresetFile file(m_window.document());
    const std::optional<PresetContent> preset = file.read(device);
    m_window.showReport(file);
    if (!preset)
        return {};
    InsertPreviewWindow preview(*preset, insertion, m_window.document(), *this, &m_window);
    m_window.serveProperties(preview.properties());
    return preview.exec() == QDialog::Accepted ? preview.preset() : nullptr;
}

void DocumentQuestions::openPreset(const QString &path) { m_window.openPreset(path); }

void DocumentQuestions::showResult(InsertResult result)
{
    switch (result) {
    case InsertResult::Done:
    case InsertResult::NothingLoaded:
        break;
    case InsertResult::NoRoom:
        QMessageBox::warning(
            &m_window, MainWindow::tr("Warning!"),
            MainWindow::tr("The pipelines couldn't be inserted as the number of pipes in a preset "
                           "can't go beyond 255."));
        break;
    case InsertResult::MappingsLost:
        QMessageBox::warning(
            &m_window, MainWindow::tr("Warning!"),
            MainWindow::tr("The pipelines were inserted, but not all mapped parameters could be "
                           "imported, as their count reached the limit of %1 in a preset.")
                .arg(m_window.document().getMappings().maxMappings()));
        break;
    case InsertResult::NotAllowed:
        QMessageBox::critical(&m_window, MainWindow::tr("Error"),
                              MainWindow::tr("Inserting pipelines is not allowed by policy."));
        break;
    }
}

bool DocumentQuestions::askDuplicateWithoutSpace(int freeSlots, int pipesInRow)
{
    return QMessageBox::question(&m_window, MainWindow::tr("Not Enough Space"),
                                 MainWindow::tr("The pipeline has %1 pipes, but there is room for "
                                                "%2 only. Duplicate the pipes that fit?")
                                     .arg(pipesInRow)
                                     .arg(freeSlots)) == QMessageBox::Yes;
}

void serveDocuments()
{
    documentServices() = {
        .warn = [](const QString &title,
                   const QString &text) { QMessageBox::warning(getEditorWnd(), title, text); },
        .reportError =
            [](const QString &title, const QString &text) {
                QMessageBox::critical(getEditorWnd(), title, text);
            },
        .choosePort = choosePort,
        .pipeIcon = pipeIcon,
        .catalog = [] { return &ParameterCatalog::instance(); },
    };
}
