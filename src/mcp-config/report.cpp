#include "mcp-config/report.h"

#include <jsoncons/json.hpp>

using jsoncons::json;

namespace {

// The row is the McpState.
constexpr const char *stateWords[] = {"not_detected", "unconfigured", "outdated", "configured"};

constexpr char help[] =
    "Select stdio (standard input/output) as the MCP transport/type for both servers. Configure "
    "one local Zentrix MCP command and one local Zentrix Augury MCP command in your tool of "
    "choice. You may have to restart the tool after configuration for changes to take effect. "
    "Check the tool's documentation for details.\n\n"
    "Linux: Zentrix Augury also requires passthrough environment variables: "
    "DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR and XDG_DATA_HOME. Configure your client's "
    "zentrix-augury MCP entry to forward these variables from its desktop session. If your client "
    "only accepts explicit environment values, use the corresponding current desktop-session "
    "values. Leave a variable unset if it is not defined in that session. Restart your AI client "
    "after configuration changes.";

tl::expected<McpState, std::string> perform(Operation operation, const ToolBase &tool)
{
    if (operation == Operation::Install)
        return tool.install().map([] { return McpState::Configured; });
    if (operation == Operation::Uninstall)
        return tool.uninstall().map([] { return McpState::Unconfigured; });
    return tool.check();
}

json runForTool(Operation operation, const ToolBase &tool)
{
    const char *stateKey = operation == Operation::Check ? "mcp_state" : "status";
    json entry;
    entry["id"] = tool.client().id;
    entry["name"] = tool.client().name;
    entry["website"] = tool.client().website;
    if (!tool.detected()) {
        entry[stateKey] = stateWords[int(McpState::NotDetected)];
        return entry;
    }
    if (operation != Operation::Check && tool.client().restartToApply)
        entry["restart_to_apply"] = true;
    if (const std::string path = tool.configPath(); !path.empty()) {
        entry["config_path"] = path;
        entry["config_paths"] = std::vector{path};
    }
    const auto state = perform(operation, tool);
    entry[stateKey] = state ? stateWords[int(*state)] : "error";
    if (!state)
        entry["error"] = state.error();
    return entry;
}

// The command alone, or an array of the command and its arguments.
json launchSpecToJson(const LaunchSpec &launch)
{
    if (launch.args.empty())
        return launch.command;
    std::vector<std::string> words = launch.args;
    words.insert(words.begin(), launch.command);
    return words;
}

// A parser's message may quote bytes that are no UTF-8, and one such byte would make the whole
// report unreadable.
std::string withValidUtf8(std::string text)
{
    for (size_t at = 0; at < text.size();) {
        at = jsoncons::unicode_traits::validate(&text[at], text.size() - at).ptr - text.data();
        if (at < text.size())
            text[at] = '?';
    }
    return text;
}

std::string documentText(const json &document)
{
    std::string text;
    document.dump_pretty(text, jsoncons::json_options().indent_size(2).spaces_around_comma(
                                   jsoncons::spaces_option::no_spaces));
    return withValidUtf8(text) + '\n';
}

} // namespace

std::string runOperation(const Tools &tools, Operation operation, const std::string &toolFilter)
{
    json entries(jsoncons::json_array_arg);
    for (const auto &tool : tools) {
        if (toolFilter.empty() || toolFilter == tool->client().id)
            entries.push_back(runForTool(operation, *tool));
    }
    json report;
    report["operation"] = operationWords[int(operation)];
    report["tools"] = entries;
    return documentText(report);
}

std::string manualInstructions(const LaunchSpecs &servers)
{
    json instructions;
    instructions["help"] = help;
    instructions["zentrix_mcp"] = launchSpecToJson(servers.mcp);
    instructions["zentrix_augury_mcp"] = launchSpecToJson(servers.augury);
    instructions["zentrix_augury_passthrough_environment"] = passthroughEnvironment();
    return documentText(instructions);
}
