/*
 * Turns one JSON object of an exported preset into a parameter mapping, or into a message that
 * names the parameter and what is wrong. Mode, source, port, range and slot are checked in that
 * order, and the first failure ends the import. Mode and source tokens are looked up in the option
 * tables, which also supply the valid words for the messages.
 */
#include "model/files/mapping_json.h"

#include "model/pipes/option_table.h"
#include "model/pipes/port_names.h"

#include <QJsonArray>

#include <algorithm>

namespace {

// The position of the token in the table is the value, so the table must keep the order of the
// enumeration. Upper and lower case count as different.
template <typename Value>
std::optional<Value> valueOfToken(OptionTable options, const QString &token)
{
    const auto option =
        std::ranges::find_if(options, [&token](const Option &o) { return token == o.token; });
    if (option == options.end())
        return {};
    return static_cast<Value>(option - options.begin());
}

QString tokensOf(OptionTable options)
{
    QStringList tokens;
    for (const Option &option : options)
        tokens << option.token;
    return tokens.join(", ");
}

// If two inputs have the same name, the one with the lower number is taken.
int portAsTheUserCallsIt(const QString &name, const IPipeNameProvider &names)
{
    for (int port = 0; port < portCount; ++port) {
        if (portDisplayName(names, static_cast<port_t>(port), PortDir::Input) == name)
            return port;
    }
    return -1;
}

} // namespace

Result<MidiMappings::param_info_t> importMappingJson(const QJsonObject &json, ParamIndex index,
                                                     const IPipeNameProvider &names)
{
    // Fills the parameter's name into the %1 of each message.
    const auto refuse = [&json](const QString &text) {
        return failed(text.arg(json["parameter"].toString()));
    };
    const auto mode = mappingModeNamed(json["mode"].toString());
    if (!mode)
        return refuse("Unknown mapping mode for parameter \"%1\". Valid are: " +
                      tokensOf(options::mappingModes) + '.');
    const auto source = json["source"] == "" // the export writes this for no source
                            ? ParamMapping::NoSource
                            : mappingSourceNamed(json["source"].toString());
    if (!source)
        return refuse("Unknown mapping source for parameter \"%1\". Valid are: " +
                      tokensOf(options::mappingSources) + '.');
    // Default names go first: if the user has given one port the default name of another, the name
    // means that other port.
    int port = portByDefaultName(json["port"].toString());
    if (port == -1)
        port = portAsTheUserCallsIt(json["port"].toString(), names);
    if (port == -1)
        return refuse("Unknown mapping port for parameter \"%1\".");
    // A missing or malformed range reads as an empty array and is refused here as well.
    const QJsonArray range = json["range"].toArray();
    if (range.size() != 2)
        return refuse("Mapping range for parameter \"%1\" must be [low, high].");
    // A missing slot reads as -1 and is refused, rather than landing in slot 0.
    const int slot = json["slot"].toInt(-1);
    if (slot < 0 || slot >= MidiMappings::slotCount)
        return refuse("Mapping slot for parameter \"%1\" is out of range.");

    // The port takes the upper four bits and the channel, counted from 1 in the file, the lower
    // four: port 2 with channel 10 gives 0x29. Without a channel it is channel 1.
    const ParamMapping mapping{
        .portAndChannel = static_cast<std::uint8_t>(port << 4 | (json["channel"].toInt(1) - 1)),
        .low = static_cast<std::uint8_t>(range[0].toInt()),
        .high = static_cast<std::uint8_t>(range[1].toInt()),
        .flags = ParamMapping::packFlags(*source, *mode, json["skipPipelineProcessing"].toBool()),
        .parameter = static_cast<std::uint8_t>(index),
    };
    return MidiMappings::param_info_t{mapping, 0, static_cast<std::uint8_t>(slot)};
}

std::optional<ParamMapping::Mode> mappingModeNamed(const QString &token)
{
    return valueOfToken<ParamMapping::Mode>(options::mappingModes, token);
}

std::optional<ParamMapping::Source> mappingSourceNamed(const QString &token)
{
    return valueOfToken<ParamMapping::Source>(options::mappingSources, token);
}
