/*
 * Turns times into texts, as an age in words or an ISO stamp, and reads ISO texts back.
 */
#include "model/time_texts.h"

#include <QCoreApplication>
#include <QLocale>
#include <QVariant>

namespace {

struct Unit {
    qint64 seconds;
    const char *text;
};

constexpr qint64 minute = 60, hour = 60 * minute, day = 24 * hour;
// Must run from long to short, as the first unit that fits at least once wins: 45 days give 1
// month.
constexpr Unit units[] = {
    {365 * day, "%1 year%2 ago" },
    {30 * day,  "%1 month%2 ago"},
    {7 * day,   "%1 week%2 ago" },
    {day,       "%1 day%2 ago"  },
    {hour,      "%1 hour%2 ago" },
};

qint64 now()
{
    // Needs an application object; its property, if set, replaces the clock.
    const QVariant fixed = QCoreApplication::instance()->property("editorUiFixtureNow");
    return (fixed.isValid() ? fixed.toDateTime() : QDateTime::currentDateTime()).toSecsSinceEpoch();
}

} // namespace

QString relativeTimeText(std::uint32_t seconds)
{
    // Signed, so a time in the future gives a negative age and reads as Moments ago.
    const qint64 age = now() - seconds;
    for (const Unit &unit : units) {
        const qint64 count = age / unit.seconds;
        if (count > 0)
            return QString(unit.text).arg(count).arg(count == 1 ? "" : "s");
    }
    return age < minute ? QStringLiteral("Moments ago") : QStringLiteral("A few minutes ago");
}

QString isoTimestamp(const QDateTime &time)
{
    // The Z is plain text and nothing is converted, so the time has to be in UTC already.
    return QLocale::c().toString(time, "yyyy-MM-dd'T'HH:mm:ss.zzz'Z'");
}

QDateTime parseIsoDateTime(const QByteArray &text)
{
    return QDateTime::fromString(QString::fromLatin1(text), Qt::ISODate);
}
