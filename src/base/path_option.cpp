/*
 * Searches the arguments for one option in either spelling and returns its path or a message that
 * starts with its name.
 */
#include "base/path_option.h"

Result<QString> parsePathOption(const QStringList &arguments, const PathOption &option)
{
    const QString name = option.name, withValue = name + '=';
    const auto refuse = [&name](const QString &reason) { return failed(name + ' ' + reason); };
    QString path;
    for (int i = 1; i < arguments.size() && arguments[i] != "--"; ++i) {
        const QString &argument = arguments[i];
        if (argument != name && !argument.startsWith(withValue))
            continue;
        // An empty path is refused below, so a filled one means that the option came before.
        if (!path.isEmpty())
            return refuse("may only be specified once.");
        // Stepping on to the path also keeps the loop from reading it as an option.
        if (argument == name && (++i == arguments.size() || arguments[i].startsWith("--")))
            return refuse(QString("requires a %1.").arg(option.path));
        path = argument == name ? arguments[i] : argument.mid(withValue.size());
        if (path.isEmpty())
            return refuse(QString("requires a non-empty %1.").arg(option.path));
    }
    return path;
}
