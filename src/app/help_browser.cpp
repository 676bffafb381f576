/*
 * Draws the signs in help pages: "pipe:Transpose" gives the path "Transpose", which names the
 * kind; an unknown name yields an empty QVariant, and other schemes go to QTextBrowser.
 */
#include "app/help_browser.h"

#include "base/zoom.h"
#include "model/pipes/kind_table.h"
#include "views/grid/pipe_icon.h"

HelpBrowser::HelpBrowser(QWidget *parent) : QTextBrowser(parent)
{
    setObjectName("helpBrowser");
    setOpenExternalLinks(true);
}

QVariant HelpBrowser::loadResource(int type, const QUrl &name)
{
    if (name.scheme() != "pipe")
        return QTextBrowser::loadResource(type, name);
    const std::optional<pipe_t> pipe = pipeFromTypeName(name.path());
    return pipe ? pipeSign(*pipe, dialogScale(this), devicePixelRatioF()) : QVariant();
}
