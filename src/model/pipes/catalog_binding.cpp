/*
 * Changes a CC, RPN or NRPN pipe so that it sends the parameter that a JSON binding describes.
 * readAddress checks the type, numbers and channel first; only then is a copy of the current
 * record edited, so a refused binding yields an empty result and never a half-changed pipe.
 * Settings that the binding does not cover are carried over from the current record.
 */
#include "model/pipes/catalog_binding.h"

#include "engine/kind_params.h"
#include "engine/kinds/cc_pipes.h"
#include "engine/pipe_kind.h"

#include <QStringList>

namespace {

std::optional<int> integer(const QJsonObject &binding, const char *key, int minimum, int maximum)
{
    const QJsonValue value = binding[QLatin1String(key)];
    // The fallback lies just below the range, so the check that follows refuses it: for a channel
    // from 1 to 16 it is 0.
    const int number = value.toInt(minimum - 1); // also for 1.5 and for texts
    if (number < minimum || number > maximum)
        return {};
    return number;
}

// What a binding says of the pipe that sends its parameter.
struct Address {
    int kind, msb, lsb, product;
    cc_value_settings_t values;
    std::optional<int> channel; // none: the pipe keeps its own
};

std::optional<Address> readAddress(const QJsonObject &binding)
{
    static const QStringList types{"CC", "RPN", "NRPN"}, updates{"any", "msb", "lsb"};
    // The position in the list is added to kind::cc below, so the order must match that of the
    // kinds. The position in `updates` is stored in the record as well.
    const int type = types.indexOf(binding["type"].toString());
    const int updateOn = updates.indexOf(binding["update_on"].toString());
    const std::optional<int> product = integer(binding, "product_id", 0, 2047);
    const std::optional<int> resolution = integer(binding, "zentrix_resolution", 0, 2);
    const std::optional<int> minimum = integer(binding, "zentrix_min", 0, 16383);
    const std::optional<int> maximum = integer(binding, "zentrix_max", 0, 16383);
    const std::optional<int> msb = integer(binding, "msb", 0, 127),
                             lsb = integer(binding, "lsb", 0, 127);
    const QJsonValue channel = binding["channel"];
    // A missing or null channel is fine, but one that is present and outside 1 to 16 makes the
    // whole binding invalid.
    const bool keepsChannel = channel.isUndefined() || channel.isNull();
    const std::optional<int> newChannel = integer(binding, "channel", 1, 16);
    if (type < 0 || updateOn < 0 || !product || !resolution || !minimum || !maximum ||
        (!keepsChannel && !newChannel))
        return {};
    // A controller of 7 bits has one number only.
    const bool isCC = type == 0;
    // RPN and NRPN need both numbers. Where a CC may lack one, it is stored as 0.
    if ((!msb && !(isCC && resolution == cc_value_settings_t::SevenBitLSB)) ||
        (!lsb && !(isCC && resolution == cc_value_settings_t::SevenBitMSB)))
        return {};
    return Address{
        kind::cc + type,
        msb.value_or(0),
        lsb.value_or(0),
        *product,
        {static_cast<std::uint16_t>(*minimum), static_cast<std::uint16_t>(*maximum),
                 static_cast<std::uint8_t>(*resolution), static_cast<std::uint8_t>(updateOn)},
        newChannel
    };
}

} // namespace

std::optional<pipe_t> pipeFromCatalogBinding(const QJsonObject &binding, const pipe_t &current)
{
    const std::optional<Address> address = readAddress(binding);
    if (!address || !pipe_is_cc(current))
        return {};
    pipe_t pipe = current;
    // Replaces the low six bits with the new kind and keeps the upper two.
    pipe[10] = static_cast<std::uint8_t>((current[10] & 0xC0) | address->kind);
    // A plain CC pipe that becomes RPN or NRPN takes its input controllers from a newly made pipe.
    // A change between RPN and NRPN keeps those already set.
    if (current.kind() == kind::cc && pipe.kind() != kind::cc && pipe_accepts_input(current)) {
        const pipe_t fresh = make_cc_nrpn_pipe(pipe.kind() == kind::ccNrpn, true);
        pipe[1] = fresh[1]; // the controllers that values come in on
        pipe[2] = fresh[2];
    }
    pipe_set_param(pipe, cc_param::msb, address->msb);
    pipe_set_param(pipe, cc_param::lsb, address->lsb);
    cc_set_value_settings(pipe, address->values);
    cc_set_catalog_id(pipe, static_cast<std::uint16_t>(address->product));
    // A missing flag counts as off, so the three flags are overwritten in any case.
    pipe_set_param(pipe, cc_param::alwaysEmitSelect, binding["always_emit_select"].toInt() != 0);
    pipe_set_param(pipe, cc_param::alwaysEmitBoth, binding["always_emit_both_values"].toInt() != 0);
    pipe_set_param(pipe, cc_param::alwaysEmitEnd, binding["always_emit_end"].toInt() != 0);
    if (address->channel) {
        // Bindings count channels from 1 and the record from 0: 16 becomes 15. The incoming
        // channel must be switched off along with it for the fixed one to apply.
        pipe_set_param(pipe, cc_param::channel, *address->channel - 1);
        pipe_set_param(pipe, cc_param::useIncomingChannel, false);
    }
    return pipe;
}
