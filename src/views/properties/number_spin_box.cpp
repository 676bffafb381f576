#include "views/properties/number_spin_box.h"

#include <QRegularExpression>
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

QString boundsHint(const QString &lowest, const QString &highest)
{
    return QAbstractSpinBox::tr("Must be between %1 and %2.").arg(lowest, highest);
}
