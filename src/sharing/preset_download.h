#pragma once

#include "sharing/records.h"

#include <QImage>

#include <memory>

// A shared preset on its way to the user.
struct PresetDownload {
    bool isComplete = false; // until then, there is only the artwork
    presetgarden::result_t code = presetgarden::RESULT_REQUEST_FAILED;
    presetgarden::PatchExtended patch;
    QByteArray data; // of the preset's first file
    QImage image;    // may be null

    // Handles events until the download is complete, but none of the user's: nothing else can be
    // opened meanwhile.
    void wait() const;
};

// Shared by the task that completes the download and whoever waits for it. GUI thread only.
using SharedDownload = std::shared_ptr<PresetDownload>;
