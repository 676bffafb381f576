#include "views/properties/number_spin_box.h"

#include <QApplication>
#include <QRegularExpression>
#include <QTimer>
#include <QToolTip>

#include <cmath>

std::optional<double> typedNumber(QString text, const QLocale &language, double minimum,
                                  double maximum, bool isWhole)
{
    static const QRegularExpression unit(" ?(ms?|Hz?|%|°)$"); // as the cells show them
    text = text.simplified().remove(unit).remove(' ');
    for (QLocale writing : {language, QLocale(QLocale::English), QLocale(QLocale::German)}) {
        // Neither "0,500" has thousands, nor a number of hertz up to 30.
        if (text.startsWith('0') || (!isWhole && maximum < 1000))
            writing.setNumberOptions(QLocale::RejectGroupSeparator);
        bool isNumber = false;
        const double typed = writing.toDouble(text, &isNumber);
        if (!isNumber)
            continue;
        const double number = isWhole ? std::trunc(typed) : typed;
        return number >= minimum && number <= maximum ? std::optional(number) : std::nullopt;
    }
    return {};
}

void showInputHint(QWidget &editor, const QString &hint)
{
    // Without a rectangle, a hint that is about to go would not stay for the same fault.
    QToolTip::showText(editor.mapToGlobal({0, editor.height()}), hint, &editor, editor.rect());
}

void showHintAtEnd(const QWidget &editor, const QString &hint)
{
    const QWidget *const focus = QApplication::focusWidget();
    const bool isInTable = focus && focus->isAncestorOf(editor.parentWidget()); // after Escape
    if (!focus || isInTable)
        return;
    // A change of the focus hides the hint, and the editor may go now. Below stands the next one.
    const QPoint place = editor.mapToGlobal({0, -2 * editor.height()});
    QWidget *const window = editor.window();
    QTimer::singleShot(0, window, [=] { QToolTip::showText(place, hint, window); });
}

QString boundsHint(const QString &lowest, const QString &highest)
{
    return QAbstractSpinBox::tr("Must be between %1 and %2.").arg(lowest, highest);
}
