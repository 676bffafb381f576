/*
 * Converts timestamps, versions, sort orders, lists and numbers between their C++ types and the
 * text that goes to or comes from the service. No function keeps state, so each can be called by
 * itself. Strict number parsing lies in wholeNumber(), which the parsers of versions, id lists and
 * percent groups share. Text that cannot be read gives none in the parsers that return an
 * optional; the list parsers and percentDecode() keep what they can instead.
 */
#include "sharing/formats.h"

#include <QDateTime>
#include <QRegularExpression>

#include <charconv>
#include <ctime>

namespace presetgarden {

namespace {

// A comma that is already percent-encoded, since formatIdList() does not go through
// percentEncode(): the ids 1 and 2 become "1%2c2".
constexpr char listSeparator[] = "%2c";

// The row is the value.
constexpr const char *orderNames[] = {"asc", "desc"};
// Reading and writing both go by position, so a new name needs its enumerator at the same place in
// SortKey: "date" is row 1, as is SortKey::Date.
constexpr const char *sortKeyNames[] = {
    "author", "date",  "id",         "modified",       "relevance",
    "slug",   "title", "view_count", "download_count", "like_count",
};

template <typename Enum, std::size_t count>
std::optional<Enum> valueNamed(const char *const (&names)[count], const QByteArray &name)
{
    const auto found = std::find(names, names + count, name);
    return found == names + count ? std::nullopt : std::optional(Enum(found - names));
}

template <typename Number> std::optional<Number> wholeNumber(const QByteArray &text, int base = 10)
{
    // from_chars skips no blanks and takes no plus sign. Empty text, "12a" and a number out of the
    // type's range, such as 70000 for a quint16, all give none.
    Number number;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number, base);
    return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

// The seconds in an offset such as "+02:00"; 0 for any other text.
int offsetFromUtc(const QByteArray &text)
{
    // "-05:30" gives -(5 * 3600 + 30 * 60) = -19800.
    const int sign = text.startsWith('+') ? 1 : text.startsWith('-') ? -1 : 0;
    std::tm offset{};
    if (sign == 0 || !strptime(text.constData() + 1, "%H:%M", &offset))
        return 0;
    return sign * (offset.tm_hour * 3600 + offset.tm_min * 60);
}

bool needsEncoding(uchar byte)
{
    // Besides letters and digits, this leaves ! ( ) * - . and _ as they are. Bytes from 0x7f up
    // are encoded one by one, so a UTF-8 letter becomes several groups.
    constexpr std::string_view reserved = R"("#$%&'+,/:;<=>?@[\]^`{|}~)";
    return byte <= ' ' || byte >= 0x7f || reserved.find(char(byte)) != reserved.npos;
}

} // namespace

QByteArray formatTimestamp(Timestamp time)
{
    constexpr Timestamp year1000 = -30610224000, endOf9999 = 253402300799;
    if (time < year1000 || time > endOf9999)
        return {};
    // 0 is written as "9999-12-31T23:59:59Z".
    const QDateTime moment = QDateTime::fromSecsSinceEpoch(time == 0 ? endOf9999 : time, Qt::UTC);
    return moment.toString(Qt::ISODate).toLatin1();
}

std::optional<Timestamp> parseTimestamp(const QByteArray &text)
{
    constexpr int shortest = 22, leapSecond = 60;
    std::tm fields{};
    const char *const rest = strptime(text.constData(), "%Y-%m-%dT%H:%M:%S", &fields);
    if (text.size() < shortest || !rest || fields.tm_sec > leapSecond)
        return {};
    // A leap second, 60, rolls over into the next minute here.
    const Timestamp time = timegm(&fields);
    // timegm() reports failure as -1, so the last second of 1969 is refused along with it.
    if (time == -1)
        return {};
    // Local time is ahead of UTC by the offset, which is therefore subtracted: 12:00:00+02:00 is
    // 10:00:00 UTC.
    return time - offsetFromUtc(QByteArray(rest).trimmed());
}

QByteArray formatVersion(const Version &version)
{
    const QByteArray numbers =
        QString("%1.%2.%3").arg(version.major).arg(version.minor).arg(version.patch).toLatin1();
    return version.suffix.isEmpty() ? numbers : numbers + '-' + version.suffix;
}

std::optional<Version> parseVersion(const QByteArray &text)
{
    const QRegularExpressionMatch parts =
        QRegularExpression(R"(^(\d+)\.(\d+)\.(\d+)(?:-(.*))?)").match(QString::fromUtf8(text));
    const auto number = [&parts](int n) {
        return wholeNumber<quint16>(parts.captured(n).toUtf8());
    };
    if (!number(1) || !number(2) || !number(3))
        return {};
    return Version{*number(1), *number(2), *number(3), parts.captured(4).toUtf8()};
}

QByteArray percentEncode(const QByteArray &text)
{
    QByteArray encoded;
    for (const char byte : text) {
        const QByteArray plain(1, byte);
        encoded += needsEncoding(byte) ? '%' + plain.toHex() : plain;
    }
    return encoded;
}

QByteArray percentDecode(const QByteArray &text)
{
    QByteArray decoded;
    for (int i = 0; i < text.size(); ++i) {
        // A "%" without two hexadecimal digits after it stands for itself, so "100%" stays as it
        // is.
        const bool beginsGroup = text[i] == '%' && i + 2 < text.size();
        const auto byte = beginsGroup ? wholeNumber<uchar>(text.mid(i + 1, 2), 16) : std::nullopt;
        decoded += byte ? char(*byte) : text[i];
        if (byte)
            i += 2;
    }
    return decoded;
}

QByteArray orderName(Order order) { return orderNames[static_cast<int>(order)]; }

std::optional<Order> parseOrder(const QByteArray &text)
{
    return valueNamed<Order>(orderNames, text);
}

QByteArray orderByName(SortKey key) { return sortKeyNames[static_cast<int>(key)]; }

std::optional<SortKey> parseOrderBy(const QByteArray &text)
{
    return valueNamed<SortKey>(sortKeyNames, text);
}

QByteArray formatIdList(const IdList &ids)
{
    QByteArrayList pieces;
    for (const qint32 id : ids)
        pieces += QByteArray::number(id);
    return pieces.join(listSeparator);
}

IdList parseIdList(const QByteArray &text)
{
    IdList ids;
    const QByteArrayList pieces = percentDecode(text).split(',');
    for (const QByteArray &piece : pieces) {
        // wholeNumber() would refuse a plus sign, so it is taken off first.
        if (const auto id = wholeNumber<qint32>(piece.startsWith('+') ? piece.mid(1) : piece))
            ids += *id;
    }
    return ids;
}

QByteArray formatSlugList(const QStringList &slugs)
{
    return percentEncode(slugs.join(',').toUtf8());
}

QStringList parseSlugList(const QByteArray &text)
{
    // Empty text gives a list with one empty slug, not an empty list.
    return QString::fromUtf8(percentDecode(text)).split(',');
}

std::optional<quint64> parseUnsigned(const QByteArray &text) { return wholeNumber<quint64>(text); }

quint64 parseUnsignedPrefix(const QByteArray &text)
{
    // from_chars leaves this 0 alone when it fails, also for a number too large for 64 bits.
    // "12abc" gives 12.
    quint64 number = 0;
    std::from_chars(text.begin(), text.end(), number);
    return number;
}

} // namespace presetgarden
