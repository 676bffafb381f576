#include "model/document/apply_pipe_json.h"

#include "model/document/apply_param_update.h"
#include "model/pipes/pipe_json.h"

QString applyPipeParametersJson(PipelineModel &document, pipe_id_t id,
                                const QJsonObject &parameters, const IPipeContext &context)
{
    pipe_t present = document.getPipeById(id);
    if (present.kind() == 0)
        return "JSON pipe application requires a valid pipe id.";
    const auto store = [&](const QString &key, ParamUpdate update) -> QString {
        if (update.action)
            return QStringLiteral("Parameter \"%1\" requires an interactive action and cannot be "
                                  "imported from JSON.")
                .arg(key);
        if (update.isNoChange())
            return {};
        update.pipe = present;
        QString problem;
        if (!applyParamUpdate(document, id, update, true, &problem))
            return problem.isEmpty()
                       ? QStringLiteral("Failed to apply JSON value for parameter \"%1\".").arg(key)
                       : problem;
        present = document.getPipeById(id);
        return {};
    };
    return readPipeParametersJson(present, parameters, context, store);
}
