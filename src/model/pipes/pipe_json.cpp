/*
 * Writes a pipe's parameters and mappings as JSON and reads parameters back. Export walks the
 * descriptor's list once and fails on a key that would be ambiguous. Reading goes in passes,
 * because storing one value can change which parameters exist or apply: a pass takes out the keys
 * it can handle, hands their updates to the store callback, and leaves the others for the next
 * pass. The callback has to change the same record that the passes read, or later values would be
 * judged by an outdated state.
 */
#include "model/pipes/pipe_json.h"

#include "engine/pipe_kind.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/option_table.h"
#include "model/pipes/param_json.h"
#include "model/pipes/port_names.h"

#include <algorithm>

namespace {

// Export leaves buttons out, and reading does not take their keys, so a file that names one ends
// in the error for unknown parameters.
bool isButton(const QVariant &value) { return value.userType() == qMetaTypeId<ButtonValue>(); }

QString keyError(const char *problem, const QString &key, const pipe_t &pipe, ParamIndex param)
{
    return QStringLiteral("%1 key '%2' [pipe=%3, paramIndex=%4]")
        .arg(problem, key, pipeTypeDisplayName(pipe), QString::number(param));
}

QJsonObject mappingToJson(const MidiMappings::param_info_t &info, const QString &key)
{
    const ParamMapping &mapping = info.mapping;
    // A source beyond the table is written as an empty string. Channels are stored from 0 and
    // written from 1, so channel 0 becomes 1.
    const OptionTable sources = options::mappingSources;
    return {
        {"slot",                   info.slot                                                               },
        {"parameter",              key                                                                     },
        {"port",                   defaultPortName(mapping.port())                                         },
        {"channel",                mapping.channel() + 1                                                   },
        {"range",                  QJsonArray{mapping.low, mapping.high}                                   },
        {"mode",                   options::mappingModes[mapping.mode()].token                             },
        {"source",                 mapping.source() < sources.size() ? sources[mapping.source()].token : ""},
        {"skipPipelineProcessing", mapping.skipsPipelines()                                                },
    };
}

// As they were added, but those of one control in the order in which it obeys them.
void sortMappings(std::vector<MidiMappings::param_info_t> &mappings)
{
    using Info = MidiMappings::param_info_t;
    std::vector<Info> left(mappings.rbegin(), mappings.rend()); // the last one came first
    // Sorting by id settles which slot stands at which position; the loop then refills each
    // position with the next entry of that slot from `left`. Ids 1, 2, 3 added to slots 1, 2, 1
    // come out as 3, 2, 1: slot 1 keeps its first and third place, but its later mapping goes
    // first.
    std::ranges::sort(mappings, {}, &Info::id);
    for (Info &mapping : mappings) {
        // This finds an entry each time, since `left` starts with the same entries and loses one
        // of the same slot per position.
        const auto next = std::ranges::find(left, mapping.slot, &Info::slot);
        mapping = *next;
        left.erase(next);
    }
}

// The parameters that still have a value to come.
QSet<ParamIndex> paramIdsForKeys(const IModelPipe &descriptor, const pipe_t &pipe,
                                 const QJsonObject &pending)
{
    // Live parameters stay out because readPass does not take their keys, so nothing could end a
    // wait for them.
    QSet<ParamIndex> ids;
    for (const IParam &param : descriptor.getParams()) {
        if (!param.isLiveOnly() && pending.contains(param.getKey(pipe)))
            ids << param.getParamIndex();
    }
    return ids;
}

bool intersectsIds(const QList<int> &ids, const QSet<ParamIndex> &others)
{
    return std::ranges::any_of(ids, [&others](int id) { return others.contains(id); });
}

bool readsAs(const pipe_t &pipe, const IParam &param, double number)
{
    // Compares in the form the file uses, by exporting the present value. A value that cannot be
    // exported counts as different.
    const Result<QJsonValue> json = paramValueToJson(param.getEditValue(pipe), pipe, param);
    return json && json->toDouble() == number;
}

// Several stored numbers can read alike, and the record's own is as good as another. Notes are
// exact: a table entry that only reads as "Off" would sound again with more degrees.
ParamUpdate updateForNumber(const pipe_t &pipe, const IParam &param, const QVariant &edited,
                            double number)
{
    // If two stored numbers both export as 0.5, importing 0.5 keeps the one in the record instead
    // of moving it to the other.
    const bool mayBeRounded = editedAs<RealValue>(edited) || editedAs<IntegerValue>(edited);
    return mayBeRounded && readsAs(pipe, param, number) ? ParamUpdate()
                                                        : param.getParamUpdate(pipe, edited);
}

// Reads what can be read before the list of parameters may change, and takes it out of `pending`.
Result<> readPass(const pipe_t &pipe, QJsonObject &pending, const IPipeContext &context,
                  const StoreParamUpdate &store)
{
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    // Worked out once per pass, so a parameter whose prerequisite is pending waits for a later
    // pass even if the prerequisite is stored in this one. The list is fixed for the pass too,
    // while keys, values and availability are asked of the record as already changed.
    const QSet<ParamIndex> awaited = paramIdsForKeys(*descriptor, pipe, pending);
    for (const IParam &param : descriptor->getParams()) {
        const QString key = param.getKey(pipe);
        // A skipped key stays in `pending`: a later pass may find its parameter available, and
        // otherwise it ends up in the caller's error.
        if (key.isEmpty() || !pending.contains(key) || param.isLiveOnly() ||
            !param.isAvailable(pipe))
            continue;
        const PipeParamDependencies dependencies = descriptor->getParamDependencies(pipe, param);
        const QVariant value = param.getEditValue(pipe);
        if (isButton(value) || intersectsIds(dependencies.prerequisites, awaited))
            continue;

        // Taking the key out counts as progress for the caller's loop, even when the value turns
        // out to change nothing.
        const QJsonValue json = pending.take(key);
        const Result<QVariant> edited = paramValueFromJson(json, value, pipe, param);
        if (!edited)
            return failed(edited.error());
        ParamUpdate update = json.isDouble()
                                 ? updateForNumber(pipe, param, *edited, json.toDouble())
                                 : param.getParamUpdate(pipe, *edited);
        // Only a real change to a parameter on which all others depend calls for a new layout. An
        // update without a change is still passed to the store.
        update.relayout = dependencies.all && !update.isNoChange();
        if (const Result<> stored = store(key, update); !stored)
            return stored;
        // The rest of this list may no longer fit the record, so the next pass starts with a new
        // descriptor.
        if (update.relayout)
            break;
    }
    return {};
}

} // namespace

