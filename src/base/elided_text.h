#pragma once

#include <QString>
#include <QTextOption>

class QFont;
class QFontMetrics;

// Breaks a text into lines that fit a box. Where the box is too low, the last line ends in "…".
QString elidedMultilineText(const QString &text, const QFont &font, const QTextOption &option,
                            const QFontMetrics &metrics, int width, int height);
