#include "base/message_boxes.h"

#include "base/elided_text.h"

#include <QScreen>

namespace {

// The text, or what fits half the height of the screen. The other half is for taller letters, the
// buttons and the desktop's panels.
QString fitted(const QString &text, const QMessageBox &box)
{
    constexpr int longest = 2000;
    constexpr int width = 400; // pixels; with its icon, a wider line would be broken again
    const QChar ellipsis(0x2026);
    const QString start = text.size() > longest ? text.left(longest - 1) + ellipsis : text;
    QTextOption anywhere;
    anywhere.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    const QString lines = elidedMultilineText(start, box.font(), anywhere, box.fontMetrics(), width,
                                              box.screen()->availableSize().height() / 2);
    return lines.endsWith(ellipsis) ? lines : start;
}

int run(QMessageBox &&box, QMessageBox::StandardButton preferred = QMessageBox::Ok)
{
    box.setDefaultButton(preferred);
    return runPlainBox(box);
}

} // namespace

int runPlainBox(QMessageBox &box)
{
    box.setTextFormat(Qt::PlainText);
    box.setText(fitted(box.text(), box));
    return box.exec();
}

void showError(QWidget *parent, const QString &text)
{
    run(QMessageBox(QMessageBox::Critical, QObject::tr("Error"), text, QMessageBox::Ok, parent));
}

void showWarning(QWidget *parent, const QString &title, const QString &text)
{
    run(QMessageBox(QMessageBox::Warning, title, text, QMessageBox::Ok, parent));
}

bool askYesOrNo(QWidget *parent, const QString &title, const QString &text,
                QMessageBox::StandardButton preferred)
{
    return run(QMessageBox(QMessageBox::Question, title, text, QMessageBox::Yes | QMessageBox::No,
                           parent),
               preferred) == QMessageBox::Yes;
}
