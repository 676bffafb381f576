#include "augury-proxy/program.h"
#include "augury-proxy/tests/folder_secrets.h"

#include <QCoreApplication>

#include <iostream>

// zentrix-augury for a test's own service: URL STATE-FOLDER [KEY-FOLDER]. Without a folder of keys
// it uses the desktop's keyring.
int main(int argc, char *argv[])
{
    const QCoreApplication application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments();
    zxaccount::Config config = zxaccount::defaultConfig();
    config.auguryMcpUrl = arguments.value(1);
    config.stateDir = arguments.value(2);
    zxaugury::SecretStoreFactory makeSecrets;
    if (arguments.size() > 3)
        makeSecrets = FolderSecrets::factory(arguments[3]);
    return zxaugury::runAugury(config, makeSecrets, std::cin, std::cout);
}
