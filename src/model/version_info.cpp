/*
 * Turns the numbers of a version into text, in decimal or with a two-digit hexadecimal minor part.
 */
#include "model/version_info.h"

QString formatVersionTriple(const version_info_t &version)
{
    return QStringLiteral("%1.%2.%3").arg(version.major).arg(version.minor).arg(version.patch);
}

QString formatVersionHexMinor(const version_info_t &version)
{
    return QStringLiteral("%1.%2").arg(version.major).arg(version.minor, 2, 16, QLatin1Char('0'));
}
