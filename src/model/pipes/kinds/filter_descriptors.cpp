/*
 * Creates the models of the filter pipes: by message type, by channel, by ranges of notes or
 * controllers, and by a set of channels. Types and channels are runs of yes/no flags handled by
 * InvertablePipe. A set of channels fits one parameter as a bit mask, so a codec is enough for it.
 * Note and controller ranges spread over many byte parameters, so FilterRangePipe presents them as
 * one parameter, unpacks them for reading and packs them again into a ParamUpdate on an edit.
 */
#include "engine/kind_params.h"
#include "engine/midi_event.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"
#include "model/pipes/value_texts.h"

namespace {

namespace type = filter_type;
using filter_param::first;

// The index of a row comes from its type constant plus the offset first, not from its place in the
// table. Moving a row therefore leaves the parameter it refers to unchanged.
constexpr ParamSpec typeParams[] = {
    {first + type::noteOn,          "Note On",               "noteOn",              codecs::yesNo},
    {first + type::noteOff,         "Note Off",              "noteOff",             codecs::yesNo},
    {first + type::channelPressure, "Channel Pressure",      "channelPressure",     codecs::yesNo},
    {first + type::controlChange,   "Control Change",        "controlChange",       codecs::yesNo},
    {first + type::programChange,   "Program Change",        "programChange",       codecs::yesNo},
    {first + type::pitchBend,       "Pitch Bend",            "pitchBend",           codecs::yesNo},
    {first + type::polyAftertouch,  "Poly Aftertouch",       "polyAftertouch",      codecs::yesNo},
    {first + type::sysEx,           "Sysex",                 "sysex",               codecs::yesNo},
    {first + type::quarterFrame,    "MIDI Timecode",         "MIDITimecode",        codecs::yesNo},
    {first + type::songPosition,    "Song Position Pointer", "songPositionPointer", codecs::yesNo},
    {first + type::songSelect,      "Song Select",           "songSelect",          codecs::yesNo},
    {first + type::tuneRequest,     "Tune Request",          "tuneRequest",         codecs::yesNo},
    {first + type::clock,           "Clock",                 "clock",               codecs::yesNo},
    {first + type::start,           "Start",                 "start",               codecs::yesNo},
    {first + type::resume,          "Continue",              "continue",            codecs::yesNo},
    {first + type::stop,            "Stop",                  "stop",                codecs::yesNo},
    {first + type::activeSensing,   "Active Sensing",        "activeSensing",       codecs::yesNo},
    {first + type::systemReset,     "Reset",                 "reset",               codecs::yesNo},
};

constexpr ParamSpec channelParams[] = {
    {channel_filter_param::firstChannel, "Channel %1", "channel%1", codecs::yesNo, 0, false, 16}
};

// A set of channels as the ranges in it.
class ChannelSetCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
        // Bit 0 of the mask is channel 1, hence limits of 1 to 16. Sixteen items are more than
        // enough, because separate ranges of 16 channels number 8 at most.
        return QVariant::fromValue(RangeValue{
            .capacity = 16, .minimum = 1, .maximum = 16, .items = maskToRangeList(stored)});
    }
    QVariant displayValue(std::uint32_t stored) const override
    {
        return rangeListText(maskToRangeList(stored), false);
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<RangeValue> ranges = editedAs<RangeValue>(edited);
        if (!ranges)
            return {};
        // Starts from an empty mask, so an empty list is stored as 0. That is a valid result,
        // unlike the empty optional above, which refuses the edit.
        std::uint32_t channels = 0;
        for (const auto [low, high] : ranges->items) {
            // Clamping to 1 to 16 keeps the shift within bits 0 to 15. The ranges 1-3 and 10 set
            // bits 0, 1, 2 and 9, which gives 0x207. Overlapping ranges do no harm, since a bit
            // set twice stays set, and a range whose low end is above its high end adds nothing.
            for (int channel = std::max<int>(low, 1); channel <= std::min<int>(high, 16); ++channel)
                channels |= 1u << (channel - 1);
        }
        return channels;
    }
};

constexpr ChannelSetCodec channelSetCodec;
// Shared by both kinds of range filter: as the first row of the table below and as the one-row
// table of FilterRangePipe.
constexpr ParamSpec dropInRange{range_filter_param::dropInRange, "Drop in range", "dropInRange",
                                codecs::yesNo};
constexpr ParamSpec channelSetParams[] = {
    dropInRange,
    {range_filter_param::ranges, "Ranges", "ranges", channelSetCodec, IParam::NotMappable},
};

