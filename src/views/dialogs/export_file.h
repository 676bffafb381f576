#pragma once

#include <functional>

class QString;
class QTextStream;
class QWidget;

// Asks for a file and has its text written. A name typed without an ending gets `ending` ("csv").
// Tells the user when writing fails; an old file then stands as it was.
void exportFile(QWidget *parent, const QString &title, const QString &filter, const QString &ending,
                const std::function<void(QTextStream &)> &write);
