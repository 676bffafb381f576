#pragma once

#include <QDateTime>

// How long ago a Unix time was: "3 days ago". The application's property "editorUiFixtureNow" takes
// the place of the clock, so that scripted scenes always show the same.
QString relativeTimeText(std::uint32_t seconds);

QString isoTimestamp(const QDateTime &time);        // must be in UTC
QDateTime parseIsoDateTime(const QByteArray &text); // invalid when it is none
