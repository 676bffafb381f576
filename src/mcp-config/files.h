#pragma once

#include <functional>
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
// a write-protected file, the old one stands as it was. `mayReplace` is asked last: until then, it
// can take long to get the new text onto the disk.
bool writeWholeFile(const std::string &path, std::string_view text,
                    const std::function<bool()> &mayReplace);

enum class Creation { Done, NameTaken, Failed };
// A new file that only its owner can read. A failure leaves nothing behind.
Creation createPrivateFile(const std::string &path, std::string_view text);
