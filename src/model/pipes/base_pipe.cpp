/*
 * Turns rows of ParamSpec into the parameters of a pipe kind and answers requests for names, keys,
 * values and edits from those rows. A read goes from the parameter to its row, then to the codec,
 * which translates the stored number. An edit takes the opposite way and ends in a ParamUpdate,
 * which describes the change and leaves the record as it is. The two lists filled by addParams and
 * addParam must grow together, since one index serves both.
 */
#include "model/pipes/base_pipe.h"

#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/param_dependencies.h"

namespace {

constexpr ParamSpec bypass{bypassParam, "Bypass", "bypass", codecs::yesNo};

// Fills in the place within a run: for a run of 4 that starts at 10, parameter 12 gets 12 - 10 + 1
// = 3. With a count of 1 the text keeps its "%1" for the kind.
QString numbered(const char *text, const ParamSpec &spec, const IParam &param)
{
    const int place = param.getParamIndex() - spec.param + 1;
    return spec.count > 1 ? QString(text).replace("%1", QString::number(place)) : text;
}

} // namespace

BasePipe::BasePipe(const IPipeContext &context, std::span<const ParamSpec> specs)
    : m_context(context)
{
    // Added before the kind's own rows, so bypass heads each list.
    addParams({&bypass, 1});
    addParams(specs);
}

void BasePipe::addParams(std::span<const ParamSpec> specs)
{
    // The conversion has to happen here: IParamHandler is a protected base, which the container's
    // code could not reach from a BasePipe.
    const IParamHandler &handler = *this;
    for (const ParamSpec &spec : specs) {
        for (int i = 0; i < spec.count; ++i) {
            m_params.emplace_back(spec.param + i, spec.flags, handler);
            // Points into the caller's table, one entry for each parameter of a run, so the table
            // must outlive this object.
            m_specs.push_back(&spec);
        }
    }
}

void BasePipe::addParam(ParamIndex param, quint32 flags)
{
    m_params.emplace_back(param, flags, static_cast<const IParamHandler &>(*this));
    // The null keeps both lists equally long; without it later rows would answer for the wrong
    // parameters.
    m_specs.push_back(nullptr);
}

const ParamSpec *BasePipe::spec(const IParam &param) const
{
    for (std::size_t i = 0; i < m_params.size(); ++i) {
        if (m_params[i].getParamIndex() == param.getParamIndex())
            return m_specs[i];
    }
    // Unlisted rows do not show up in getParams but still supply names and codecs. A run of 3 from
    // 20 covers 20 to 22.
    for (const ParamSpec &spec : m_unlisted) {
        if (param.getParamIndex() >= spec.param && param.getParamIndex() < spec.param + spec.count)
            return &spec;
    }
    return nullptr;
}

IParam BasePipe::anyParam(ParamIndex index) const
{
    const IParam *const listed = findParam(index);
    return listed ? *listed : IParam(index, 0, *this);
}

PipeParamDependencies BasePipe::getParamDependencies(const pipe_t &pipe, const IParam &param) const
{
    return paramDependencies(pipe, param);
}

QStringList BasePipe::getActions(const pipe_t &) const { return {}; }

ParamUpdate BasePipe::getAction(const pipe_t &, const QString &) const { return {}; }

QString BasePipe::getName(const pipe_t &, const IParam &param) const
{
    const ParamSpec *const row = spec(param);
    return row ? numbered(row->label, *row, param) : QString();
}

QString BasePipe::getKey(const pipe_t &, const IParam &param) const
{
    const ParamSpec *const row = spec(param);
    return row ? numbered(row->key, *row, param) : QString();
}

QVariant BasePipe::getEditValue(const pipe_t &pipe, const IParam &param) const
{
    const ParamSpec *const row = spec(param);
    return row ? codec(pipe, *row).editValue(storedValue(pipe, param.getParamIndex())) : QVariant();
}

QVariant BasePipe::getDisplayValue(const pipe_t &pipe, const IParam &param) const
{
    if (!hasValue(pipe, param))
        return QStringLiteral("N/A");
    const ParamSpec *const row = spec(param);
    return row ? codec(pipe, *row).displayValue(storedValue(pipe, param.getParamIndex()))
               : QVariant();
}

ParamUpdate BasePipe::getParamUpdate(const pipe_t &pipe, const IParam &param,
                                     const QVariant &edited) const
{
    const ParamSpec *const row = spec(param);
    const std::optional<std::uint32_t> stored =
        row ? codec(pipe, *row).stored(edited) : std::nullopt;
    // Also covers a missing row, so `row` can be used without a check from here on.
    if (!stored)
        return {};
    // An empty update tells the caller that nothing changed.
    if (!row->alwaysChanges && *stored == storedValue(pipe, param.getParamIndex()))
        return {};
    ParamUpdate update(param.getParamIndex(), *stored);
    update.live = param.isLiveOnly();
    return update;
}

const ParamCodec &BasePipe::codec(const pipe_t &, const ParamSpec &spec) const
{
    return spec.codec;
}

std::uint32_t BasePipe::storedValue(const pipe_t &pipe, ParamIndex param) const
{
    return pipe_get_param(pipe, param);
}

InvertablePipe::InvertablePipe(const IPipeContext &context, std::span<const ParamSpec> specs,
                               ParamIndex firstItemParam, ParamIndex lastItemParam)
    : BasePipe(context, specs), m_first(firstItemParam), m_last(lastItemParam)
{}

QStringList InvertablePipe::getActions(const pipe_t &) const
{
    return {"Enable All", "Disable All", "Invert"};
}

ParamUpdate InvertablePipe::getAction(const pipe_t &pipe, const QString &label) const
{
    // Asks the virtual getActions, so a derived class that offers more labels must handle them
    // before it calls this; here they would switch every item off.
    if (!getActions(pipe).contains(label))
        return {};
    ParamUpdate update;
    // The last parameter is included.
    for (ParamIndex item = m_first; item <= m_last; ++item) {
        const bool on = label == "Invert" ? !pipe_get_param(pipe, item) : label == "Enable All";
        update.changes.emplace_back(item, on);
    }
    return update;
}
