/*
 * Runs the dialogs in which port names are edited, imported or merged, and writes the accepted
 * names to a model. The public functions pick the source, the sets of names and the target, then
 * leave the work to edit() or merge(). These run the dialog, record a usage event whatever the
 * user decided, and after acceptance store the sets that really differ.
 */
#include "views/dialogs/port_name_commands.h"

#include "base/usage.h"
#include "model/document/pipeline_model.h"
#include "model/document/synced_pipe_name_provider.h"
#include "views/dialogs/merge_port_names_dialog.h"
#include "views/dialogs/port_names_dialog.h"

#include <QMessageBox>

namespace {

// The order has to match the values of PortNameSet, which index the result.
PortNameSets portNames(const PipelineModel &document)
{
    return {document.getPortNames(PresetNames), document.getPortNames(DeviceNames)};
}

void tell(QWidget *parent, const QString &text)
{
    QMessageBox::information(parent, MergePortNamesDialog::tr("Import Port Names..."), text);
}

// Where a command comes from, as usage events tell it.
enum class EditSource { Preset, Device, InsertPreview };
// Usage events record the position within the enum, so reordering the entries changes the meaning
// of recorded numbers. InsertPreview is 0 here, but 2 among the edit sources.
enum class MergeSource { InsertPreview, PresetImport, DeviceImport };
// Negative, so that they can't be taken for QDialog::Rejected (0) or QDialog::Accepted (1).
enum NoMergeDialog { NoIncomingNames = -1, NoDifference = -2 }; // in place of its result

// The prefix keeps the two sets apart within one event: "p" and "max" give "pmax", "d" and "max"
// give "dmax".
void addStatistics(QVariantMap &event, const QString &prefix, const PortNameChangeStats &stats)
{
    const std::pair<const char *, quint64> counters[] = {
        {"po",  stats.physical.unchanged},
        {"pi",  stats.physical.incoming },
        {"pc",  stats.physical.changed  },
        {"vo",  stats.virtuals.unchanged},
        {"vi",  stats.virtuals.incoming },
        {"vc",  stats.virtuals.changed  },
        {"min", stats.shortest          },
        {"max", stats.longest           },
        {"avg", stats.average           },
    };
    for (const auto &[key, count] : counters)
        event[prefix + key] = count;
}

QVariantMap usageEvent(auto source, int result)
{
    return {std::pair("s", static_cast<int>(source)), std::pair("r", result)};
}

// Without statistics, as when no dialog was run, all counters are recorded as 0.
void recordMerge(MergeSource source, int result, const PortNameChangeStats &ofPreset = {},
                 const PortNameChangeStats &ofDevice = {})
{
    QVariantMap event = usageEvent(source, result);
    addStatistics(event, "p", ofPreset);
    addStatistics(event, "d", ofDevice);
    recordUsage("merge_names", event);
}

// Gives the result to `target`. False when the user cancels or has nothing to choose.
bool merge(MergeSource source, const PortNameMerge &names, PipelineModel &target,
           const QString &title, std::optional<PortNameChoices> &choices, QWidget *parent)
{
    MergePortNamesDialog dialog(names, choices, parent);
    // Has to come before exec(), as the dialog isn't fully set up without rows.
    if (dialog.isEmpty()) {
        recordMerge(source, NoDifference);
        tell(parent, MergePortNamesDialog::tr("The port names are already identical."));
        return false;
    }
    dialog.setWindowTitle(title);
    const int result = dialog.exec();
    // The dialog is closed by now but still exists, so its text boxes can be read, even after a
    // cancel.
    const PortNameSets merged = dialog.mergedNames();
    const auto statistics = [&](PortNameSet set) {
        return portNameChangeStats(names.present[set], names.incoming[set], merged[set]);
    };
    // Comes before the result is checked, so that cancelled merges are recorded too.
    recordMerge(source, result, statistics(PresetNames), statistics(DeviceNames));
    if (result != QDialog::Accepted)
        return false;
    // After a cancel the choices of the last accepted merge stay as they were.
    choices = dialog.choices();
    // A set that the merge isn't about is empty in `merged`; storing it would wipe the names of
    // the target. The comparison is with the target and not with the present names, because the
    // two can belong to different presets: a name kept from the document still has to reach the
    // inserted one.
    for (const PortNameSet set : {PresetNames, DeviceNames}) {
        if (names.isAbout(set) && merged[set] != target.getPortNames(set))
            target.setPortNames(set, merged[set], set == PresetNames);
    }
    return true;
}

bool edit(EditSource source, PipelineModel &document, QWidget *parent, int port)
{
    // Names of a preset about to be inserted are its own names, too.
    const PortNameSet set = source == EditSource::Device ? DeviceNames : PresetNames;
    const SyncedPipeNameProvider names(document);
    PortNamesDialog dialog(names, set, port, parent);
    // Taken from the dialog before the user can change anything, so that the comparisons below see
    // just the edits.
    const PortNames before = dialog.portNames();
    const bool isAccepted = dialog.exec() == QDialog::Accepted;

    QVariantMap event = usageEvent(source, dialog.result());
    // There is nothing incoming in an edit. With `before` in both places each port counts as
    // unchanged or changed, and the incoming counters stay 0. A cancelled edit records zeros
    // throughout.
    addStatistics(event, set == DeviceNames ? "d" : "p",
                  isAccepted ? portNameChangeStats(before, before, dialog.portNames())
                             : PortNameChangeStats());
    recordUsage("port_name_edit", event);
    if (isAccepted && dialog.portNames() != before)
        document.setPortNames(set, dialog.portNames(), set == PresetNames);
    // True also when the user accepted without changing a name.
    return isAccepted;
}

} // namespace

