#include "mcp-config/mcp_servers_tool.h"

#include "mcp-config/json_text.h"

#include <jsoncons/json.hpp>

using jsoncons::json;

namespace {

constexpr char serversKey[] = "mcpServers";

enum class Parsing { Strict, Lenient };

tl::expected<json, std::string> parseJson(const std::string &text, Parsing parsing)
{
    const bool lenient = parsing == Parsing::Lenient;
    try {
        return json::parse(
            text, jsoncons::json_options().allow_comments(lenient).allow_trailing_comma(lenient));
    } catch (const std::exception &error) {
        return tl::unexpected<std::string>(error.what());
    }
}

const json *findValueAtPath(const json &root, const KeyPath &path)
{
    const json *value = &root;
    for (const std::string &name : path) {
        if (!value->is_object() || !value->contains(name))
            return nullptr;
        value = &value->at(name);
    }
    return value;
}

// Empty where the value is missing or of another type.
template <typename Value> Value valueOrEmpty(const json *value)
{
    return value && value->is<Value>() ? value->as<Value>() : Value();
}

// Of members with one name, the clients read the last. The parser reads the first, and so does an
// edit.
bool isRepeated(const std::string &text, const KeyPath &path)
{
    return findMemberValue(removeMember(text, path), path).has_value();
}

std::optional<ServerEntry> readEntry(const json &root, const std::string &server)
{
    const json *found = findValueAtPath(root, {serversKey, server});
    if (!found)
        return std::nullopt;
    ServerEntry entry;
    entry.launch.command = valueOrEmpty<std::string>(findValueAtPath(*found, {"command"}));
    entry.launch.args = valueOrEmpty<std::vector<std::string>>(findValueAtPath(*found, {"args"}));
    if (server != auguryServerName)
        return entry;
    for (const std::string &name : passthroughEnvironment()) {
        if (const json *value = findValueAtPath(*found, {"env", name}))
            entry.env[name] = valueOrEmpty<std::string>(value);
    }
    return entry;
}

// Indented for its place, two objects deep.
std::string entryText(const ServerEntry &entry, const std::string &unit)
{
    const std::string outer = '\n' + unit + unit, inner = outer + unit;
    const std::string text = '{' + inner + "\"command\": " + quotedString(entry.launch.command) +
                             ',' + inner + "\"args\": " + json(entry.launch.args).to_string() +
                             outer + '}';
    return entry.env.empty() ? text : insertMember(text, {}, "env", json(entry.env).to_string());
}

// The entry on one line, with the variables that the user gave the entry it replaces.
std::string mergedEntryText(const ServerEntry &entry, json env)
{
    for (const std::string &name : passthroughEnvironment())
        env.erase(name);
    // Not merge_or_update(): with a temporary, it overwrites the member that sorts next.
    for (const auto &[name, value] : entry.env)
        env[name] = value;

    json merged;
    merged["command"] = entry.launch.command;
    merged["args"] = entry.launch.args;
    if (!env.empty())
        merged["env"] = env;
    return merged.to_string();
}

} // namespace

McpServersTool::McpServersTool(const Client &client, EnvStyle envStyle, const LaunchSpecs &servers)
    : ToolBase(client, servers), m_envStyle(envStyle)
{}

bool McpServersTool::auguryEntryMatches(const std::string &text) const
{
    const auto found = readEntries(text);
    return found && entryMatches(found->augury, expectedAuguryEntry());
}

ToolResult McpServersTool::validateText(const std::string &text) const
{
    if (const auto root = parseJson(text, Parsing::Strict); !root)
        return tl::unexpected(root.error());
    if (isRepeated(text, {serversKey}))
        return tl::unexpected(std::string("Duplicate member \"") + serversKey + '"');
    return {};
}

std::optional<ServerEntries> McpServersTool::readEntries(const std::string &text) const
{
    const auto root = parseJson(text, Parsing::Lenient);
    if (!root || isRepeated(text, {serversKey}))
        return std::nullopt;
    // A repeated entry is out of date, whatever it holds: an update leaves one.
    const auto read = [&](const char *server) {
        return isRepeated(text, {serversKey, server}) ? ServerEntry() : readEntry(*root, server);
    };
    const auto mcp = read(mcpServerName), augury = read(auguryServerName);
    return ServerEntries{mcp, augury, mcp || augury};
}

std::string McpServersTool::withEntries(std::string text) const
{
    const json root = parseJson(text, Parsing::Strict).value_or(json());
    if (!findValueAtPath(root, {serversKey}))
        text = insertMember(text, {}, serversKey, "{}");

    const std::string unit = detectIndent(text);
    const json *oldEnv = findValueAtPath(root, {serversKey, auguryServerName, "env"});
    const std::string augury = oldEnv && oldEnv->is_object()
                                   ? mergedEntryText(expectedAuguryEntry(), *oldEnv)
                                   : entryText(expectedAuguryEntry(), unit);
    text = withoutEntries(text);
    text = insertMember(text, {serversKey}, mcpServerName, entryText({servers().mcp}, unit));
    return insertMember(text, {serversKey}, auguryServerName, augury);
}

std::string McpServersTool::withoutEntries(std::string text) const
{
    for (const char *server : {mcpServerName, auguryServerName}) {
        while (findMemberValue(text, {serversKey, server}))
            text = removeMember(text, {serversKey, server});
    }
    return text;
}

ServerEntry McpServersTool::expectedAuguryEntry() const
{
    return {.launch = servers().augury, .env = buildEnvMap(m_envStyle)};
}
