#pragma once

#include <QByteArray>

// What becomes of HTML tags and images in a Markdown text: they work, or are shown like any other
// letters. A stranger's must not work: Qt would load files for them, and can take minutes to lay
// them out. Markdown gives an image any height, which can keep Qt busy for ever.
enum class TypedTags { Work, Shown };

// HTML of a Markdown text, both UTF-8. Empty when the conversion fails.
QByteArray markdownToHtml(const QByteArray &markdown, TypedTags typedTags);
