/*
 * Scans the arguments once for a single option in its two spellings, and stops at a bare "--".
 */
#include "catalog/nrpndb_option.h"

bool parseNrpndbOption(const QStringList &arguments, QString &path, QString &error)
{
    const QString option = "--nrpndb", withValue = option + '=';
    const auto refuse = [&error](const char *reason) {
        error = reason;
        return false;
    };
    path.clear();
    error.clear();
    for (int i = 1; i < arguments.size() && arguments[i] != "--"; ++i) {
        const QString &argument = arguments[i];
        if (argument != option && !argument.startsWith(withValue))
            continue;
        // An empty path is refused below, so a path that is set proves an earlier use.
        if (!path.isEmpty())
            return refuse("--nrpndb may only be specified once.");
        // Steps on to the value, which the loop then skips. "--nrpndb --x" is refused here, while
        // "--nrpndb=--x" is taken as a path.
        if (argument == option && (++i == arguments.size() || arguments[i].startsWith("--")))
            return refuse("--nrpndb requires a database path.");
        path = argument == option ? arguments[i] : argument.mid(withValue.size());
        if (path.isEmpty())
            return refuse("--nrpndb requires a non-empty database path.");
    }
    return true;
}
