#pragma once

#include "services/news_feed.h"

// The entries of a feed, as they look to somebody who runs certain versions.
struct ChangeLog {
    std::vector<NewsEntry> entries;
    QString editorVersion;
    QString firmwareVersion; // empty without a device

    bool hasNewerEditor() const;
    bool hasNewerFirmware() const;

    // What is about both kinds is shown with either.
    QString markdown(bool showsEditor, bool showsFirmware) const;
};
