#pragma once

#include "sharing/query.h"

#include <QMap>

namespace presetgarden {

// The way to the sharing service. It is a value: a worker gets a copy. What takes a stop token
// blocks until the service has answered or another thread asks to stop.
class Client
{
public:
    // `origin`: the service's "https://host". The rest tells the service who asks.
    Client(const QByteArray &origin, const QByteArray &application, const Version &version,
           const QByteArray &vendor);

    // Loads the service's lists, once. Without a bundle the system's certificates are trusted.
    Answer<> init(const QByteArray &caBundlePath, const std::stop_token &stop = {});
    qint32 platformId(const QString &name) const; // 0: unknown

    Query query(const QueryParams &params) const { return {m_connection, params}; }
    Answer<PatchExtended> fetchPatch(const Patch &listed, const std::stop_token &stop = {}) const;
    // Only from the service itself.
    Answer<QByteArray> download(const QByteArray &url, const std::stop_token &stop = {}) const;

private:
    Answer<QVector<Taxonomy>> fetchTaxonomy(const QByteArray &list,
                                            const std::stop_token &stop) const;

    Connection m_connection;
    QMap<QByteArray, QVector<Taxonomy>> m_lists; // by name; all of them or none
};

} // namespace presetgarden
