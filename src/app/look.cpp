#include "app/look.h"

#include "app/svg_icon.h"
#include "base/document_font.h"
#include "base/highlight_colors.h"
#include "base/lazy_icon.h"

#include <QApplication>
#include <QFontDatabase>
#include <QPointer>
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
        // Without an icon theme, Qt would put dated icons of its own on the buttons.
        if (hint == SH_DialogButtonBox_ButtonsHaveIcons && !QIcon::hasThemeIcon("dialog-ok"))
            return false;
        return QProxyStyle::styleHint(hint, option, widget, returned);
    }

    QIcon standardIcon(StandardPixmap icon, const QStyleOption *option,
                       const QWidget *widget) const override
    {
        switch (icon) {
        case SP_ToolBarHorizontalExtensionButton:
            // Every tool bar asks for it, few show it, and it makes Qt load all image plug-ins.
            return lazyIcon([icon, style = QPointer(baseStyle())] {
                return style ? style->standardIcon(icon) : QIcon();
            });
        case SP_TitleBarCloseButton:
        case SP_TitleBarNormalButton:
            return titleBarIcon(icon, option, widget);
        default:
            return QProxyStyle::standardIcon(icon, option, widget);
        }
    }

private:
    // A pane asks for its icons whenever it is laid out or painted; Qt would decode them each time.
    QIcon titleBarIcon(StandardPixmap icon, const QStyleOption *option, const QWidget *widget) const
    {
        QIcon &kept = m_titleBarIcons[{icon, QApplication::palette().cacheKey()}];
        if (kept.isNull())
            kept = QProxyStyle::standardIcon(icon, option, widget);
        return kept;
    }

    mutable QMap<std::pair<StandardPixmap, qint64>, QIcon> m_titleBarIcons; // for each palette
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
