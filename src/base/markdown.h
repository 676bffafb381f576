#pragma once

#include <QByteArray>

// HTML of a Markdown text, both UTF-8. Empty when the conversion fails.
QByteArray markdownToHtml(const QByteArray &markdown);
