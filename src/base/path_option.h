#pragma once

#include "core/result.h"

#include <QStringList>

// An argument of the program that names a file, as "--option PATH" or "--option=PATH".
struct PathOption {
    const char *name; // with its dashes
    const char *path; // what messages call the path: "database path"
};

// The first argument is the program. The path is empty without the option. It fails when the option
// lacks its path or is given twice.
Result<QString> parsePathOption(const QStringList &arguments, const PathOption &option);
