/*
 * Hands out a shared preset's data by format while its download may still be running. The image
 * and thumbnail are returned at once; the file, result code and patch record first pass through
 * completed(), which blocks until the download is done. A target can read formats() without
 * waiting.
 */
#include "sharing/presetgarden_file_mime_data.h"

namespace {

constexpr char resultFormat[] = "application/x-zentrix-online-result",
               imageFormat[] = "application/x-zentrix-online-image",
               thumbnailFormat[] = "application/x-zentrix-online-thumbnail",
               patchFormat[] = "application/x-zentrix-online-patch";

// Takes the pointer by value: the drag and its data may be deleted during the wait.
SharedDownload completed(SharedDownload download)
{
    download->wait();
    return download;
}

} // namespace

PresetgardenFileMimeData::PresetgardenFileMimeData(SharedDownload download, QPixmap thumbnail)
    : m_download(std::move(download)), m_thumbnail(std::move(thumbnail))
{}

QStringList PresetgardenFileMimeData::formats() const
{
    return QStringList{drag::sharedPresetFormat, resultFormat, imageFormat, thumbnailFormat,
                       patchFormat} +
           QMimeData::formats();
}

QVariant PresetgardenFileMimeData::retrieveData(const QString &format, QVariant::Type type) const
{
    if (format == imageFormat)
        return m_download->image;
    if (format == thumbnailFormat)
        return m_thumbnail;
    // The wait may outlive this object, so no member is touched after it. The returned pointer
    // keeps the download alive until the value is copied.
    if (format == drag::sharedPresetFormat)
        return completed(m_download)->data;
    if (format == resultFormat)
        return completed(m_download)->code;
    if (format == patchFormat)
        return QVariant::fromValue(completed(m_download)->patch);
    return QMimeData::retrieveData(format, type);
}
