#include "core/user_folders.h"
#include "mcp-server/dispatcher.h"
#include "product.h"

#include <QCoreApplication>

#include <csignal>

int main(int argc, char *argv[])
{
    ignoreRelativeUserFolders();
    const QCoreApplication application(argc, argv);
    QCoreApplication::setOrganizationName(product::maker);
    QCoreApplication::setApplicationName("Zentrix MCP Proxy");
    std::signal(SIGPIPE, SIG_IGN); // the client or the editor may go while it is written to
    serveClient();
    return 0;
}
