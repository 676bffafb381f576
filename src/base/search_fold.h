#pragma once

#include <QString>

#include <algorithm>

// Equal for texts that differ only in case, or in the way their letters are encoded.
inline QString searchFold(const QString &text)
{
    // Qt needs quadratic time to take a long text apart, and to sort the marks on a letter. No name
    // is longer than this, and no letter of any script has so many marks.
    constexpr int longest = 500, tooManyMarks = 30;
    const QVector<uint> letters = text.left(longest).toUcs4();
    const auto isMark = [](uint letter, bool) { return QChar::isMark(letter); };
    const bool isName =
        text.size() <= longest &&
        std::search_n(letters.begin(), letters.end(), tooManyMarks, true, isMark) == letters.end();
    return (isName ? text.normalized(QString::NormalizationForm_C) : text).toCaseFolded();
}
