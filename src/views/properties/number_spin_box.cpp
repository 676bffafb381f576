#include "views/properties/number_spin_box.h"

#include <QRegularExpression>

QString typedNumber(QString text, const QLocale &language, double maximum, bool isWhole)
{
    constexpr auto anyDigits = QRegularExpression::UseUnicodePropertiesOption;
    static const QRegularExpression thousandsSign("(?<!\\b0)[.,](?=\\d{3}\\b)", anyDigits),
        decimals("[.,٫]\\d*$", anyDigits);
    text.remove(' ');
    if (isWhole)
        return text.remove(thousandsSign).remove(decimals);

    bool isNumber = false;
    const double number = language.toDouble(text, &isNumber);
    if (isNumber && number <= maximum && !text.startsWith('0')) // "0,500" has no thousands
        return text;
    const QChar decimalSign = language.decimalPoint();
    return text.replace('.', decimalSign).replace(',', decimalSign);
}
