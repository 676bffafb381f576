/*
 * Runs the parameter browser as a dialog and turns the chosen binding into a change of a pipe or
 * into a controller number. While the dialog is open, events go on being handled, so document,
 * pipe and windows can change or vanish before chooseBinding() returns. chooseParameter()
 * therefore notes the pipe's id, its record and the document's version beforehand and compares the
 * version afterwards.
 */
#include "views/properties/parameter_choice.h"

#include "base/message_boxes.h"
#include "engine/kinds/cc_pipes.h"
#include "views/browser/parameter_picker.h"
#include "views/properties/pipe_model.h"

namespace {

struct Filter {
    std::uint16_t device; // 0: all
    bool ccOnly;
    bool startsWithRpns = false;
};

// Nothing when the user cancels, or when the document is gone meanwhile.
std::optional<QJsonObject> chooseBinding(const QPointer<PipelineModel> &document,
                                         const Filter &filter, QWidget *parent)
{
    const IParameterCatalog *const catalog = document->getParameterCatalog();
    if (!catalog)
        return {};
    const QPointer<ParameterPicker> picker =
        new ParameterPicker(*catalog, filter.device, filter.ccOnly, parent, filter.startsWithRpns);
    std::optional<QJsonObject> binding;
    // The picker dies with its parent, even during exec(), so both pointers are tested after it.
    if (picker->exec() == QDialog::Accepted && picker && document)
        binding = picker->chosenBinding();
    delete picker;
    return binding;
}

} // namespace

void chooseParameter(const PipeModel &model, QWidget *parent)
{
    const QPointer<PipelineModel> document = model.document();
    const pipe_id_t id = model.pipeIndex();
    const pipe_t before = model.record();
    if (id == 0 || !pipe_is_cc(before))
        return;
    const std::size_t version = document->getVersion();
    const QPointer<QWidget> window = parent;
    const std::optional<QJsonObject> binding = chooseBinding(
        document, {cc_get_catalog_id(before), false, before.kind() == kind::ccRpn}, parent);
    if (!binding)
        return;

    // With another version, the id and the record from before may no longer describe the same
    // pipe, so nothing is written.
    const Result<> selected =
        document->getVersion() == version
            ? document->selectParameter(id, *binding, before)
            : failed(PipeModel::tr(
                  "The preset changed while choosing the parameter. Please reopen the picker."));
    if (!selected)
        showWarning(window, PipeModel::tr("Choose Parameter"), selected.error());
}

int pickControllerNumber(PipelineModel *document, QWidget *parent)
{
    if (!document)
        return -1;
    constexpr int lowerHalf = 1; // a resolution
    const std::optional<QJsonObject> binding = chooseBinding(document, {0, true}, parent);
    if (!binding)
        return -1;
    // For a pair such as msb 1 and lsb 33, resolution 1 gives 33 and any other gives 1.
    const bool isLowerHalf = binding->value("zentrix_resolution").toInt() == lowerHalf;
    return binding->value(isLowerHalf ? "lsb" : "msb").toInt();
}
