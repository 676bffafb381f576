#include "mcp-config/command_line.h"

#include <iostream>

int main(int argc, char **argv)
{
    return runConfigurator({argv, argv + argc}, std::cout, std::cerr);
}
