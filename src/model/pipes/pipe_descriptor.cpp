/*
 * Looks up and filters the parameters of a pipe's descriptor and tells why some of them have no
 * effect at present. inactiveReason picks its check by the kind of pipe: controller pipes are
 * judged by their resolution, note tables by their table mode. availableParamIds builds on that
 * answer, and both id queries share a helper that makes a short-lived descriptor from the record.
 * The handler methods are the defaults for kinds that do not override them.
 */
#include "model/pipes/pipe_descriptor.h"

#include "engine/kind_params.h"
#include "engine/kinds/scale_pipes.h"
#include "engine/pipe_kind.h"
#include "model/pipes/port_names.h"

#include <algorithm>

namespace {

// At 7 bits only one half of a controller value exists.
QString inactiveAtResolution(const pipe_t &pipe, ParamIndex param)
{
    constexpr int both = 2;

    const int half = static_cast<int>(pipe_get_param(pipe, cc_param::resolution));
    // Starting from half makes a parameter that belongs to neither half compare equal below, so it
    // counts as active. For msb the subtraction gives 0: it is active at resolution 0 or 2 and
    // inactive at 1.
    int halfOfParam = half;
    if (cc_param::isValue(param))
        halfOfParam = cc_param::partOfValue(param);
    else if (pipe.kind() == kind::cc && (param == cc_param::msb || param == cc_param::lsb))
        halfOfParam = param - cc_param::msb;
    return half == both || half == halfOfParam ? QString()
                                               : QStringLiteral("Inactive at this resolution.");
}

QString inactiveInNoteTable(const pipe_t &pipe, const IParam &param)
{
    using namespace note_table_param;
    constexpr int notes = 12;

    const ParamIndex index = param.getParamIndex();
    const bool isEntry = index >= firstEntry && index <= lastEntry;
    const bool isRaisedDegree = index == natural6th || index == natural7th;
    if (note_table_get_kind(pipe) == note_table::degreeToNote) {
        // The index itself is compared with the count: with 7 degrees, entry 7 is active and entry
        // 8 is not.
        if (isEntry && index > note_table_get_degree_count(pipe))
            return QStringLiteral("Inactive at this degree count.");
        if (isRaisedDegree && !param.isAvailable(pipe))
            return QStringLiteral("Inactive outside the Minor scale.");
        return {};
    }
    const bool isNoteToDegree = note_table_get_kind(pipe) == note_table::noteToDegree;
    if (isRaisedDegree || (isNoteToDegree && isEntry && index > notes))
        return QStringLiteral("Inactive in Note to Degree mode.");
    return {};
}

QSet<int> mappableParamIdsWhere(const pipe_t &pipe, const auto &counts)
{
    // The descriptor refers to the context and the context to the names, so this order of
    // declaration matters: they are destroyed in reverse.
    const BasePipeNameProvider names;
    const DetachedPipeContext context(names);
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    QSet<int> ids;
    for (const IParam &param : descriptor->getParams()) {
        if (param.isMappable() && counts(param))
            ids << param.getParamIndex();
    }
    return ids;
}

} // namespace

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
bool IParamHandler::hasValue(const pipe_t &, const IParam &) const { return true; }

const IParam *IModelPipe::findParam(ParamIndex index) const
{
    // Bound by reference because the returned pointer points into this list; with a copy it would
    // dangle.
    const std::deque<IParam> &params = getParams();
    const auto found = std::ranges::find(params, index, &IParam::getParamIndex);
    return found == params.end() ? nullptr : &*found;
}

PipeParamDependencies IModelPipe::getParamDependencies(const pipe_t &pipe, ParamIndex index) const
{
    const IParam *const param = findParam(index);
    return param ? getParamDependencies(pipe, *param) : PipeParamDependencies{};
}

QString inactiveReason(const pipe_t &pipe, const IParam &param)
{
    switch (pipe.kind()) {
    case kind::cc:
    case kind::ccRpn:
    case kind::ccNrpn:
        return inactiveAtResolution(pipe, param.getParamIndex());
    case kind::noteTable:
        return inactiveInNoteTable(pipe, param);
    default:
        return {};
    }
}

QSet<int> mappableParamIds(const pipe_t &pipe)
{
    return mappableParamIdsWhere(pipe, [](const IParam &) { return true; });
}

QSet<int> availableParamIds(const pipe_t &pipe)
{
    // Hidden parameters drop out here through isAvailable, while mappableParamIds keeps them.
    return mappableParamIdsWhere(pipe, [&pipe](const IParam &param) {
        return param.isAvailable(pipe) && inactiveReason(pipe, param).isEmpty();
    });
}
