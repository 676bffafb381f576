#include "views/dialogs/port_name_commands.h"

#include "model/document/pipeline_model.h"
#include "model/document/synced_pipe_names.h"
#include "views/dialogs/merge_port_names_dialog.h"
#include "views/dialogs/port_names_dialog.h"

#include <QMessageBox>

namespace {

PortNameSets portNames(const PipelineModel &document)
{
    return {document.getPortNames(PresetNames), document.getPortNames(DeviceNames)};
}

void tell(QWidget *parent, const QString &text)
{
    QMessageBox::information(parent, MergePortNamesDialog::tr("Import Port Names..."), text);
}

// Gives the result to `target`. False when the user cancels or has nothing to choose.
bool merge(const PortNameMerge &names, PipelineModel &target, const QString &title,
           std::optional<PortNameChoices> &choices, QWidget *parent)
{
    MergePortNamesDialog dialog(names, choices, parent);
    if (dialog.isEmpty()) {
        tell(parent, MergePortNamesDialog::tr("The port names are already identical."));
        return false;
    }
    dialog.setWindowTitle(title);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    choices = dialog.choices();
    const PortNameSets merged = dialog.mergedNames();
    for (const PortNameSet set : {PresetNames, DeviceNames}) {
        if (names.isAbout(set) && merged[set] != target.getPortNames(set))
            target.setPortNames(set, merged[set], set == PresetNames);
    }
    return true;
}

} // namespace

void editPortNames(PipelineModel &document, QWidget *parent, int port, PortNameSet set)
{
    const SyncedPipeNameProvider names(document);
    PortNamesDialog dialog(names, set, port, parent);
    const PortNames before = dialog.portNames();
    if (dialog.exec() == QDialog::Accepted && dialog.portNames() != before)
        document.setPortNames(set, dialog.portNames(), set == PresetNames);
}

void importPortNames(PipelineModel &document, const PresetContent &from, QWidget *parent,
                     PortNameSet set)
{
    if (from.portNames == PortNameSets()) {
        tell(parent,
             MergePortNamesDialog::tr("The selected preset file does not define any port names."));
        return;
    }
    const bool isForDefaults = set == DeviceNames;
    const auto sets = isForDefaults         ? PortNameMerge::DefaultNames
                      : document.isSynced() ? PortNameMerge::AllNames
                                            : PortNameMerge::OwnNames;
    const QString title = isForDefaults ? MergePortNamesDialog::tr("Import Default Port Names...")
                                        : MergePortNamesDialog::tr("Import Preset Port Names...");
    std::optional<PortNameChoices> choices;
    merge({sets, portNames(document), from.portNames}, document, title, choices, parent);
}

bool mergePortNames(const PipelineModel &document, PipelineModel &inserted, bool withDefaultNames,
                    std::optional<PortNameChoices> &choices, QWidget *parent)
{
    const auto sets = withDefaultNames ? PortNameMerge::AllNames : PortNameMerge::OwnNames;
    return merge({sets, portNames(document), portNames(inserted)}, inserted,
                 MergePortNamesDialog::tr("Merge Port Names..."), choices, parent);
}