Result<QJsonObject> exportPipeParametersJson(const pipe_t &pipe, const IPipeContext &context)
{
    QJsonObject exported;
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    for (const IParam &param : descriptor->getParams()) {
        if (param.isLiveOnly() || param.getFlags() & IParam::NotJsonExportable ||
            !param.isAvailable(pipe))
            continue;
        const QVariant value = param.getEditValue(pipe);
        // A parameter that cannot be edited has an invalid value, and reading could not set it.
        if (!value.isValid() || isButton(value))
            continue;
        const QString key = param.getKey(pipe);
        // A second value under the same key would silently replace the first, so the export fails
        // instead.
        if (key.isEmpty() || exported.contains(key))
            return failed(keyError("Missing or duplicate machine parameter", key, pipe,
                                   param.getParamIndex()));
        const Result<QJsonValue> json = paramValueToJson(value, pipe, param);
        if (!json)
            return failed(json.error());
        exported[key] = *json;
    }
    return exported;
}

Result<QJsonArray> exportPipeMappingsJson(const pipe_t &pipe,
                                          std::vector<MidiMappings::param_info_t> mappings,
                                          const IPipeContext &context)
{
    if (mappings.empty())
        return QJsonArray();
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    QHash<ParamIndex, QString> keys;
    QHash<QString, int> uses;
    for (const IParam &param : descriptor->getParams()) {
        // Notes the key under the parameter's number and counts in the same step how many mappable
        // parameters share that key.
        if (param.isMappable())
            ++uses[keys[param.getParamIndex()] = param.getKey(pipe)];
    }

    QJsonArray exported;
    sortMappings(mappings);
    for (const MidiMappings::param_info_t &info : mappings) {
        const QString key = keys[info.mapping.parameter];
        if (key.isEmpty()) // Older presets map parameters that the kind no longer has.
            continue;
        // A shared key is an error only once a mapping uses it. paramKeyIndex keeps one number per
        // key, so the mapping could come back on the wrong parameter.
        if (uses[key] != 1)
            return failed(keyError("Ambiguous mapping machine", key, pipe, info.mapping.parameter));
        exported << mappingToJson(info, key);
    }
    return exported;
}

QHash<QString, ParamIndex> paramKeyIndex(const pipe_t &pipe, const IPipeContext &context)
{
    QHash<QString, ParamIndex> index;
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    for (const IParam &param : descriptor->getParams()) {
        // Of parameters with the same key, the last in the list wins.
        if (param.isMappable())
            index[param.getKey(pipe)] = param.getParamIndex();
    }
    return index;
}

Result<pipe_t> importPipeParametersJson(pipe_t pipe, const QJsonObject &parameters,
                                        bool startsChain, const IPipeContext &context)
{
    // Set before the first pass, so that the descriptor is made for the right form.
    pipe_set_modifier_form(pipe, !startsChain);
    // Writes into the local copy that readPipeParametersJson reads by reference, so later
    // parameters see earlier values. If reading fails, the half-changed copy is dropped and the
    // caller's record stays as it was.
    const auto store = [&pipe](const QString &, const ParamUpdate &update) -> Result<> {
        for (const auto &[param, value] : update.changes)
            pipe_set_param(pipe, param, value);
        return {};
    };
    return readPipeParametersJson(pipe, parameters, context, store).map([&pipe] { return pipe; });
}

Result<> readPipeParametersJson(const pipe_t &pipe, QJsonObject parameters,
                                const IPipeContext &context, const StoreParamUpdate &store)
{
    // Ends after at most as many passes as there are keys, since a pass that takes none is an
    // error. Without parameters it succeeds at once. Changes stored before a failure are not
    // undone here.
    while (!parameters.isEmpty()) {
        const int waiting = parameters.size();
        if (const Result<> pass = readPass(pipe, parameters, context, store); !pass)
            return pass;
        // Besides unknown keys, this catches parameters that wait for each other and those that
        // stay unavailable.
        if (parameters.size() == waiting)
            return failed("Unknown or unavailable pipe parameters: " +
                          parameters.keys().join(", "));
    }
    return {};
}
