/*
 * Writes a configuration text to a new file in a folder of its tool, named by the local time, the
 * suffix and the original extension. It reports failure if the folder or the file cannot be made.
 */
#include "mcp-config/backup.h"

#include "mcp-config/environment.h"
#include "mcp-config/files.h"
#include "product.h"

#include <ctime>

namespace {

std::string timestamp()
{
    const std::time_t now = std::time(nullptr);
    char text[32];
    // Hyphens stand between the hours, minutes and seconds because Windows allows no colon in file
    // names.
    return {text, std::strftime(text, sizeof text, "%Y-%m-%dT%H-%M-%S", std::localtime(&now))};
}

// With its dot. Unlike the standard library's, it takes all of a name such as ".settings".
std::string extensionOf(const std::string &path)
{
    // Searching for separators too keeps a dot in a folder's name out: "a.b/config" has no
    // extension.
    const size_t last = path.find_last_of("./\\");
    return last != std::string::npos && path[last] == '.' ? path.substr(last) : "";
}

} // namespace

bool backupConfigFile(const std::string &toolId, const std::string &path, const std::string &text,
                      const std::string &suffix)
{
    const std::string folder =
        joinPath(dataHomeDir(), product::dataFolder + ("/mcp-backups/" + toolId));
    if (!makeDirectories(folder))
        return false;

    const std::string stem = joinPath(folder, timestamp() + suffix), extension = extensionOf(path);
    Creation creation = createPrivateFile(stem + extension, text);
    // Backups made within the same second share a stem, so the second becomes stem_2, the third
    // stem_3. Any result but NameTaken ends the loop.
    for (int number = 2; creation == Creation::NameTaken; ++number)
        creation = createPrivateFile(stem + '_' + std::to_string(number) + extension, text);
    return creation == Creation::Done;
}
