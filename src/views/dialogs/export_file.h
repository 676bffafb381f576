#pragma once

#include <functional>

class QString;
class QTextStream;
class QWidget;

// Asks for a file and has its text written. Tells the user when that fails.
void exportFile(QWidget *parent, const QString &title, const QString &filter,
                const std::function<void(QTextStream &)> &write);
