#pragma once

#include "model/document/pipe_drag.h"
#include "sharing/preset_download.h"

#include <QPixmap>

// What the drag of a shared preset carries. The drag starts while the preset is still being
// downloaded: whoever asks for the file, the result or the record waits for that.
class PresetgardenFileMimeData final : public SharedPresetData
{
    Q_OBJECT

public:
    PresetgardenFileMimeData(SharedDownload download, QPixmap thumbnail);

    SharedDownload download() const { return m_download; } // outlives the drag

    QStringList formats() const override;
    QVariant retrieveData(const QString &format, QVariant::Type type) const override;

private:
    const SharedDownload m_download;
    const QPixmap m_thumbnail;
};
