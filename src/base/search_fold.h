#pragma once

#include <QString>

// Equal for texts that differ only in case, or in the way their letters are encoded.
inline QString searchFold(const QString &text)
{
    // Qt needs quadratic time to sort the marks on a letter. No name is longer than this.
    constexpr int longest = 500;
    return (text.size() > longest ? text : text.normalized(QString::NormalizationForm_C))
        .toCaseFolded();
}
