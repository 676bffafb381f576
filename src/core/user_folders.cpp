/*
 * Unsets each of four XDG variables unless its value begins with a slash.
 */
#include "core/user_folders.h"

#include <QByteArray>

void ignoreRelativeUserFolders()
{
    for (const char *const variable :
         {"XDG_CACHE_HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_RUNTIME_DIR"}) {
        if (!qgetenv(variable).startsWith('/'))
            qunsetenv(variable);
    }
}
