/*
 * Runs the proxy between standard input and standard output with the default configuration and
 * keyring.
 */
#include "augury-proxy/program.h"
#include "core/user_folders.h"

#include <QCoreApplication>

#include <iostream>

int main(int argc, char *argv[])
{
    ignoreRelativeUserFolders();
    const QCoreApplication application(argc, argv);
    return zxaugury::runAugury(zxaccount::defaultConfig(), {}, std::cin, std::cout);
}
