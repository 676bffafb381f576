#pragma once

#include <optional>
#include <string>
#include <string_view>

// Other programs' files. Everything here follows symbolic links, and nothing throws or prints.

bool isDirectory(const std::string &path);
bool isRegularFile(const std::string &path);
// There is no such file. One that cannot be reached or read is not missing.
bool isMissing(const std::string &path);

bool makeDirectories(const std::string &path);
bool makeParentDirectories(const std::string &path);

std::optional<std::string> readWholeFile(const std::string &path);
// Creates a file or replaces it in one step, with its access rights kept. After a failure, as with
// a write-protected file, the old one stands as it was. `before` is what the file held, nothing if
// there was none: what another program has saved there meanwhile stays.
bool writeWholeFile(const std::string &path, const std::string &text,
                    const std::optional<std::string> &before);

enum class Creation { Done, NameTaken, Failed };
// A new file that only its owner can read. A failure leaves nothing behind.
Creation createPrivateFile(const std::string &path, std::string_view text);
