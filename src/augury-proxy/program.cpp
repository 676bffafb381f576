#include "augury-proxy/program.h"

#include "augury-proxy/client.h"
#include "augury-proxy/stdio_proxy.h"

#include <QCoreApplication>

#include <csignal>
#include <ostream>

namespace zxaugury {

int runAugury(const zxaccount::Config &config, const SecretStoreFactory &makeSecrets,
              std::istream &in, std::ostream &out)
{
    std::signal(SIGPIPE, SIG_IGN); // a closed output or connection is a failed write, not the end
    if (QCoreApplication::arguments().contains("--version")) {
        out << config.editorVersion.toStdString() << std::endl;
        return 0;
    }

    Client client(config, makeSecrets);
    mcp_stdio_http::ProxyOptions options;
    options.forward = std::bind_front(&Client::forward, &client);
    options.cancel = std::bind_front(&Client::cancel, &client);
    // The proxy fails only for a malformed upstream URL, and the options keep the default one.
    return *run_proxy(in, out, options);
}

} // namespace zxaugury
