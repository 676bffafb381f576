#include "mcp-config/environment.h"

#include "mcp-config/files.h"

#include <cstdlib>
#include <filesystem>
#include <sstream>

#include <unistd.h>

namespace {

std::string executableDir()
{
    std::error_code unreadable;
    const std::string path = std::filesystem::read_symlink("/proc/self/exe", unreadable);
    return path.substr(0, path.rfind('/'));
}

// The AppImage that this program runs from; empty if there is none. Another one, such as a
// terminal, hands its variables on to the programs that are started in it.
std::string appImage()
{
    const std::string appDir = environmentValue("APPDIR");
    std::error_code missing;
    const std::string root = std::filesystem::canonical(appDir, missing);
    const bool isOurs =
        appDir.empty() || (!missing && (executableDir() + '/').starts_with(root + '/'));
    return isOurs ? environmentValue("APPIMAGE") : "";
}

} // namespace

std::string environmentValue(const std::string &name)
{
    const char *const set = std::getenv(name.c_str());
    const std::string value = set ? set : "";
    const bool namesUserFolder = name.starts_with("XDG_"); // counts only as an absolute path
    return namesUserFolder && !value.starts_with('/') ? "" : value;
}

std::string joinPath(const std::string &base, const std::string &name)
{
    return base.empty() ? base : base + '/' + name;
}

std::string homeDir() { return environmentValue("HOME"); }

std::string envOrHomeSubdir(const std::string &variable, const std::string &subdirectory)
{
    const std::string value = environmentValue(variable);
    return value.empty() ? joinPath(homeDir(), subdirectory) : value;
}

std::string configHomeDir() { return envOrHomeSubdir("XDG_CONFIG_HOME", ".config"); }

std::string dataHomeDir() { return envOrHomeSubdir("XDG_DATA_HOME", ".local/share"); }

bool isOnSearchPath(const std::string &program)
{
    if (!std::getenv("PATH"))
        return false;
    std::istringstream folders(environmentValue("PATH") + ':');
    for (std::string folder; std::getline(folders, folder, ':');) {
        const std::string path = joinPath(folder.empty() ? "." : folder, program);
        if (isRegularFile(path) && access(path.c_str(), X_OK) == 0)
            return true;
    }
    return false;
}

LaunchSpecs makeLaunchSpecs()
{
    const std::string image = appImage();
    const auto launch = [&image](const char *program, const char *optionOfImage) {
        return image.empty() ? LaunchSpec{executableDir() + '/' + program, {}}
                             : LaunchSpec{image, {optionOfImage}};
    };
    return {.mcp = launch("zentrix-mcp", "--zentrix-mcp"),
            .augury = launch("zentrix-augury", "--zentrix-augury-mcp")};
}

std::vector<std::string> passthroughEnvironment()
{
    return {"DBUS_SESSION_BUS_ADDRESS", "XDG_RUNTIME_DIR", "XDG_DATA_HOME"};
}

EnvMap buildEnvMap(EnvStyle style)
{
    const std::string opening = style == EnvStyle::EnvPrefixed ? "${env:" : "${";
    EnvMap variables;
    for (const std::string &name : passthroughEnvironment()) {
        if (const std::string value = environmentValue(name); !value.empty())
            variables[name] = style == EnvStyle::Literal ? value : opening + name + '}';
    }
    return variables;
}
