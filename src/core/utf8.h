#pragma once

#include <QString>

// At most `maxBytes` of UTF-8: a character that does not fit is dropped whole. A text that fits
// stays as it is.
QString truncateUtf8(const QString &text, int maxBytes);
