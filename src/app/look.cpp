#include "app/look.h"

#include "app/svg_icon.h"
#include "base/document_font.h"
#include "base/highlight_colors.h"

#include <QApplication>
#include <QFontDatabase>
#include <QProxyStyle>

namespace {

class EditorProxyStyle final : public QProxyStyle
{
public:
    int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
                  QStyleHintReturn *returned) const override
    {
        constexpr int toolTipDelay = 400; // ms
        if (hint == SH_ToolTip_WakeUpDelay)
            return toolTipDelay;
        // Without an icon theme, Qt has old ones of its own.
        if (hint == SH_DialogButtonBox_ButtonsHaveIcons && !QIcon::hasThemeIcon("dialog-ok"))
            return false;
        return QProxyStyle::styleHint(hint, option, widget, returned);
    }
};

// The other colours go on following the desktop.
void installAccent()
{
    QPalette colors;
    for (const QPalette::ColorGroup group : {QPalette::Active, QPalette::Inactive}) {
        colors.setColor(group, QPalette::Highlight, accentColor);
        colors.setColor(group, QPalette::HighlightedText, textOnAccent);
    }
    QApplication::setPalette(colors);
}

} // namespace

void installLook(QApplication &application)
{
    Q_INIT_RESOURCE(editor_font);
    const int id = QFontDatabase::addApplicationFont(":/fonts/editor");
    const QString family = QFontDatabase::applicationFontFamilies(id).value(0);
    QFont::insertSubstitution(documentFontFamily, family);
    QFont font = QApplication::font();
    font.setFamily(family);
    QApplication::setFont(font);
    application.setStyle(new EditorProxyStyle);
    installAccent();
    constexpr int windowIconSize = 64;
    QApplication::setWindowIcon(svgIcon("editor").pixmap(windowIconSize));
}
