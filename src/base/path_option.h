#pragma once

#include <QStringList>

// An argument of the program that names a file, as "--option PATH" or "--option=PATH".
struct PathOption {
    const char *name; // with its dashes
    const char *path; // what messages call the path: "database path"
};

// The first argument is the program. `path` stays empty without the option. False, with an error,
// when the option lacks its path or is given twice.
bool parsePathOption(const QStringList &arguments, const PathOption &option, QString &path,
                     QString &error);
