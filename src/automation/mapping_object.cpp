/*
 * Turns a client's JSON mapping into an entry for the engine. Each reader checks its own members
 * and writes its part of the entry only once they have passed; a failure comes back as text.
 * apiParseMapping() runs the readers in a fixed order and returns the first failure, or else the
 * whole entry.
 */
#include "automation/mapping_object.h"

#include "automation/api_values.h"
#include "model/files/mapping_json.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"

namespace {

constexpr int channelCount = 16, highestValue = 127;
constexpr char skipKey[] = "skipPipelineProcessing";

Result<> checkKeys(const QJsonObject &json)
{
    const QStringList known{"slot",  "parameter", "port",   "channel",
                            "range", "mode",      "source", skipKey};
    // Without this, a misspelled skipPipelineProcessing would pass unseen, as it may be left out.
    for (const QString &key : json.keys()) {
        if (!known.contains(key))
            return failed(QString("mapping contains unsupported key \"%1\".").arg(key));
    }
    return {};
}

Result<> readSlot(const QJsonValue &value, MidiMappings::param_info_t &entry)
{
    const std::optional<int> slot = apiReadNonNegativeInt(value);
    if (!slot)
        return failed(notNonNegativeText("mapping.slot"));
    // Must precede the cast, which would turn 256 into 0.
    if (*slot >= MidiMappings::slotCount)
        return failed("mapping.slot is out of range.");
    entry.slot = static_cast<std::uint8_t>(*slot);
    return {};
}

Result<> readParameter(const QString &key, const QHash<QString, ParamIndex> &mappable,
                       ParamMapping &mapping)
{
    if (key.isEmpty())
        return failed("mapping.parameter must be a non-empty string.");
    // A lookup of an unknown key would give a default value, not an error.
    if (!mappable.contains(key))
        return failed(QString("Unknown mapped parameter \"%1\".").arg(key));
    mapping.parameter = static_cast<std::uint8_t>(mappable[key]);
    return {};
}

Result<int> findPort(const QString &name, const IPipeNameProvider &names)
{
    if (name.isEmpty())
        return failed("mapping.port must be a non-empty string.");
    // Accepts the displayed name as well as the built-in one; if two ports share a name, the lower
    // number wins.
    for (port_t port = 0; port < portCount; ++port) {
        if (name == portDisplayName(names, port, PortDir::Input) ||
            name == names.portName(nullptr, PortDir::Input, port, IPipeNameProvider::BuiltIn))
            return port;
    }
    return failed(QString("Unknown mapping port \"%1\".").arg(name));
}

Result<> readPortAndChannel(const QJsonObject &json, const IPipeNameProvider &names,
                            ParamMapping &mapping)
{
    const Result<int> port = findPort(json["port"].toString(), names);
    if (!port)
        return failed(port.error());
    // A missing or unreadable channel becomes 0, which the next test refuses.
    const int channel = apiReadNonNegativeInt(json["channel"]).value_or(0);
    if (channel < 1 || channel > channelCount)
        return failed("mapping.channel must be an integer from 1 to 16.");
    // The port takes the high four bits and the channel, counted from 0, the low four: port 2 and
    // channel 10 give 32 + 9 = 41.
    mapping.portAndChannel = static_cast<std::uint8_t>(*port << 4 | (channel - 1));
    return {};
}

Result<> readRange(const QJsonArray &range, ParamMapping &mapping)
{
    if (range.size() != 2)
        return failed("mapping.range must be [low, high].");
    const auto low = apiReadNonNegativeInt(range[0]), high = apiReadNonNegativeInt(range[1]);
    // Low may exceed high: [100, 20] is accepted and stored in that order.
    if (!low || !high || std::max(*low, *high) > highestValue)
        return failed("mapping.range values must be integers from 0 to 127.");
    mapping.low = static_cast<std::uint8_t>(*low);
    mapping.high = static_cast<std::uint8_t>(*high);
    return {};
}

Result<> readFlags(const QJsonObject &json, ParamMapping &mapping)
{
    const auto mode = mappingModeNamed(json["mode"].toString());
    if (!mode)
        return failed("Unknown mapping mode.");
    const auto source = mappingSourceNamed(json["source"].toString());
    if (!source)
        return failed("Unknown mapping source.");
    // toBool() would read a value of another type as false, so it is refused first.
    if (json.contains(skipKey) && !json[skipKey].isBool())
        return failed("mapping.skipPipelineProcessing must be a boolean when provided.");
    mapping.flags = ParamMapping::packFlags(*source, *mode, json[skipKey].toBool());
    return {};
}

} // namespace

Result<MidiMappings::param_info_t> apiParseMapping(const QJsonObject &json, const pipe_t &pipe,
                                                   const IPipeContext &context)
{
    MidiMappings::param_info_t entry{};
    // The list is evaluated from left to right, and each reader runs even after a failure. The
    // order decides which message the client gets when several members are wrong.
    const Result<> members[] = {
        checkKeys(json),
        readSlot(json["slot"], entry),
        readParameter(json["parameter"].toString(), paramKeyIndex(pipe, context), entry.mapping),
        readPortAndChannel(json, context.names(), entry.mapping),
        readRange(json["range"].toArray(), entry.mapping),
        readFlags(json, entry.mapping),
    };
    for (const Result<> &member : members) {
        if (!member)
            return failed(member.error());
    }
    return entry;
}
