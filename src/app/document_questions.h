#pragma once

#include "views/grid/preset_inserter.h"

class MainWindow;

// Asks the user for presets to insert into the open one, and shows them beforehand.
class DocumentQuestions final : public IModelDataProvider
{
public:
    explicit DocumentQuestions(MainWindow &window) : m_window(window) {}

    QString askFileName() override;
    std::shared_ptr<PipelineModel> loadForInsertion(const Insertion &insertion,
                                                    const PresetContent &preset) override;

private:
    MainWindow &m_window;
};
