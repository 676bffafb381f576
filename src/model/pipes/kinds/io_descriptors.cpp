/*
 * Creates the models of input and output pipes, which show a port by name and let the user rename
 * it. Both kinds share IOPipe and differ in the direction, which selects the table and the set of
 * port names. The name is no part of the pipe's record: editing it returns a ParamUpdate with an
 * action instead of a changed parameter, and whoever receives the update runs that action.
 */
#include "engine/kind_params.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"
#include "model/pipes/port_names.h"

namespace {

// Converts between a port number and PortValue. The display text is left to
// IOPipe::getDisplayValue(), because it depends on the direction and on the names in the context,
// and a codec knows neither.
class PortCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
        return QVariant::fromValue(PortValue{static_cast<port_t>(stored)});
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<PortValue> port = editedAs<PortValue>(edited);
        // Accepts a plain number as well as a PortValue, so an edit need not come from an editor
        // that knows the type.
        const std::uint32_t number = port ? port->port : edited.toUInt();
        // Ports count from 0, so portCount itself is already refused.
        return number < portCount ? std::optional(number) : std::nullopt;
    }
};

constexpr PortCodec portCodec;
constexpr ButtonCodec editButton("Edit...");

constexpr ParamIndex port = io_param::port;
constexpr ParamIndex portName = port + 1; // unknown to the engine: the name is not in the record

constexpr ParamSpec inputParams[] = {
    {port,     "Source", "source", portCodec,  0                  },
    {portName, "Name",   "name",   editButton, IParam::NotMappable},
};

// Must have as many rows as inputParams. The constructor picks one of the two with ?:, which
// yields an array that can become a span only if both have the same type, size included.
constexpr ParamSpec outputParams[] = {
    {port,     "Destination", "destination", portCodec,  0                  },
    {portName, "Name",        "name",        editButton, IParam::NotMappable},
};

// A port, and the name that people give it.
class IOPipe final : public BasePipe
{
public:
    IOPipe(const IPipeContext &context, PortDir direction)
        : BasePipe(context, direction == PortDir::Input ? inputParams : outputParams),
          m_direction(direction)
    {}

private:
    QVariant getEditValue(const pipe_t &pipe, const IParam &param) const override
    {
        // The name has no stored number to decode, so the button's edit value is simply what it
        // displays.
        return param.getParamIndex() == portName ? getDisplayValue(pipe, param)
                                                 : BasePipe::getEditValue(pipe, param);
    }

    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override
    {
        // The text comes from the port and the direction together, since input and output ports of
        // the same number can have different names.
        return param.getParamIndex() == port
                   ? portDisplayName(context().names(), pipe_get_port(pipe), m_direction)
                   : BasePipe::getDisplayValue(pipe, param);
    }

    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override
    {
        if (param.getParamIndex() != portName)
            return BasePipe::getParamUpdate(pipe, param, edited);
        const bool isPressed = editedBool(edited);
        if (isPressed) // a dialog would swallow the release
            return {};
        // Combines direction and port into the one number that editPortName() takes. The action
        // keeps a copy of it and so does not depend on the pipe after this call has returned.
        const int number = portIndex(m_direction, pipe_get_port(pipe));
        ParamUpdate update;
        update.action = [number](IPipeModelActions &actions) { actions.editPortName(number); };
        return update;
    }

    const PortDir m_direction;
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> input(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<IOPipe>(context, PortDir::Input);
}

std::unique_ptr<IModelPipe> output(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<IOPipe>(context, PortDir::Output);
}

} // namespace descriptors
