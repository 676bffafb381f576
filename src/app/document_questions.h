#pragma once

#include "model/document/document_interfaces.h"

class MainWindow;

// Answers what the open document asks its user.
class DocumentQuestions final : public IModelDataProvider, public IDuplicateCornerCaseHandler
{
public:
    explicit DocumentQuestions(MainWindow &window) : m_window(window) {}

    QString askFileName() override;
    std::shared_ptr<PipelineModel> loadForInsertion(const Insertion &insertion,
                                                    QIODevice &device) override;
    void openPreset(const QString &path) override;
    void showResult(InsertResult result) override;
    bool askDuplicateWithoutSpace(int freeSlots, int pipesInRow) override;

private:
    MainWindow &m_window;
};

// Fills in documentServices().
void serveDocuments();
