#include "views/description/pg_description_browser.h"

#include <QDesktopServices>
#include <QEvent>
#include <QScrollBar>

namespace {

constexpr char baseStyleSheet[] = "\n"
                                  "body {font-family: Arial, Helvetica, sans-serif;"
                                  "font-size: large;}\n"
                                  "p {font-size: large;} \n"
                                  "h1, h2 {\n"
                                  "\tfont-size: x-large;\n"
                                  "\ttext-align:left;\n"
                                  "\tfont-weight: normal;\n"
                                  "} \n"
                                  "a {text-decoration: underline;}\n"
                                  ".patch-image {\n"
                                  "\tfloat: left;\n"
                                  "\tmargin: 5px 5px 5px 5px;\n"
                                  "}\n"
                                  ".patch-url {\n"
                                  "\tfont-size: large;\n"
                                  "}\n";

constexpr char listsWithoutBullets[] = "ul { list-style-type: none; }";

// Three parts text, one part base.
QColor softened(const QColor &text, const QColor &base)
{
    const auto mix = [](int text, int base) { return (3 * text + base) / 4; };
    return QColor(mix(text.red(), base.red()), mix(text.green(), base.green()),
                  mix(text.blue(), base.blue()));
}

QString paletteStyleSheet(const QPalette &palette)
{
    const QColor base = palette.color(QPalette::Base), text = palette.color(QPalette::Text);
    return QString("\nbody { background-color: %1; color: %2; }\n"
                   "h1, h2, h3, h4, h5, h6 { color: %2; }\n"
                   "a { color: %2; text-decoration: underline; }\n"
                   ".patch-meta span { color: %3; }\n")
        .arg(base.name(), text.name(), softened(text, base).name());
}

// A link to a file, or one that starts another program, is not followed.
void openLink(const QUrl &url)
{
    if (QStringList{"http", "https", "mailto"}.contains(url.scheme()))
        QDesktopServices::openUrl(url);
}

// Stands in for a resource of any type that is not served. Given nothing, Qt would open the file by
// itself. It keeps resources by their URL alone, so a text given for a style sheet would be all
// that an image finds there, and Qt would open the file again.
QVariant blankResource()
{
    QImage dot(1, 1, QImage::Format_ARGB32);
    dot.fill(Qt::transparent);
    return dot;
}

} // namespace

PGDescriptionBrowser::PGDescriptionBrowser(QWidget *parent) : QTextBrowser(parent)
{
    document()->setDefaultStyleSheet(paletteStyleSheet(palette()));
    setOpenLinks(false);
    connect(this, &QTextBrowser::anchorClicked, this, openLink);
}

void PGDescriptionBrowser::setHtml(const QString &html)
{
    m_html = html;
    QTextBrowser::setHtml(html);
}

QVariant PGDescriptionBrowser::loadResource(int, const QUrl &url)
{
    const QString name = url.toString();
    if (name == "zxi:///style")
        return baseStyleSheet + (listsWithoutBullets + paletteStyleSheet(palette()));
    if (name == "zxi:///style_with_lists")
        return baseStyleSheet + paletteStyleSheet(palette());
    if (name == "zxi:///image")
        return m_image;
    return blankResource();
}

void PGDescriptionBrowser::changeEvent(QEvent *event)
{
    QTextBrowser::changeEvent(event);
    if (event->type() != QEvent::PaletteChange)
        return;
    document()->setDefaultStyleSheet(paletteStyleSheet(palette()));
    const int position = verticalScrollBar()->value();
    QTextBrowser::setHtml(m_html); // loads its style sheet again
    verticalScrollBar()->setValue(position);
}