void editPortNames(PipelineModel &document, QWidget *parent, int port, PortNameSet set)
{
    edit(set == DeviceNames ? EditSource::Device : EditSource::Preset, document, parent, port);
}

bool editInsertedPortNames(PipelineModel &inserted, QWidget *parent, int port)
{
    return edit(EditSource::InsertPreview, inserted, parent, port);
}

void importPortNames(PipelineModel &document, const PresetContent &from, QWidget *parent,
                     PortNameSet set)
{
    const bool isForDefaults = set == DeviceNames;
    const auto source = isForDefaults ? MergeSource::DeviceImport : MergeSource::PresetImport;
    // Holds when both sets are without a single name.
    if (from.portNames == PortNameSets()) {
        recordMerge(source, NoIncomingNames);
        tell(parent,
             MergePortNamesDialog::tr("The selected preset file does not define any port names."));
        return;
    }
    // Own and default names are merged separately for a synced document. Otherwise one list is
    // compared, of the names that the ports show.
    const auto sets = isForDefaults         ? PortNameMerge::DefaultNames
                      : document.isSynced() ? PortNameMerge::AllNames
                                            : PortNameMerge::OwnNames;
    const QString title = isForDefaults ? MergePortNamesDialog::tr("Import Default Port Names...")
                                        : MergePortNamesDialog::tr("Import Preset Port Names...");
    // Starts empty and is dropped afterwards, so an import doesn't remember the choices of the one
    // before.
    std::optional<PortNameChoices> choices;
    merge(source, {sets, portNames(document), from.portNames}, document, title, choices, parent);
}

// The document is just read and counts as the present side. The inserted preset is both the
// incoming side and the target, so its names are replaced by the merged ones.
bool mergePortNames(const PipelineModel &document, PipelineModel &inserted, bool withDefaultNames,
                    std::optional<PortNameChoices> &choices, QWidget *parent)
{
    const auto sets = withDefaultNames ? PortNameMerge::AllNames : PortNameMerge::OwnNames;
    return merge(MergeSource::InsertPreview, {sets, portNames(document), portNames(inserted)},
                 inserted, MergePortNamesDialog::tr("Merge Port Names..."), choices, parent);
}
