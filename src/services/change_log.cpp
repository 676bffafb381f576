/*
 * Compares the versions in news entries with the running ones, and renders the entries as Markdown
 * in their stored order. isNewer() decides both the answers of the hasNewer methods and the prefix
 * of a title, and section() puts the text of a release under that title. An empty running version
 * means that no release counts as newer.
 */
#include "services/change_log.h"

#include <algorithm>

namespace {

using Release = NewsEntry::Release;

bool isNewer(const Release &release, const QString &running)
{
    return !running.isEmpty() && isVersionOlder(running, release.version);
}

// "Newer Editor 1.18.0"
QString title(const QString &kind, const Release &release, const QString &running)
{
    // With 1.17.0 running, 1.18.0 is "Newer Editor 1.18.0", 1.17.0 is "Current Editor 1.17.0" and
    // 1.16.0 just "Editor 1.16.0".
    const char *const prefix = isNewer(release, running)    ? "Newer "
                               : running == release.version ? "Current "
                                                            : "";
    return prefix + kind + ' ' + release.version;
}

QString section(const QString &title, const Release &release)
{
    if (release.text.isEmpty())
        return {};
    QString text = "### " + title + "\n\n" + release.text + "\n\n";
    if (!release.discussionUrl.isEmpty())
        text += "[Discussion](" + release.discussionUrl + ")\n\n";
    return text;
}

} // namespace

bool ChangeLog::hasNewerEditor() const
{
    return std::ranges::any_of(
        entries, [this](const NewsEntry &entry) { return isNewer(entry.editor, editorVersion); });
}

bool ChangeLog::hasNewerFirmware() const
{
    return std::ranges::any_of(entries, [this](const NewsEntry &entry) {
        return isNewer(entry.firmware, firmwareVersion);
    });
}

QString ChangeLog::markdown(bool showsEditor, bool showsFirmware) const
{
    QString text;
    for (const auto &[date, editor, firmware] : entries) {
        const bool hasEditor = showsEditor && !editor.version.isEmpty();
        const bool hasFirmware = showsFirmware && !firmware.version.isEmpty();
        if (!hasEditor && !hasFirmware)
            continue;
        const QString editorTitle = title("Editor", editor, editorVersion);
        const QString firmwareTitle = title("Firmware", firmware, firmwareVersion);
        text += '#' + date + "\n\n";
        // Firmware without a text of its own shares the editor's: one section gets both titles,
        // even if only firmware is asked for. The firmware section below then comes out empty, so
        // nothing appears twice.
        if (!firmware.version.isEmpty() && firmware.text.isEmpty())
            text += section(editorTitle + " & " + firmwareTitle, editor);
        else if (hasEditor)
            text += section(editorTitle, editor);
        if (hasFirmware)
            text += section(firmwareTitle, firmware);
    }
    return text;
}
