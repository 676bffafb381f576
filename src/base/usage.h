#pragma once

#include <QString>
#include <QVariantMap>

#include <functional>

// Usage events: small named records of what the user or the editor did, each written where its
// data is. GUI thread only.

// The keys are one to five letters; the values are numbers, bools, texts, QVariantLists and
// QVariantMaps. Without a recorder nothing happens.
void recordUsage(const QString &name, const QVariantMap &properties = {});

using UsageRecorder = std::function<void(const QString &name, const QVariantMap &properties)>;
void setUsageRecorder(UsageRecorder recorder);

// What an event carries in place of a text that identifies somebody, such as a serial number:
// its SHA-256 digest in 43 characters.
QString hashedId(const QString &text);
