#include "augury-proxy/program.h"

#include <QCoreApplication>

#include <iostream>

int main(int argc, char *argv[])
{
    const QCoreApplication application(argc, argv);
    return zxaugury::runAugury(zxaccount::defaultConfig(), {}, std::cin, std::cout);
}
