#include "mcp-config/files.h"

#include <cerrno>
#include <climits>
#include <filesystem>
#include <fstream>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

fs::file_type typeOf(const std::string &path)
{
    std::error_code unknown;
    return fs::status(path, unknown).type();
}

// The end of a chain of symbolic links, which need not exist yet.
std::string linkTarget(fs::path path)
{
    constexpr int longestChain = 40;
    std::error_code noLink;
    for (int i = 0; i < longestChain; ++i) {
        const fs::path next = fs::read_symlink(path, noLink);
        if (noLink)
            break;
        path = path.parent_path() / next;
    }
    return path;
}

bool writeAndClose(int file, std::string_view text)
{
    for (ssize_t count; !text.empty() && (count = write(file, text.data(), text.size())) > 0;)
        text.remove_prefix(count);
    const bool written = text.empty() && fsync(file) == 0;
    return close(file) == 0 && written;
}

mode_t modeOfNewFiles()
{
    const mode_t mask = umask(0);
    umask(mask);
    return 0666 & ~mask;
}

constexpr char accessList[] = "system.posix_acl_access";

// Empty for a file without an access control list.
std::string accessListOf(const std::string &path)
{
    char list[XATTR_SIZE_MAX];
    const ssize_t size = getxattr(path.c_str(), accessList, list, sizeof list);
    return size > 0 ? std::string(list, size) : "";
}

// Gives `file`, which only its owner can read, the owner and rights of `path`, whose place it will
// take. A rename would pass over a write protection, so that is refused here.
bool prepareToReplace(int file, const std::string &path)
{
    struct stat old;
    if (stat(path.c_str(), &old) != 0)
        return errno == ENOENT && fchmod(file, modeOfNewFiles()) == 0;
    if ((old.st_mode & 0222) == 0 || access(path.c_str(), W_OK) != 0)
        return false;
    // Only root may give a file away. A group that is not the old one gets nothing.
    const bool keepsGroup =
        fchown(file, old.st_uid, old.st_gid) == 0 || fchown(file, -1, old.st_gid) == 0;
    // Beside a list, the mode's group bits are the list's mask, and not what the group may do.
    if (const std::string list = keepsGroup ? accessListOf(path) : ""; !list.empty())
        return fsetxattr(file, accessList, list.data(), list.size(), 0) == 0;
    fremovexattr(file, accessList); // that of the folder, whose users the mode would let in
    return fchmod(file, old.st_mode & (keepsGroup ? 0777 : 0707)) == 0;
}

// Whoever saves `target` right between a look at it and a rename would lose that. So the files
// change places, and again until what comes out is what was there at the look before.
bool replaceIfUnchanged(const std::string &draft, const std::string &text,
                        const std::string &target, const std::optional<std::string> &before)
{
    const auto move = [](const std::string &from, const std::string &to, unsigned how) {
        return renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), how) == 0;
    };
    // In this order, the last that a client hears of its file is that it is there.
    const auto exchange = [&] { return move(target, draft, RENAME_EXCHANGE); };
    if (before ? readWholeFile(target) != before : !isMissing(target))
        return false;
    if (!(before ? exchange() : move(draft, target, RENAME_NOREPLACE)))
        return errno == EINVAL && rename(draft.c_str(), target.c_str()) == 0; // as on NFS
    if (!before)
        return true;
    std::optional<std::string> expected = before, placed = text;
    for (auto found = readWholeFile(draft); found != expected; found = readWholeFile(draft)) {
        expected = std::exchange(placed, found);
        if (!exchange())
            return false;
    }
    return placed == text;
}

} // namespace

bool isDirectory(const std::string &path) { return typeOf(path) == fs::file_type::directory; }

bool isRegularFile(const std::string &path) { return typeOf(path) == fs::file_type::regular; }

bool isMissing(const std::string &path) { return typeOf(path) == fs::file_type::not_found; }

bool makeDirectories(const std::string &path)
{
    fs::path reached;
    for (const fs::path &level : fs::path(path)) {
        reached /= level;
        if (mkdir(reached.c_str(), 0755) != 0 && errno != EEXIST)
            return false;
    }
    return !path.empty();
}

bool makeParentDirectories(const std::string &path)
{
    const fs::path parent = fs::path(path).parent_path();
    return !path.empty() && (parent.empty() || makeDirectories(parent));
}

std::optional<std::string> readWholeFile(const std::string &path)
{
    if (!isRegularFile(path))
        return std::nullopt;
    std::ifstream file(path, std::ios::binary);
    std::string text;
    for (char piece[4096]; file.read(piece, sizeof piece).gcount() > 0;)
        text.append(piece, file.gcount());
    return file.eof() ? std::optional(text) : std::nullopt;
}

bool writeWholeFile(const std::string &path, const std::string &text,
                    const std::optional<std::string> &before)
{
    const std::string target = linkTarget(path);
    std::string draft = target + ".XXXXXX";
    const int file = mkstemp(draft.data());
    if (file < 0)
        return false;
    const bool isPrepared = prepareToReplace(file, target);
    const bool isWritten = writeAndClose(file, text) && isPrepared;
    const bool isReplaced = isWritten && replaceIfUnchanged(draft, text, target, before);
    unlink(draft.c_str());
    return isReplaced;
}

Creation createPrivateFile(const std::string &path, std::string_view text)
{
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600);
    if (file < 0)
        return errno == EEXIST ? Creation::NameTaken : Creation::Failed;
    if (writeAndClose(file, text))
        return Creation::Done;
    unlink(path.c_str());
    return Creation::Failed;
}
