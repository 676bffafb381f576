#include "mcp-config/codex.h"

#include "mcp-config/json_text.h"

#include <toml.hpp>

#include <sstream>

namespace {

using Texts = std::vector<std::string>;

constexpr char serversKey[] = "mcp_servers";
constexpr toml::spec tomlVersion = toml::spec::v(1, 0, 0);

// The end of the comment or string that begins at `at`, else of the one byte there.
size_t endOfToken(std::string_view text, size_t at)
{
    const char first = text[at];
    if (first == '#')
        return text.find('\n', at);
    if (first != '"' && first != '\'')
        return at + 1;
    const bool isMultiLine = text.substr(at, 3) == std::string(3, first);
    const std::string quotes(isMultiLine ? 3 : 1, first);
    for (at += quotes.size(); at < text.size() && (isMultiLine || text[at] != '\n'); ++at) {
        if (text.substr(at).starts_with(quotes))
            return text.find_first_not_of(first, at); // a multi-line string may end in quotes
        at += first == '"' && text[at] == '\\';
    }
    return at;
}

// The library recurses for each bracket and each dot of a key, until the stack overflows.
bool isNestedTooDeeply(std::string_view text)
{
    constexpr int maxDepth = 100;
    int brackets = 0, dots = 0;
    for (size_t at = 0; at < text.size(); at = endOfToken(text, at)) {
        const char byte = text[at];
        brackets += (byte == '[' || byte == '{') - (brackets > 0 && (byte == ']' || byte == '}'));
        dots = byte == '\n' || byte == ',' ? 0 : dots + (byte == '.');
        if (brackets + dots > maxDepth)
            return true;
    }
    return false;
}

// The library's own text quotes the line, which may hold a token.
std::string describe(const toml::syntax_error &error)
{
    const toml::error_info &first = error.errors().front();
    const size_t line = first.locations().front().first.first_line_number();
    return first.title() + " at line " + std::to_string(line);
}

tl::expected<toml::value, std::string> parseTomlText(const std::string &text)
{
    if (isNestedTooDeeply(text))
        return tl::unexpected<std::string>("tables or arrays are nested too deeply");
    try {
        std::istringstream stream(text);
        return toml::parse(stream, "config.toml", tomlVersion);
    } catch (const toml::syntax_error &error) {
        return tl::unexpected(describe(error));
    } catch (const std::exception &error) {
        return tl::unexpected<std::string>(error.what());
    }
}

const toml::value *memberOf(const toml::value *table, const std::string &key)
{
    return table && table->is_table() && table->contains(key) ? &table->at(key) : nullptr;
}

std::optional<Texts> readTomlStringArray(const toml::value *value)
{
    if (!value || !value->is_array())
        return std::nullopt;
    Texts texts;
    for (const toml::value &element : value->as_array()) {
        if (!element.is_string())
            return std::nullopt;
        texts.push_back(element.as_string());
    }
    return texts;
}

// A table with neither a command nor arguments is no entry.
std::optional<ServerEntry> readEntry(const toml::value *table)
{
    const toml::value *command = memberOf(table, "command");
    const bool hasCommand = command && command->is_string();
    const auto args = readTomlStringArray(memberOf(table, "args"));
    if (!hasCommand && !args)
        return std::nullopt;
    ServerEntry entry;
    entry.launch = {hasCommand ? command->as_string() : "", args.value_or(Texts())};
    entry.envVars = readTomlStringArray(memberOf(table, "env_vars")).value_or(Texts());
    return entry;
}

// The keys of the table that each header opens, by the number of the header's line.
using TableLineMap = std::map<size_t, KeyPath>;

void collectTableHeaderLines(const toml::value &value, const KeyPath &path, TableLineMap &headers)
{
    if (value.is_array() && value.as_array_fmt().fmt == toml::array_format::array_of_tables) {
        for (const toml::value &element : value.as_array()) {
            headers.emplace(element.location().first_line_number(), path);
            collectTableHeaderLines(element, path, headers);
        }
    }
    if (!value.is_table())
        return;
    for (const auto &[key, member] : value.as_table()) {
        KeyPath below = path;
        below.push_back(key);
        if (member.is_table() && member.as_table_fmt().fmt == toml::table_format::multiline)
            headers.emplace(member.location().first_line_number(), below);
        collectTableHeaderLines(member, below, headers);
    }
}

// A user may give our entry a table such as [mcp_servers.zentrix-mcp.env]. It survives an update,
// but goes with an uninstall: the client does not start if that table stays behind alone.
enum class SubTables { Keep, Cut };

bool isOurs(const KeyPath &path, SubTables subTables)
{
    return (path.size() == 2 || (path.size() > 2 && subTables == SubTables::Cut)) &&
           path[0] == serversKey && (path[1] == mcpServerName || path[1] == auguryServerName);
}

// A table goes from its header up to the next header, comments included.
std::string stripOwnTables(const std::string &text, SubTables subTables)
{
    TableLineMap headers;
    if (const auto root = parseTomlText(text))
        collectTableHeaderLines(*root, {}, headers);

    std::istringstream lines(text);
    std::string kept, line;
    bool keep = true;
    for (size_t number = 1; std::getline(lines, line); ++number) {
        if (const auto header = headers.find(number); header != headers.end())
            keep = !isOurs(header->second, subTables);
        if (keep)
            kept += line + '\n';
    }
    return kept;
}

std::string newlineOf(const std::string &text)
{
    return text.find("\r\n") == std::string::npos ? "\n" : "\r\n";
}

// `text` with `ending` in place of its last line breaks; empty if it has only line breaks.
std::string endedBy(const std::string &text, const std::string &ending)
{
    const size_t last = text.find_last_not_of("\r\n");
    return last == std::string::npos ? "" : text.substr(0, last + 1) + ending;
}

std::string tomlQuote(const std::string &text)
{
    return text.find_first_of("\n\r'") == std::string::npos ? '\'' + text + '\''
                                                            : quotedString(text);
}

std::string tableText(const std::string &server, const LaunchSpec &launch, const std::string &nl)
{
    return std::string("[") + serversKey + '.' + server + ']' + nl +
           "command = " + tomlQuote(launch.command) + nl +
           "args = " + toml::format(toml::value(launch.args), tomlVersion) + nl;
}

// By hand, because the library would break an array of this length into lines.
std::string envVarsLine()
{
    std::string names;
    for (const std::string &name : passthroughEnvironment())
        names += (names.empty() ? "" : ", ") + quotedString(name);
    return "env_vars = [" + names + ']';
}

} // namespace

ToolResult Codex::validateText(const std::string &text) const
{
    return parseTomlText(text).map([](const toml::value &) {});
}

std::optional<ServerEntries> Codex::readEntries(const std::string &text) const
{
    const auto root = parseTomlText(text);
    if (!root)
        return std::nullopt;
    const toml::value *servers = memberOf(&*root, serversKey);
    const toml::value *mcp = memberOf(servers, mcpServerName);
    const toml::value *augury = memberOf(servers, auguryServerName);
    return ServerEntries{readEntry(mcp), readEntry(augury), mcp || augury};
}

std::string Codex::withEntries(std::string text) const
{
    text = stripOwnTables(text, SubTables::Keep);
    const std::string nl = newlineOf(text);
    return endedBy(text, nl + nl) + tableText(mcpServerName, servers().mcp, nl) + nl +
           tableText(auguryServerName, servers().augury, nl) + envVarsLine() + nl;
}

std::string Codex::withoutEntries(std::string text) const
{
    return endedBy(stripOwnTables(text, SubTables::Cut), newlineOf(text));
}

ServerEntry Codex::expectedAuguryEntry() const
{
    return {.launch = servers().augury, .envVars = passthroughEnvironment()};
}