// Filters notes or controllers by a list that takes several bytes of the record.
class FilterRangePipe final : public BasePipe
{
public:
    FilterRangePipe(const IPipeContext &context, bool asNotes)
        : BasePipe(context, {&dropInRange, 1}), m_asNotes(asNotes)
    {
        // The list is added by its index without a ParamSpec, so it has no title, key or codec in
        // a table. That is why the overrides below must catch this index before they pass a call
        // on to BasePipe.
        addParam(ranges, IParam::NotMappable);
    }

private:
    // The parameter ranges holds the number of bytes in use, not the number of ranges. The packed
    // list itself begins at firstByte.
    static constexpr ParamIndex ranges = range_filter_param::ranges,
                                firstByte = range_filter_param::firstByte;
    // Counted in bytes, with both ends included. A single value takes one byte and a true range
    // two, so the number of ranges that fit depends on the list.
    static constexpr std::size_t capacity = range_filter_param::lastByte - firstByte + 1;

    QString getName(const pipe_t &pipe, const IParam &param) const override
    {
        return param.getParamIndex() == ranges ? "Ranges" : BasePipe::getName(pipe, param);
    }
    QString getKey(const pipe_t &pipe, const IParam &param) const override
    {
        return param.getParamIndex() == ranges ? "ranges" : BasePipe::getKey(pipe, param);
    }
    QVariant getEditValue(const pipe_t &pipe, const IParam &param) const override
    {
        if (param.getParamIndex() != ranges)
            return BasePipe::getEditValue(pipe, param);
        return QVariant::fromValue(RangeValue{capacity, 0, 127, m_asNotes, list(pipe)});
    }
    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override
    {
        if (param.getParamIndex() != ranges)
            return BasePipe::getDisplayValue(pipe, param);
        return rangeListText(list(pipe), m_asNotes);
    }
    // A long list may not fit its cell.
    QVariant getToolTip(const pipe_t &pipe, const IParam &param) const override
    {
        return param.getParamIndex() == bypassParam ? QVariant() : getDisplayValue(pipe, param);
    }
    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override
    {
        if (param.getParamIndex() != ranges)
            return BasePipe::getParamUpdate(pipe, param, edited);
        const std::optional<RangeValue> value = editedAs<RangeValue>(edited);
        // A list that packs into more bytes than the record has is refused as a whole with an
        // empty update, not cut short. The count that replaceList() writes thus stays within the
        // array that list() fills.
        return value && value->packedSize() <= capacity ? replaceList(value->items) : ParamUpdate();
    }

    static std::vector<RangeValue::Range> list(const pipe_t &pipe)
    {
        std::array<std::uint8_t, capacity> bytes{};
        for (std::size_t i = 0; i < capacity; ++i)
            bytes[i] = pipe_get_param(pipe, firstByte + i);
        // Only the counted bytes belong to the list. Those behind them may be left over from an
        // earlier, longer list, because replaceList() does not clear them.
        return unpackRangeList(std::span(bytes).first(pipe_get_param(pipe, ranges)));
    }

    // The list is empty while it changes, so that the running pipe drops by the finished one only.
    static ParamUpdate replaceList(const std::vector<RangeValue::Range> &items)
    {
        ParamUpdate update(ranges, 0);
        ParamIndex next = firstByte;
        for (const auto [low, high] : items) {
            // The high bit marks a low end that is followed by its high end; it is free because
            // values go up to 127. The list 60-64, 67 becomes 0xBC, 0x40, 0x43, and the count is
            // then 3.
            update.changes.emplace_back(next++, low == high ? low : low | 0x80);
            if (low != high)
                update.changes.emplace_back(next++, high);
        }
        // The count must be the last change, after every byte it covers. For an empty list it is 0
        // again.
        update.changes.emplace_back(ranges, next - firstByte);
        return update;
    }

    const bool m_asNotes;
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> filterType(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<InvertablePipe>(context, typeParams, filter_param::first,
                                            filter_param::last);
}

std::unique_ptr<IModelPipe> filterChannel(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<InvertablePipe>(context, channelParams,
                                            channel_filter_param::firstChannel,
                                            channel_filter_param::lastChannel);
}

std::unique_ptr<IModelPipe> filterRange(const pipe_t &pipe, const IPipeContext &context)
{
    // One class serves both kinds. The flag decides whether the numbers are presented as notes,
    // and it is fixed here because it depends on the kind and not on a parameter.
    return std::make_unique<FilterRangePipe>(context, pipe.kind() == kind::filterRangeNotes);
}

std::unique_ptr<IModelPipe> filterRangeChannels(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context, channelSetParams);
}

} // namespace descriptors
