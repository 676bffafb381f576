#include "base/highlight_colors.h"

#include <QStyleOptionViewItem>

#include <cmath>

namespace {

// An sRGB channel (0-255) as a share of full light.
double linear(int channel)
{
    const double c = channel / 255.0;
    return c <= 0.04045 ? c / 12.92 : std::pow((c + 0.055) / 1.055, 2.4);
}

// By relative luminance: above the threshold, black text has more contrast than white.
bool isLight(const QColor &color)
{
    constexpr double threshold = 0.179;
    return 0.2126 * linear(color.red()) + 0.7152 * linear(color.green()) +
               0.0722 * linear(color.blue()) >
           threshold;
}

QPalette::ColorGroup colorGroup(QStyle::State state)
{
    if (!(state & QStyle::State_Enabled))
        return QPalette::Disabled;
    return state & QStyle::State_Active ? QPalette::Active : QPalette::Inactive;
}

} // namespace

HighlightColors highlightColors(const QStyleOptionViewItem &option)
{
    const QPalette::ColorGroup group = colorGroup(option.state);
    HighlightColors colors{Qt::transparent, option.palette.color(group, QPalette::Text), {}};
    if (option.state & QStyle::State_Selected) {
        colors.background = accentColor;
        colors.text = textOnAccent;
    } else if (option.state & QStyle::State_MouseOver) {
        // Half of the accent colour would make a dark base a grey on which no text reads well.
        const bool isOnLight = isLight(option.palette.color(group, QPalette::Base));
        colors.background = accentColor;
        colors.background.setAlpha(isOnLight ? 128 : 64);
        colors.text = isOnLight ? Qt::black : Qt::white;
    }
    colors.secondaryText = colors.text;
    colors.secondaryText.setAlphaF(0.75);
    return colors;
}
