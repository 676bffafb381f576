#pragma once

#include "base/usage.h"

#include <QJsonDocument>
#include <QStringList>

// Collects the usage events that are recorded while it lives.
class RecordedUsage
{
public:
    RecordedUsage()
    {
        setUsageRecorder([this](const QString &name, const QVariantMap &properties) {
            m_events.append({name, properties});
        });
    }
    ~RecordedUsage() { setUsageRecorder({}); }

    // The properties of each event with this name, oldest first.
    QList<QVariantMap> named(const QString &name) const
    {
        QList<QVariantMap> found;
        for (const auto &[eventName, properties] : m_events) {
            if (eventName == name)
                found.append(properties);
        }
        return found;
    }
    // The same as compact JSON, a line for each event.
    QString json(const QString &name) const
    {
        QStringList lines;
        for (const QVariantMap &properties : named(name))
            lines << QJsonDocument::fromVariant(properties).toJson(QJsonDocument::Compact);
        return lines.join('\n');
    }

private:
    Q_DISABLE_COPY(RecordedUsage)

    QList<std::pair<QString, QVariantMap>> m_events;
};
