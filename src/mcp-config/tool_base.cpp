/*
 * Brings the two server entries into a client's configuration file, takes them out again and tells
 * their state, while the format itself is left to virtual functions. install() and uninstall() go
 * the same way: read the file, stop if nothing is to be done, let prepareChange() validate and
 * back up, edit the text in memory, check the result, write. The File read at the start is handed
 * through to write(), so that a failed write can be compared with what the edit was based on.
 */
#include "mcp-config/tool_base.h"

#include "mcp-config/backup.h"
#include "mcp-config/files.h"

#include <algorithm>

namespace {

ToolResult failure(const std::string &message) { return tl::unexpected(message); }

} // namespace

bool entryMatches(const std::optional<ServerEntry> &found, const ServerEntry &expected)
{
    const auto isPassedOn = [&found](const std::string &name) {
        return std::ranges::count(found->envVars, name) > 0;
    };
    // The test of found has to come first, as the rest dereferences it, isPassedOn included. With
    // A and B expected, an entry that passes on B, C and A matches, and one with A alone does not.
    return found && found->launch == expected.launch && found->env == expected.env &&
           std::ranges::all_of(expected.envVars, isPassedOn);
}

// The byte-order mark is kept apart from the text, so that backup and write can put it back in
// front. Equality covers all three members; write() relies on that.
struct ToolBase::File {
    bool exists;
    std::string byteOrderMark, text;
    bool operator==(const File &) const = default;
};

ToolBase::ToolBase(const Client &client, const LaunchSpecs &servers)
    : m_client(client), m_servers(servers)
{}

bool ToolBase::detected() const { return !m_pathOverride.empty() || m_client.detected(); }

std::string ToolBase::configPath() const
{
    return m_pathOverride.empty() ? m_client.configPath() : m_pathOverride;
}

tl::expected<McpState, std::string> ToolBase::check() const
{
    if (configPath().empty())
        return McpState::NotDetected;
    const auto file = readFile();
    // An unreadable file is no error here, unlike in install() and uninstall(). A missing one does
    // not end up here, since readFile() gives it a text.
    if (!file)
        return McpState::Unconfigured;
    return validateText(file->text).map([&] { return stateOf(file->text); });
}

ToolResult ToolBase::install() const
{
    const auto file = readFile();
    if (!file)
        return failure(file.error());
    // Asked before prepareChange(), so a file that is up to date gets neither a backup nor a
    // write. An outdated one goes on like an unconfigured one.
    if (stateOf(file->text) == McpState::Configured)
        return {};
    if (const ToolResult prepared = prepareChange(*file); !prepared)
        return prepared;

    const std::string text = withEntries(file->text);
    if (const ToolResult valid = validateText(text); !valid)
        return failure("generated config is invalid: " + valid.error());
    // A valid text may still lack the entries, so they are looked up in the result just as check()
    // would do it.
    if (stateOf(text) != McpState::Configured)
        return failure("generated config is invalid: entries not found");
    return write(*file, text);
}

ToolResult ToolBase::uninstall() const
{
    const auto file = readFile();
    if (!file)
        return failure(file.error());
    // A text that cannot be parsed is not free of entries, and so goes on to prepareChange()
    // instead of passing for done.
    if (isFreeOfEntries(file->text))
        return {};
    if (const ToolResult prepared = prepareChange(*file); !prepared)
        return prepared;

    const std::string text = withoutEntries(file->text);
    if (const ToolResult valid = validateText(text); !valid)
        return failure("result config is invalid: " + valid.error());
    if (!isFreeOfEntries(text))
        return failure("result config is invalid: entries still present");
    return write(*file, text);
}

// A missing file reads as the text that a new one starts from.
tl::expected<ToolBase::File, std::string> ToolBase::readFile() const
{
    if (isMissing(configPath()))
        return File{false, "", initialFileText()};
    const auto bytes = readWholeFile(configPath());
    if (!bytes)
        return tl::unexpected<std::string>("could not read config file");
    // The UTF-8 mark has three bytes. Without it start is 0, which leaves the mark empty and the
    // text whole.
    const size_t start = bytes->starts_with("\xEF\xBB\xBF") ? 3 : 0;
    return File{true, bytes->substr(0, start), bytes->substr(start)};
}

McpState ToolBase::stateOf(const std::string &text) const
{
    const auto found = readEntries(text);
    // One entry of the two is enough to get past this. The absent one then fails entryMatches(),
    // which makes the state Outdated.
    if (!found || (!found->mcp && !found->augury))
        return McpState::Unconfigured;
    const bool upToDate = entryMatches(found->mcp, {m_servers.mcp}) &&
                          entryMatches(found->augury, expectedAuguryEntry());
    return upToDate ? McpState::Configured : McpState::Outdated;
}

bool ToolBase::isFreeOfEntries(const std::string &text) const
{
    const auto found = readEntries(text);
    return found && !found->anyNameUsed;
}

// Makes the folder for a new file; checks an old one and backs it up.
ToolResult ToolBase::prepareChange(const File &file) const
{
    if (!file.exists) {
        const bool made = makeParentDirectories(configPath());
        return made ? ToolResult() : failure("could not create config directory");
    }
    if (const ToolResult valid = validateText(file.text); !valid)
        return failure("config file is malformed: " + valid.error());
    if (!backupConfigFile(m_client.id, configPath(), file.byteOrderMark + file.text,
                          backupSuffix()))
        return failure("backup failed");
    return {};
}

ToolResult ToolBase::write(const File &file, const std::string &text) const
{
    // The client saves its own settings there, too.
    const std::string before = file.byteOrderMark + file.text;
    if (writeWholeFile(configPath(), file.byteOrderMark + text,
                       file.exists ? std::optional(before) : std::nullopt))
        return {};
    // Reading again tells the two failures apart: the same content means that the write itself
    // failed. A file that cannot be read now compares unequal, too, and is reported as changed.
    return failure(readFile() == file ? "could not write config file"
                                      : "config file was changed meanwhile; please try again");
}
