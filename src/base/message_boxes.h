#pragma once

#include <QMessageBox>

// Message boxes whose text is never taken for HTML. Qt's own functions guess, and names from a
// file, the device or the network could then bring pictures and links into a box. A text that is
// too long for the screen is cut.

void showError(QWidget *parent, const QString &text);
void showWarning(QWidget *parent, const QString &title, const QString &text);
bool askYesOrNo(QWidget *parent, const QString &title, const QString &text,
                QMessageBox::StandardButton preferred);
int runPlainBox(QMessageBox &box); // for one that needs more than these
