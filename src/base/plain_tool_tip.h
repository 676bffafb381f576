#pragma once

#include <QTextDocument>

// A tool tip that shows the text as it is. Qt takes a tip for HTML when it looks like that, as a
// name from a file, the device or the network may.
inline QString plainToolTip(const QString &text)
{
    return Qt::mightBeRichText(text) ? Qt::convertFromPlainText(text) : text;
}
