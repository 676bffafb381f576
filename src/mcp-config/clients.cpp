/*
 * Describes the supported AI clients as constants and pairs each with the tool that edits its kind
 * of file. A constant holds fixed facts and two functions, one for the path of the configuration
 * and one for detecting the client. They look at the environment and the disk only when called.
 * makeTools builds the list: Codex has a class of its own for TOML, and the others share
 * McpServersTool and differ in their EnvStyle.
 */
#include "mcp-config/clients.h"

#include "mcp-config/codex.h"
#include "mcp-config/files.h"
#include "mcp-config/mcp_servers_tool.h"

namespace {

std::string claudeDesktopConfigDir() { return joinPath(configHomeDir(), "Claude"); }
std::string copilotDir() { return envOrHomeSubdir("COPILOT_HOME", ".copilot"); }
std::string codexDir() { return envOrHomeSubdir("CODEX_HOME", ".codex"); }

std::string claudeCliConfigPath()
{
    const std::string moved = environmentValue("CLAUDE_CONFIG_DIR");
    return joinPath(moved.empty() ? homeDir() : moved, ".claude.json");
}

// Either sign is enough, the file or the folder, as they lie in different places by default.
bool isClaudeCliDetected()
{
    return isRegularFile(claudeCliConfigPath()) ||
           isDirectory(envOrHomeSubdir("CLAUDE_CONFIG_DIR", ".claude"));
}

// The command alone is enough, so the client can count as detected while copilotDir(), where its
// configuration goes, does not exist yet.
bool isVsCodeDetected()
{
    return isOnSearchPath("code") || isDirectory(copilotDir()) ||
           isDirectory(joinPath(configHomeDir(), "Code/User"));
}

// The id is what --tool is compared with, so changing it breaks existing command lines. Lambdas
// without captures let the whole description be a constant.
constexpr Client claudeDesktop{
    .id = "claude_desktop",
    .name = "Claude Desktop",
    .website = "https://claude.ai/download",
    .restartToApply = true,
    .configPath = [] { return joinPath(claudeDesktopConfigDir(), "claude_desktop_config.json"); },
    .detected = [] { return isDirectory(claudeDesktopConfigDir()); },
};
constexpr Client vsCode{
    .id = "vscode",
    .name = "VS Code / Copilot",
    .website = "https://code.visualstudio.com",
    .restartToApply = false,
    .configPath = [] { return joinPath(copilotDir(), "mcp-config.json"); },
    .detected = isVsCodeDetected,
};
constexpr Client cursor{
    .id = "cursor",
    .name = "Cursor",
    .website = "https://cursor.com",
    .restartToApply = true,
    .configPath = [] { return joinPath(homeDir(), ".cursor/mcp.json"); },
    .detected = [] { return isDirectory(joinPath(homeDir(), ".cursor")); },
};
constexpr Client geminiCli{
    .id = "gemini_cli",
    .name = "Gemini CLI",
    .website = "https://geminicli.com",
    .restartToApply = false,
    .configPath = [] { return joinPath(homeDir(), ".gemini/settings.json"); },
    .detected = [] { return isDirectory(joinPath(homeDir(), ".gemini")); },
};
constexpr Client codex{
    .id = "codex",
    .name = "ChatGPT / Codex",
    .website = "https://openai.com/codex",
    .restartToApply = true,
    .configPath = [] { return joinPath(codexDir(), "config.toml"); },
    .detected = [] { return isDirectory(codexDir()); },
};
constexpr Client claudeCli{
    .id = "claude_cli",
    .name = "Claude Code CLI",
    .website = "https://claude.com/claude-code",
    .restartToApply = false,
    .configPath = claudeCliConfigPath,
    .detected = isClaudeCliDetected,
};

} // namespace

// The order here is the order of the reports. The descriptions are constants of static lifetime,
// so they outlast any tool made from them.
Tools makeTools(const LaunchSpecs &servers)
{
    Tools tools;
    tools.push_back(std::make_unique<McpServersTool>(claudeDesktop, EnvStyle::Literal, servers));
    tools.push_back(std::make_unique<McpServersTool>(vsCode, EnvStyle::Braced, servers));
    tools.push_back(std::make_unique<McpServersTool>(cursor, EnvStyle::EnvPrefixed, servers));
    tools.push_back(std::make_unique<McpServersTool>(geminiCli, EnvStyle::Braced, servers));
    tools.push_back(std::make_unique<Codex>(codex, servers));
    tools.push_back(std::make_unique<McpServersTool>(claudeCli, EnvStyle::Braced, servers));
    return tools;
}
