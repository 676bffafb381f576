#pragma once

#include <map>
#include <string>
#include <vector>

// What the configurator learns from its environment. A folder that cannot be named is an empty
// text, and so is every path below it.

std::string environmentValue(const std::string &name); // empty when unset
std::string joinPath(const std::string &base, const std::string &name);
std::string homeDir();
std::string envOrHomeSubdir(const std::string &variable, const std::string &subdirectory);
std::string configHomeDir();
std::string dataHomeDir();
bool isOnSearchPath(const std::string &program);

// How an AI client starts a server.
struct LaunchSpec {
    std::string command;
    std::vector<std::string> args;
    bool operator==(const LaunchSpec &) const = default;
};
struct LaunchSpecs {
    LaunchSpec mcp, augury;
};
// The servers beside this program, or in the AppImage that it runs from.
LaunchSpecs makeLaunchSpecs();

// The variables by which zentrix-augury finds the keyring and the account. Clients start their
// servers with a reduced environment, and must be told to pass these on.
std::vector<std::string> passthroughEnvironment();

// How a client's file passes a variable on: by its value, as ${NAME} or as ${env:NAME}.
enum class EnvStyle { Literal, Braced, EnvPrefixed };
using EnvMap = std::map<std::string, std::string>;
// The passthrough variables that are set now.
EnvMap buildEnvMap(EnvStyle style);
