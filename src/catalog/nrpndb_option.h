#pragma once

#include <QStringList>

// Finds "--nrpndb PATH" or "--nrpndb=PATH" among the arguments, the first of which is the program.
// The path stays empty without the option. False, with an error, when it is not used as it should.
bool parseNrpndbOption(const QStringList &arguments, QString &path, QString &error);
