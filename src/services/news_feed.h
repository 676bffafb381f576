#pragma once

#include "services/public_key.h"

#include <QDateTime>

#include <optional>
#include <vector>

// The one document in which the maker publishes the latest versions, the change log and an
// announcement.

// The latest release of the editor or of the firmware. All empty where the feed names none.
struct online_version_t {
    QString version;
    bool important = false;
    QString url, sha256; // of its file; the digest in hexadecimal

    // An important release is offered to every other version, also to a newer one.
    bool isUpdateFor(const QString &installed) const;
};

struct FeedVersionInfo {
    quint32 wversion = 0; // the revision of the feed itself
    online_version_t editor, firmware;
};

// An announcement for a limited time.
struct NewsMessage {
    int version = -1;
    QDateTime start, end;
    QString contents; // HTML
    QString title;

    bool isActive() const;
};

// What was released on one day.
struct NewsEntry {
    struct Release {
        QString version; // empty: there was none of this kind
        QString text;    // Markdown; a firmware without one shares the editor's
        QString discussionUrl;
    };

    QString date;
    Release editor, firmware;
};

struct NewsFeed {
    FeedVersionInfo latest;
    NewsMessage message;
    std::vector<NewsEntry> entries; // in the feed's order
};

// The feed that is built in names no editor, which the schema asks for.
enum class FeedCheck { SignatureAndSchema, SignatureOnly };

// Nothing for a text that fails the check, or is of a format that this editor does not know.
std::optional<NewsFeed> parseSignedNewsFeed(const QByteArray &text, const PublicKey &key,
                                            FeedCheck check);

// Compares the numbers between the dots. What is missing, or is no number, counts as 0.
bool isVersionOlder(const QString &a, const QString &b);
