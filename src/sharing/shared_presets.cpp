/*
 * Carries a preset from the browser pane into the open preset. An activated row and a drop both
 * end in insertWhenPossible(), which asks again by timer until the download is complete and the
 * user is free, and insertSharedPreset() then reports the error or hands the data to the inserter.
 * The waiting timers all hang on m_choices, so replacing that object cancels them together.
 */
#include "sharing/shared_presets.h"

#include "base/editor_window.h"
#include "base/message_boxes.h"
#include "base/pages.h"
#include "base/usage.h"
#include "core/http.h"
#include "sharing/presentation.h"
#include "sharing/presetgarden_file_mime_data.h"
#include "views/commands.h"

#include <QDesktopServices>
#include <QTimer>

namespace {

// The placeholders are the picture's tag or nothing, the title, the byline and the text, in this
// order. Whoever fills them in has to escape them first.
constexpr char descriptionPage[] =
    R"(<html><head><link rel="stylesheet" type="text/css" href="zxi:///style"></head><body>)"
    R"(%1<h2>%2</h2><p class="patch-meta"><span>%3</span></p><p>%4</p></body></html>)";

QImage smallArtwork(const QImage &image)
{
    // describe() takes a null image as the sign to leave out the picture's tag.
    if (image.isNull())
        return {};
    // Counted in image pixels: at the ratio of 2 set below, 24 become 12 on the page.
    constexpr int gap = 24; // to the text: Qt gives a floating picture no margin
    QImage small = image.scaled(largestArtwork, Qt::KeepAspectRatio, Qt::SmoothTransformation)
                       .convertToFormat(QImage::Format_ARGB32);
    // copy() fills what lies outside the source with zeros, which are transparent only because the
    // image was converted to ARGB32 before.
    small = small.copy(small.rect().adjusted(0, 0, gap, 0));
    small.setDevicePixelRatio(2);
    return small;
}

IModelDataProvider::Description describe(const PresetDownload &download)
{
    const presetgarden::PatchExtended &patch = download.patch;
    const QImage image = smallArtwork(download.image);
    const QString byline =
        SharedPresets::tr("by %1, modified: %2").arg(patch.author.name, modifiedText(patch));
    // All four values go into one arg() call, so a "%3" within a title stays as it is. Line breaks
    // are replaced after the escaping, or the <br> itself would be escaped.
    const QString html =
        QString(descriptionPage)
            .arg(image.isNull() ? "" : R"(<img class="patch-image" src="zxi:///image">)",
                 patch.title.toHtmlEscaped(), byline.toHtmlEscaped(),
                 patch.content.toHtmlEscaped().replace('\n', "<br>"));
    return {html, image};
}

} // namespace

SharedPresets::SharedPresets(const QByteArray &origin, const PresetInserter &inserter,
                             QWidget &window)
    : m_window(window), m_inserter(inserter), m_browser(new PresetgardenBrowser(origin, &window))
{
    m_browser->setCaBundlePath(caBundlePath());
    connect(
        m_browser, &PresetgardenBrowser::patchDownloaded, this,
        [this](const PresetDownload &download) {
            // The signal lends its download, so the waiting preset gets a copy. Its row is
            // invalid, which puts the preset at the end.
            insertWhenPossible({std::make_shared<PresetDownload>(download), {}, Source::Activated});
        });
}

SharedPresets::~SharedPresets()
{
    // endTasks() may still handle events, so the timers have to go first, or a preview could open
    // meanwhile.
    forgetChosenPresets();
    m_browser->model().endTasks();
}

void SharedPresets::forgetChosenPresets()
{
    // Destroying the old object drops each timer that has it as context. The new one serves later
    // choices.
    m_choices.emplace();
    m_browser->forgetActivated();
}

void SharedPresets::addCommands(Commands &commands)
{
    const auto share = [] { QDesktopServices::openUrl(makerPageUrl("/zentrix/share-preset/")); };
    const Commands::Command entry{"actionUploadSharedPreset", tr("S&hare Preset..."), "", share};
    const Commands::Command separator;
    commands.add(commands.menu("menu_File"), std::vector{entry, separator}, "actionExit");
}

// Data of another kind fails the cast and is ignored.
void SharedPresets::onPresetDropped(const QModelIndex &row, const QMimeData *data)
{
    const auto *const preset = qobject_cast<const PresetgardenFileMimeData *>(data);
    if (!preset)
        return;
    if (!preset->download()->isComplete)
        emit downloadAwaited();
    insertWhenPossible({preset->download(), row, Source::Dropped});
}

// At the second of two good moments: a dialog that has just closed has not handed over its edits
// yet. The user works on meanwhile, so the row may move, or go.
void SharedPresets::insertWhenPossible(const ChosenPreset &preset, bool wasPossible)
{
    constexpr int interval = 100; // ms
    const bool isPossible = preset.download->isComplete && !isUserOccupied();
    if (!isPossible || !wasPossible) {
        // The copy of the preset keeps its download alive, which the fetching task holds only
        // weakly. A dialog opened during these 100 ms makes the next call pass on false, and the
        // count of good moments starts again.
        QTimer::singleShot(interval, &*m_choices,
                           [this, preset, isPossible] { insertWhenPossible(preset, isPossible); });
    } else if (m_window.isVisible()) { // else it is closed for good
        insertSharedPreset(*preset.download, preset.row, preset.source);
    }
}

void SharedPresets::insertSharedPreset(const PresetDownload &download,
                                       const QPersistentModelIndex &row, Source source)
{
    if (download.code < 0)
        return showError(&m_window,
                         tr("Downloading the preset failed with error %1!").arg(download.code));
    const presetgarden::Patch &patch = download.patch;
    QVariantMap usage{
        {"i", patch.id                   },
        {"t", patch.title                },
        {"u", patch.link                 },
        {"d", source == Source::Activated},
    };
    recordUsage("pg_patch_shown", usage);
    // The second usage record repeats the fields of the first and adds the result, but only if
    // something was loaded.
    const InsertResult result =
        m_inserter.insertPresetFrom(patch.title, row, download.data, describe(download));
    if (result == InsertResult::NothingLoaded)
        return;
    usage["r"] = static_cast<int>(result);
    recordUsage("pg_patch_imported", usage);
}
