#pragma once

#include "model/pipes/edit_values.h"

#include <QValidator>

#include <optional>

// Reads lists of ranges: "1-3, 5", or "C2-D#3" for notes. Bounds and capacity are those of the
// value it is made with.
class RangeValueValidator : public QValidator
{
public:
    explicit RangeValueValidator(const RangeValue &limits);

    // Sorted and merged, without what lies outside the bounds; empty when the list is too long.
    // `isAllRead` becomes false when a part of the text was passed over, unless it is the beginning
    // of another value.
    std::optional<RangeValue> parse(const QString &text, bool *isAllRead = nullptr) const;
    State validate(QString &text, int &position) const override;

private:
    std::optional<std::uint8_t> parseEnd(const QString &text) const;

    const RangeValue m_limits;
};
