#pragma once

#include "mcp-config/environment.h"

#include <tl/expected.hpp>

#include <optional>

// What is known of an AI client beforehand.
struct Client {
    const char *id, *name, *website;
    bool restartToApply; // it reads its configuration only when it starts
    std::string (*configPath)();
    bool (*detected)();
};

// The names of our servers in a client's configuration.
constexpr char mcpServerName[] = "zentrix-mcp", auguryServerName[] = "zentrix-augury";

struct ServerEntry {
    LaunchSpec launch;
    EnvMap env = {};                       // the passthrough variables, in JSON
    std::vector<std::string> envVars = {}; // their names, in TOML
};

struct ServerEntries {
    std::optional<ServerEntry> mcp, augury;
    bool anyNameUsed; // something stands under one of our names, even if it is no entry
};

// Whether an entry is up to date. It may pass more variables on than expected.
bool entryMatches(const std::optional<ServerEntry> &found, const ServerEntry &expected);

enum class McpState { NotDetected, Unconfigured, Outdated, Configured };

// Done, or the reason for the report.
using ToolResult = tl::expected<void, std::string>;

// One AI client and our two entries in its configuration file. This class takes care of the file:
// a change is made after a backup, and read back before it is written. A derived class knows the
// format.
class ToolBase
{
public:
    ToolBase(const Client &client, const LaunchSpecs &servers);
    virtual ~ToolBase() = default;

    const Client &client() const { return m_client; }
    // A client with a file named by the user counts as detected.
    void overridePath(const std::string &path) { m_pathOverride = path; }
    bool detected() const;
    std::string configPath() const; // empty for a user without a home

    // For a detected client. check() fails for a malformed file.
    tl::expected<McpState, std::string> check() const;
    ToolResult install() const;
    ToolResult uninstall() const;

protected:
    const LaunchSpecs &servers() const { return m_servers; }

private:
    // The file's format. The texts are without a byte-order mark.
    virtual ToolResult validateText(const std::string &text) const = 0;
    // None for a text that cannot be parsed. It may accept a text that validateText() refuses.
    virtual std::optional<ServerEntries> readEntries(const std::string &text) const = 0;
    virtual std::string withEntries(std::string text) const = 0;
    virtual std::string withoutEntries(std::string text) const = 0;
    virtual ServerEntry expectedAuguryEntry() const = 0;
    virtual std::string initialFileText() const = 0;
    virtual std::string backupSuffix() const = 0;

    struct File;
    tl::expected<File, std::string> readFile() const;
    McpState stateOf(const std::string &text) const;
    bool isFreeOfEntries(const std::string &text) const;
    ToolResult prepareChange(const File &file) const;
    ToolResult write(const File &file, const std::string &text) const;

    const Client m_client;
    const LaunchSpecs m_servers;
    std::string m_pathOverride;
};
