/*
 * Converts a parameter value between its typed edit value and JSON. For export, visitEditValue
 * hands the typed value to the matching toJson overload. For import, a Reader fills a copy of the
 * present value, so that bounds and option tokens carry over and only the value itself is
 * replaced. Nothing is written to the pipe, and a value that does not fit comes back as a failed
 * result with a message for the user.
 */
#include "model/pipes/param_json.h"

#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"

#include <QJsonArray>

#include <cmath>

namespace {

// Serves the types whose `value` goes into JSON as it is; the plain overloads below are preferred
// for the types they name.
template <typename Value> QJsonValue toJson(const Value &value) { return value.value; }

QJsonValue toJson(const RealValue &real)
{
    // Drops the digits beyond `decimals`: with 2 decimals, 0.12345 becomes 12.345, then 12, then
    // 0.12.
    const double scale = std::pow(10, real.decimals);
    return std::round(real.value * scale) / scale;
}

QJsonValue toJson(const PortValue &port) { return defaultPortName(port.port); }

QJsonValue toJson(const ButtonValue &) { return {}; }

// Indexes without a check of its own, so paramValueToJson calls checkTokens(true) beforehand.
QJsonValue toJson(const ComboValue &choice) { return choice.tokens[choice.value]; }

QJsonValue toJson(const RangeValue &ranges)
{
    QJsonArray items;
    // A range of one value is written as a plain number: 60 to 60 gives 60, while 60 to 64 gives
    // [60, 64].
    for (const auto [low, high] : ranges.items)
        items << (low == high ? QJsonValue(low) : QJsonArray{low, high});
    return items;
}

QString tokenError(const QString &problem, const pipe_t &pipe, const IParam &param)
{
    return QStringLiteral("%1 [pipe=%2, parameter=%3]")
        .arg(problem, pipeTypeDisplayName(pipe), param.getKey(pipe));
}

std::optional<int> wholeNumber(const QJsonValue &json)
{
    // toInt gives its argument back for all that is no whole number.
    const int number = json.toInt(0);
    // So 5 gives 5 twice, while 5.5 or a string gives 0 and then 1, which differ.
    return number == json.toInt(1) ? std::optional(number) : std::nullopt;
}

// Reads a value in the form of the present one.
class Reader
{
public:
    Reader(const QJsonValue &json, const pipe_t &pipe, const IParam &param)
        : m_json(json), m_pipe(pipe), m_param(param)
    {}

    Result<> read(IntegerValue &integer) const { return readWhole(integer, "an integer"); }
    Result<> read(NoteValue &note) const { return readWhole(note, "a note integer"); }

    Result<> read(OptionalNoteValue &note) const
    {
        // -1 means no note and skips the bounds check. An empty result differs from -1 too, so
        // anything but a whole number goes on to readWhole and gets its error there.
        if (wholeNumber(m_json) != -1)
            return readWhole(note, "a note integer");
        note.value = -1;
        return {};
    }

    Result<> read(RealValue &real) const
    {
        if (!m_json.isDouble())
            return expects("a number");
        const double number = m_json.toDouble();
        // Both bounds are allowed values. Unlike export, import does not round to `decimals`.
        if (number < real.minimum || number > real.maximum)
            return isOutOfRange(real.minimum, real.maximum);
        real.value = number;
        return {};
    }

    Result<> read(PortValue &port) const
    {
        if (!m_json.isString())
            return expects("a port name");
        const int named = portByDefaultName(m_json.toString());
        if (named == -1)
            return refuse("Unknown port name \"%2\" for parameter \"%1\".", m_json.toString());
        port.port = static_cast<port_t>(named);
        return {};
    }

    Result<> read(BoolValue &flag) const
    {
        // There is no conversion from other types, so the numbers 0 and 1 are refused.
        if (!m_json.isBool())
            return expects("true or false");
        flag.value = m_json.toBool();
        return {};
    }

    Result<> read(ButtonValue &) const { return refuse("Parameter \"%1\" is not importable."); }

    Result<> read(ComboValue &choice) const
    {
        // A fault in the option list itself is reported with pipe and key, a wrong token in the
        // JSON with the parameter's label.
        if (const Result<> tokens = choice.checkTokens(false); !tokens)
            return failed(tokenError(tokens.error(), m_pipe, m_param));
        if (!m_json.isString())
            return expects("one of its option values as a string");
        choice.value = choice.tokens.indexOf(m_json.toString());
        if (choice.value == -1)
            return refuse("Unknown option \"%2\" for parameter \"%1\".", m_json.toString());
        return {};
    }

