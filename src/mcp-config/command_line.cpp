/*
 * Turns the command line into text to print and an exit code. runConfigurator calls answer, which
 * parses the arguments into a Request, finds the named tool, gives it the path and passes on to
 * runOperation or the manual instructions. A refusal comes back as the error side of the result
 * and goes to the error stream with code 1. The tools are made before parsing, because the usage
 * text lists their ids.
 */
#include "mcp-config/command_line.h"

#include "mcp-config/report.h"
#include "product.h"

#include <algorithm>
#include <ostream>
#include <set>

namespace {

using Arguments = std::vector<std::string>;

// An empty text means that the option was not given, so an explicit --tool "" acts like none at
// all.
struct Request {
    Operation operation;
    std::string toolFilter = {}, pathOverride = {};
};

// The bare tl::unexpected converts to either result type, so both parseRequest and answer can
// return it.
auto refusal(const std::string &line, const std::string &usage = {})
{
    return tl::unexpected(line + '\n' + usage);
}

std::string usageText(const std::string &program, const Tools &tools)
{
    // The set puts the ids in alphabetical order, whatever the order of the tools.
    std::set<std::string> sortedToolIds;
    for (const auto &tool : tools)
        sortedToolIds.insert(tool->client().id);
    std::string ids;
    for (const std::string &id : sortedToolIds)
        ids += (ids.empty() ? "" : ", ") + id;
    return "Usage: " + program +
           " <check|install|uninstall|manual> [--tool <id>] [--path <path>]\n" + "       " +
           program + " --version\n\nAvailable tool ids: " + ids + '\n';
}

tl::expected<Request, std::string> parseRequest(const Arguments &arguments, const Tools &tools)
{
    const std::string usage = usageText(arguments.empty() ? "" : arguments[0], tools);
    if (arguments.size() < 2)
        return tl::unexpected(usage);
    const auto word = std::ranges::find(operationWords, arguments[1]);
    if (word == std::end(operationWords))
        return refusal("Unknown operation: " + arguments[1], usage);

    // The position of the word becomes the Operation, so operationWords and the enumeration must
    // keep the same order.
    Request request{Operation(word - operationWords)};
    // Options come in pairs with their values, hence the step of 2. A value is taken as it stands,
    // even if it looks like an option, and a repeated option overrides the earlier one.
    for (size_t i = 2; i < arguments.size(); i += 2) {
        const std::string &option = arguments[i];
        if (option != "--tool" && option != "--path")
            return refusal("Unknown argument: " + option, usage);
        // This must come before the value is read, which would otherwise lie past the end.
        if (i + 1 == arguments.size())
            return refusal(option + " requires an argument");
        (option == "--tool" ? request.toolFilter : request.pathOverride) = arguments[i + 1];
    }
    // A path is that of one client's file, so it makes no sense for several tools at once.
    if (!request.pathOverride.empty() && request.toolFilter.empty())
        return refusal("--path requires --tool to also be specified");
    return request;
}

ToolBase *findTool(const Tools &tools, const std::string &id)
{
    const auto found = std::ranges::find(tools, id, [](auto &tool) { return tool->client().id; });
    return found == tools.end() ? nullptr : found->get();
}

// What to print, or why the command line is refused.
tl::expected<std::string, std::string> answer(const Arguments &arguments)
{
    // Answered before any tools are made, and only if it stands alone; with a further argument,
    // --version is refused as an unknown operation.
    if (arguments.size() == 2 && arguments[1] == "--version")
        return std::string(product::version) + '\n';
    const LaunchSpecs servers = makeLaunchSpecs();
    const Tools tools = makeTools(servers);
    const auto request = parseRequest(arguments, tools);
    if (!request)
        return tl::unexpected(request.error());

    const auto &[operation, toolFilter, pathOverride] = *request;
    // Null if no tool was named or the id is unknown. An unknown id is refused below when there is
    // a path, which would have no tool to go to; otherwise runOperation gets the filter as it is.
    ToolBase *tool = findTool(tools, toolFilter);
    if (operation == Operation::Manual && toolFilter.empty())
        return manualInstructions(servers);
    if (operation == Operation::Manual || (!tool && !pathOverride.empty()))
        return refusal("Unknown tool id: " + toolFilter);
    if (tool)
        tool->overridePath(pathOverride);
    return runOperation(tools, operation, toolFilter);
}

} // namespace

int runConfigurator(const Arguments &arguments, std::ostream &out, std::ostream &errors)
{
    const auto text = answer(arguments);
    if (!text) {
        errors << text.error();
        return 1;
    }
    // The flush comes before the state is tested, so that output which cannot be written, as on a
    // full disk, also gives 1.
    out << *text << std::flush;
    return out ? 0 : 1;
}
