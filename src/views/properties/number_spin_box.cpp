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
        if (text.startsWith('0')) // "0,500" has no thousands
            writing.setNumberOptions(QLocale::RejectGroupSeparator);
        bool isNumber = false;
        double number = writing.toDouble(text, &isNumber);
        if (isWhole)
            number = std::trunc(number);
        if (isNumber && number >= minimum && number <= maximum)
            return number;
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
