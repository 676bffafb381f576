#pragma once

#include <iosfwd>
#include <string>
#include <vector>

// One run of zentrix-mcp-config; `arguments` begins with the program's path. Prints one JSON
// document to `out` and returns 0, or refuses the command line on `errors` and returns 1.
int runConfigurator(const std::vector<std::string> &arguments, std::ostream &out,
                    std::ostream &errors);
