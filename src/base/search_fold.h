#pragma once

#include <QString>

#include <algorithm>

// Equal for texts that differ only in case, or in the way their letters are encoded.
inline QString searchFold(const QString &text)
{
    // Qt needs quadratic time to take a long text apart, and to sort the marks on a letter. No name
    // is longer than this, and no letter has so many marks. Some marks are pairs of surrogates.
    constexpr int longest = 500, tooManyMarks = 10;
    const auto isMark = [](QChar c, bool) { return c.isMark() || c.isSurrogate(); };
    const bool isName =
        text.size() <= longest &&
        std::search_n(text.begin(), text.end(), tooManyMarks, true, isMark) == text.end();
    return (isName ? text.normalized(QString::NormalizationForm_C) : text).toCaseFolded();
}
