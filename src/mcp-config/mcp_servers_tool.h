#pragma once

#include "mcp-config/tool_base.h"

// A client whose configuration is JSON, with the servers in the object "mcpServers". Entries are
// read from a file with comments or trailing commas too, but such a file is never changed.
class McpServersTool : public ToolBase
{
public:
    McpServersTool(const Client &client, EnvStyle envStyle, const LaunchSpecs &servers);

    bool auguryEntryMatches(const std::string &text) const;

private:
    ToolResult validateText(const std::string &text) const override;
    std::optional<ServerEntries> readEntries(const std::string &text) const override;
    std::string withEntries(std::string text) const override;
    std::string withoutEntries(std::string text) const override;
    ServerEntry expectedAuguryEntry() const override;
    std::string initialFileText() const override { return "{\n  \"mcpServers\": {}\n}\n"; }
    std::string backupSuffix() const override { return "-01"; }

    const EnvStyle m_envStyle;
};
