#pragma once

#include "mcp-config/tool_base.h"

#include <memory>

// The AI clients that we know, in the order of the reports.
using Tools = std::vector<std::unique_ptr<ToolBase>>;
Tools makeTools(const LaunchSpecs &servers);
