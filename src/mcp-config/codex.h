#pragma once

#include "mcp-config/tool_base.h"

// The client whose configuration is TOML, with a table under mcp_servers for each server. Our
// tables are cut out of the text by lines and appended anew; the other lines stay as they are.
class Codex : public ToolBase
{
public:
    using ToolBase::ToolBase;

private:
    ToolResult validateText(const std::string &text) const override;
    std::optional<ServerEntries> readEntries(const std::string &text) const override;
    std::string withEntries(std::string text) const override;
    std::string withoutEntries(std::string text) const override;
    ServerEntry expectedAuguryEntry() const override;
    std::string initialFileText() const override { return ""; }
    std::string backupSuffix() const override { return ""; }
};
