#include "sharing/shared_presets.h"

#include "base/message_boxes.h"
#include "base/pages.h"
#include "base/usage.h"
#include "core/http.h"
#include "sharing/presentation.h"
#include "sharing/preset_drag_data.h"
#include "views/commands.h"

#include <QDesktopServices>
#include <QGuiApplication>
#include <QTimer>

namespace {

constexpr char descriptionPage[] =
    R"(<html><head><link rel="stylesheet" type="text/css" href="zxi:///style"></head><body>)"
    R"(%1<h2>%2</h2><p class="patch-meta"><span>%3</span></p><p>%4</p></body></html>)";

QImage smallArtwork(const QImage &image)
{
    if (image.isNull())
        return {};
    constexpr int gap = 24; // to the text: Qt gives a floating picture no margin
    QImage small = image.scaled(400, 240, Qt::KeepAspectRatio, Qt::SmoothTransformation)
                       .convertToFormat(QImage::Format_ARGB32);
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
    // Later, so that the list's next task does not wait for the preview to close.
    connect(m_browser, &PresetgardenBrowser::patchDownloaded, this,
            [this](const PresetDownload &download) {
                QTimer::singleShot(0, this, [this, download] {
                    insertSharedPreset(download, -1, Source::Activated);
                });
            });
}

SharedPresets::~SharedPresets() { m_browser->model().endTasks(); }

void SharedPresets::addCommands(Commands &commands)
{
    const auto share = [] { QDesktopServices::openUrl(makerPageUrl("/zentrix/share-preset/")); };
    const Commands::Command entry{"actionUploadSharedPreset", tr("S&hare Preset..."), "", share};
    const Commands::Command separator;
    commands.add(commands.menu("menu_File"), std::vector{entry, separator}, "actionExit");
}

// Inserts from the event loop, when the drag is over. During the download an AI client or the
// device may take the row away; then the preset is appended.
void SharedPresets::onPresetDropped(const QModelIndex &row, const QMimeData *data)
{
    const auto *const preset = qobject_cast<const PresetgardenFileMimeData *>(data);
    if (!preset)
        return;
    const auto insert = [this, row = QPersistentModelIndex(row), download = preset->download()] {
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        download->wait();
        QGuiApplication::restoreOverrideCursor();
        insertSharedPreset(*download, row.row(), Source::Dropped);
    };
    QTimer::singleShot(0, this, insert);
}

void SharedPresets::insertSharedPreset(const PresetDownload &download, int row, Source source)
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
    const InsertResult result =
        m_inserter.insertPresetFrom(patch.title, row, download.data, describe(download));
    if (result == InsertResult::NothingLoaded)
        return;
    usage["r"] = static_cast<int>(result);
    recordUsage("pg_patch_imported", usage);
}
