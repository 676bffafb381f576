/*
 * Builds URLs of help and web pages, and paths of installed files relative to the program's own
 * folder.
 */
#include "base/pages.h"

#include "product.h"

#include <QCoreApplication>
#include <QDir>

namespace {

// In the order of HelpTopic.
constexpr const char *helpPages[] = {
    "index", "port-naming", "mapping", "midi-monitor", "shared-presets", "ai-tools", "account",
};
// A topic without a page stops the build, as long as Account stays last: 7 pages, 6 + 1.
static_assert(std::size(helpPages) == static_cast<int>(HelpTopic::Account) + 1);

} // namespace

QUrl helpTopicUrl(HelpTopic topic)
{
    const QString page = helpPages[static_cast<int>(topic)];
    return QUrl::fromLocalFile(shippedFile("help/" + page + ".html"));
}

QUrl makerPageUrl(const QString &path) { return QUrl(product::makerSite + path); }

QString shippedFile(const QString &path)
{
    // cleanPath() resolves the "..": a program in /usr/bin gets a path in /usr/share.
    return QDir::cleanPath(QCoreApplication::applicationDirPath() + "/../share/zentrix-editor/" +
                           path);
}
