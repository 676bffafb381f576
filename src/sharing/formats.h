#pragma once

#include <QStringList>
#include <QVector>

#include <optional>

// Values as the sharing service writes and reads them. Any thread may call these functions.
namespace presetgarden {

using Timestamp = qint64; // seconds since 1970, UTC
using IdList = QVector<qint32>;

enum class Order { Ascending, Descending };
enum class SortKey {
    Author,
    Date,
    Id,
    Modified,
    Relevance,
    Slug,
    Title,
    ViewCount,
    DownloadCount,
    LikeCount
};

struct Version {
    quint16 major, minor, patch;
    QByteArray suffix; // empty for a release
};

// 0 stands for the far future. Empty outside the years 1000 to 9999.
QByteArray formatTimestamp(Timestamp time);
// Such as "2021-06-01T12:00:00+02:00"; anything shorter than 22 characters is refused.
std::optional<Timestamp> parseTimestamp(const QByteArray &text);

QByteArray formatVersion(const Version &version);
std::optional<Version> parseVersion(const QByteArray &text);

QByteArray percentEncode(const QByteArray &text);
QByteArray percentDecode(const QByteArray &text);

QByteArray orderName(Order order);
std::optional<Order> parseOrder(const QByteArray &text);
QByteArray orderByName(SortKey key);
std::optional<SortKey> parseOrderBy(const QByteArray &text);

QByteArray formatIdList(const IdList &ids);
IdList parseIdList(const QByteArray &text); // drops what is no number
QByteArray formatSlugList(const QStringList &slugs);
QStringList parseSlugList(const QByteArray &text);

std::optional<quint64> parseUnsigned(const QByteArray &text);
quint64 parseUnsignedPrefix(const QByteArray &text); // 0 where no digit begins the text

} // namespace presetgarden
