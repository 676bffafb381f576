#include "model/pipes/pipe_descriptor.h"

#include <algorithm>

QVariant IParamHandler::getHeaderValue(const pipe_t &pipe, const IParam &param) const
{
    return getName(pipe, param);
}

// A note shown by name tells its number.
QVariant IParamHandler::getToolTip(const pipe_t &pipe, const IParam &param) const
{
    const QVariant shown = getDisplayValue(pipe, param);
    if (shown.userType() != qMetaTypeId<NoteValue>())
        return {};
    const NoteValue note = shown.value<NoteValue>();
    if (note.effectiveDisplayStyle() == NoteValue::Numbers)
        return {};
    return QStringLiteral("Note Number: %1").arg(note.value);
}

bool IParamHandler::isAvailable(const pipe_t &, const IParam &) const { return true; }

const IParam *IModelPipe::findParam(ParamIndex index) const
{
    const std::deque<IParam> &params = getParams();
    const auto found = std::ranges::find(params, index, &IParam::getParamIndex);
    return found == params.end() ? nullptr : &*found;
}

PipeParamDependencies IModelPipe::getParamDependencies(const pipe_t &pipe, ParamIndex index) const
{
    const IParam *const param = findParam(index);
    return param ? getParamDependencies(pipe, *param) : PipeParamDependencies{};
}