    Result<> read(RangeValue &ranges) const
    {
        if (!m_json.isArray())
            return expects("an array of integers and [low, high] pairs");
        // The array replaces the present items, and an empty one leaves none. `ranges` is the
        // caller's copy, so a failure halfway does not touch the present value.
        ranges.items.clear();
        for (const QJsonValue item : m_json.toArray()) {
            const Result<> added =
                item.isArray() ? readPair(item.toArray(), ranges) : readSingle(item, ranges);
            if (!added)
                return added;
        }
        // The limit applies to the packed size of the whole list, not to the number of items, so
        // it is checked after the last one.
        if (ranges.packedSize() > ranges.capacity)
            return refuse("Parameter \"%1\" exceeds the packed range storage limit of %2 bytes.",
                          QString::number(ranges.capacity));
        return {};
    }

private:
    template <typename Value> Result<> readWhole(Value &value, const char *expected) const
    {
        const std::optional<int> number = wholeNumber(m_json);
        if (!number)
            return expects(expected);
        if (*number < value.minimum || *number > value.maximum)
            return isOutOfRange(value.minimum, value.maximum);
        value.value = *number;
        return {};
    }

    Result<> readSingle(const QJsonValue &item, RangeValue &ranges) const
    {
        const std::optional<int> number = wholeNumber(item);
        if (!number)
            return expectsRangeItems();
        if (*number < ranges.minimum || *number > ranges.maximum)
            return refuse("Parameter \"%1\" has a range item outside [%2, %3].",
                          QString::number(ranges.minimum), QString::number(ranges.maximum));
        // The bounds have to be checked before this cast, which would turn 300 into 44.
        const auto single = static_cast<std::uint8_t>(*number);
        ranges.items.push_back({single, single});
        return {};
    }

    Result<> readPair(const QJsonArray &pair, RangeValue &ranges) const
    {
        // Things that are no numbers are refused here; a fraction such as 1.5 passes and is caught
        // by wholeNumber below.
        if (pair.size() != 2 || !pair[0].isDouble() || !pair[1].isDouble())
            return expects("each range pair as [low, high]");
        const std::optional<int> low = wholeNumber(pair[0]), high = wholeNumber(pair[1]);
        if (!low || !high)
            return expectsRangeItems();
        // Equal ends are allowed. As `low` is not above `high`, testing `low` against the minimum
        // and `high` against the maximum covers both ends.
        if (*low > *high || *low < ranges.minimum || *high > ranges.maximum)
            return refuse("Parameter \"%1\" has an invalid range [%2, %3].", QString::number(*low),
                          QString::number(*high));
        ranges.items.push_back({static_cast<std::uint8_t>(*low), static_cast<std::uint8_t>(*high)});
        return {};
    }

    // "%1" is the parameter's label.
    template <typename... Texts> Result<> refuse(const char *text, const Texts &...texts) const
    {
        // All texts go in with one call of arg, so a "%2" within a label or token is not taken for
        // a placeholder.
        return failed(QString(text).arg(m_param.getName(m_pipe), texts...));
    }
    Result<> expects(const QString &what) const
    {
        return refuse("Parameter \"%1\" expects %2.", what);
    }
    Result<> expectsRangeItems() const
    {
        return expects("range items as integers or [low, high] pairs");
    }
    // Takes doubles so that whole and real values can share the message.
    Result<> isOutOfRange(double minimum, double maximum) const
    {
        return refuse("Parameter \"%1\" is out of range [%2, %3].", QString::number(minimum),
                      QString::number(maximum));
    }

    const QJsonValue m_json;
    // The pipe and the parameter are only referred to and must outlive the Reader, which lives no
    // longer than one call of paramValueFromJson.
    const pipe_t &m_pipe;
    const IParam &m_param;
};

} // namespace

Result<QJsonValue> paramValueToJson(const QVariant &value, const pipe_t &pipe, const IParam &param)
{
    if (const auto choice = editedAs<ComboValue>(value)) {
        if (const Result<> tokens = choice->checkTokens(true); !tokens)
            return failed(tokenError(tokens.error(), pipe, param));
    }
    QJsonValue json;
    // visitEditValue returns false for a type it does not handle, which leads to the error below.
    if (visitEditValue(value, [&json](const auto &typed) { json = toJson(typed); }))
        return json;
    return failed(QStringLiteral("Unsupported JSON export type for parameter \"%1\": %2")
                      .arg(param.getName(pipe), editValueTypeName(value)));
}

Result<QVariant> paramValueFromJson(const QJsonValue &json, const QVariant &present,
                                    const pipe_t &pipe, const IParam &param)
{
    const Reader reader(json, pipe, param);
    Result<QVariant> edited;
    // `typed` is taken by value on purpose: read changes this copy, and map wraps it in a QVariant
    // only if reading succeeded. `present` stays as it was.
    const auto read = [&](auto typed) {
        edited = reader.read(typed).map([&typed] { return QVariant::fromValue(typed); });
    };
    if (visitEditValue(present, read))
        return edited;
    return failed(QStringLiteral("Unsupported JSON import type for parameter \"%1\": %2")
                      .arg(param.getName(pipe), editValueTypeName(present)));
}
