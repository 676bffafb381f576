#pragma once

#include "mcp-config/clients.h"

// The JSON documents that the configurator prints and the editor reads.

enum class Operation { Check, Install, Uninstall, Manual };
// As the command line and the report say them; the row is the Operation.
constexpr const char *operationWords[] = {"check", "install", "uninstall", "manual"};

// Checks, installs or uninstalls for the tool with the id `toolFilter`, or for all if that is
// empty, and returns the report. A tool that fails says so there and stops no other.
std::string runOperation(const Tools &tools, Operation operation, const std::string &toolFilter);

// What somebody needs who configures a client by hand.
std::string manualInstructions(const LaunchSpecs &servers);
