#pragma once

#include <string>

// Keeps `text`, the content of a client's file at `path`, in the user's data folder: under the
// tool's id, named by the time and `suffix`. Such files hold keys, so only the user can read a
// backup. None is ever replaced or removed.
bool backupConfigFile(const std::string &toolId, const std::string &path, const std::string &text,
                      const std::string &suffix);
