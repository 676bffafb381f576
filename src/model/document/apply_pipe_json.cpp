#include "model/document/apply_pipe_json.h"

#include "engine/pipe_kind.h"
#include "model/document/apply_param_update.h"
#include "model/dummy_sync.h"
#include "model/pipes/pipe_json.h"

namespace {

// Some choices reset other parameters whenever they are made, so a choice that holds already must
// not be made again. Numbers are compared by what they would store.
bool changesAnything(const pipe_t &pipe, const QString &key, const QJsonValue &value,
                     const ParamUpdate &update, const IPipeContext &context)
{
    const QJsonObject present = exportPipeParametersJson(pipe, context).value_or(QJsonObject());
    if (update.isNoChange() || (!value.isDouble() && present[key] == value))
        return false;
    pipe_t after = pipe;
    for (const auto &[param, stored] : update.changes)
        pipe_set_param(after, param, stored);
    return after != pipe;
}

// An update's action is left out: it only refreshes a view.
Result<> applyOneByOne(PipelineModel &document, pipe_id_t id, const QJsonObject &parameters,
                       const IPipeContext &context)
{
    pipe_t present = document.getPipeById(id);
    const auto store = [&](const QString &key, ParamUpdate update) -> Result<> {
        if (!changesAnything(present, key, parameters[key], update, context))
            return {};
        update.pipe = present;
        const Result<> applied = applyParamUpdate(document, id, update, EditCheck::MustStaySound);
        present = document.getPipeById(id);
        return applied;
    };
    return readPipeParametersJson(present, parameters, context, store);
}

} // namespace

Result<> applyPipeParametersJson(PipelineModel &document, pipe_id_t id,
                                 const QJsonObject &parameters, const IPipeContext &context)
{
    if (document.getPipeById(id).kind() == 0)
        return failed("JSON pipe application requires a valid pipe id.");
    // Tried on a copy first. Undoing the steps before a refusal would not do: they would have ended
    // the redo history, and reached the device.
    DummySync noDevice;
    QUndoStack steps;
    PipelineModel copy(document.content(), steps, noDevice);
    return applyOneByOne(copy, id, parameters, context).and_then([&] {
        return applyOneByOne(document, id, parameters, context);
    });
}
