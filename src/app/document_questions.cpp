/*
 * Asks for the name of a preset and shows it in a modal preview before it is inserted.
 */
#include "app/document_questions.h"

#include "app/file_names.h"
#include "app/main_window.h"
#include "views/dialogs/insert_preview_window.h"

QString DocumentQuestions::askFileName() { return askPresetToOpen(&m_window); }

std::shared_ptr<PipelineModel> DocumentQuestions::loadForInsertion(const Insertion &insertion,
                                                                   const PresetContent &preset)
{
    // Held until the function returns, hence for as long as the preview is open.
    const auto command = m_window.workbench().beginCommand();
    InsertPreviewWindow preview(preset, insertion, m_window.document(), *this, &m_window);
    m_window.serveProperties(preview.properties());
    // Null tells the caller that the user declined.
    return preview.exec() == QDialog::Accepted ? preview.preset() : nullptr;
}
