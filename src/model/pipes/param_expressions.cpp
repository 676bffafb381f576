/*
 * Puts together conditions and arithmetic as JSON trees of operators and parameter keys; no
 * parameter value is read here. The small builders in the anonymous namespace yield single
 * conditions and sub-expressions, and the exported functions combine them. The value bounds and
 * the highest degree are built on first use and then kept, since they depend on no particular
 * pipe.
 */
#include "model/pipes/param_expressions.h"

#include "engine/kinds/scales.h"
#include "model/pipes/expression.h"
#include "model/pipes/note_names.h"

namespace {

QJsonObject whenEqual(const QString &param, const QJsonValue &value)
{
    return {
        {"eq", QJsonObject{{"param", param}, {"value", value}}}
    };
}

// The degree count is one of `first` to `last`.
QJsonObject whenDegreeCount(int first, int last)
{
    QJsonArray counts;
    for (int count = first; count <= last; ++count)
        counts << count;
    return {
        {"in", QJsonObject{{"param", "degreeCount"}, {"values", counts}}}
    };
}

// An end of the range that "min" and "max" span in either order, as a 14-bit value.
QJsonObject rangeEnd(const QString &minOrMax)
{
    const QJsonObject end = makeOpExpr(minOrMax, {makeParamExpr("min"), makeParamExpr("max")});
    // With 7BitMSB an end of 5 becomes 640, so that the upper-bits and 14-bit parts can work on
    // one scale.
    const QJsonObject unit = makeChooseExpr(whenEqual("resolution", "7BitMSB"), 128, 1);
    return makeOpExpr("multiply", {end, unit});
}

QJsonObject upperBits(const QJsonObject &end) { return makeOpExpr("floorDivide", {end, 128}); }

// Beyond the lowest 128 values of a 14-bit range the lower bits take every value, up to `widest`.
QJsonObject lowerBits(const QJsonObject &end, int widest)
{
    const QJsonObject isLow{
        {"expr", makeOpExpr("lessOrEqual", {end, 127})}
    };
    // In 14Bit an end of 100 stays 100, while 300 gives `widest`: 0 for the low end, 127 for the
    // high one.
    return makeChooseExpr(whenEqual("resolution", "14Bit"), makeChooseExpr(isLow, end, widest),
                          end);
}

QJsonObject bounds(const QJsonObject &minimum, const QJsonObject &maximum)
{
    return {
        {"minimum", makeExprRef(minimum)},
        {"maximum", makeExprRef(maximum)}
    };
}

} // namespace

QJsonObject ccnrpnValueExpressions(int part)
{
    static const auto parts = [] {
        const QJsonObject low = rangeEnd("min"), high = rangeEnd("max");
        return std::array{bounds(upperBits(low), upperBits(high)),
                          bounds(lowerBits(low, 0), lowerBits(high, 127)), bounds(low, high)};
    }();
    // `at` throws for a part outside 0 to 2.
    return parts.at(part);
}

QJsonObject degreeMaximumExpression()
{
    // Degrees count from 0, so a degree count of 7 gives 6.
    static const QJsonObject maximum = makeOpExpr("subtract", {makeParamExpr("degreeCount"), 1});
    return maximum;
}

QJsonObject noteDegreeParamConditions()
{
    constexpr int mostDegrees = romanNumerals.size();
    // Dereferenced at once, so the scale table must keep an entry named "Minor".
    const scale_t &minor = *scale_find_by_name("Minor");

    QJsonArray conditions{whenEqual("type", "Degree to Note"),
                          whenDegreeCount(minor.degreeCount, mostDegrees)};
    for (int entry = 0; entry < mostDegrees; ++entry) {
        // Each entry takes 4 bits, the first in the lowest; entry 2 is shifted down by 8.
        const int note = minor.tables[note_table::degreeToNote] >> 4 * entry & 0x0F;
        const QJsonObject isMinor = whenEqual(romanNumerals[entry], note);
        if (entry < minor.degreeCount) {
            conditions << isMinor;
            continue;
        }
        // An entry behind the last degree may hold anything.
        const QJsonObject isUnused = whenDegreeCount(minor.degreeCount, entry);
        // If the scale has 7 degrees, entry 8 is unused for degree counts 7 and 8 and must match
        // for greater ones.
        conditions << QJsonObject{
            {"anyOf", QJsonArray{isUnused, isMinor}}
        };
    }
    return {
        {"allOf", conditions}
    };
}
