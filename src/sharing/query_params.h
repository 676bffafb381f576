#pragma once

#include "sharing/formats.h"

namespace presetgarden {

// Which presets a query asks for, and in which order. What is not set is left out of the request.
struct QueryParams {
    std::optional<quint64> perPage, offset;
    std::optional<QString> search;
    std::optional<Timestamp> before, after; // 0: no limit
    std::optional<Order> order;
    std::optional<SortKey> orderBy;
    std::optional<QStringList> slug;
    std::optional<IdList> include, exclude, author, authorExclude, categories, categoriesExclude,
        platforms, platformsExclude, states, statesExclude, tags, tagsExclude;

    bool operator==(const QueryParams &) const = default;

    // The same values as the keys of a query string, numbered from 0 in the order of a request.
    static QByteArray keyName(int id);        // empty: no such key
    static int keyId(const QByteArray &name); // -1: no such key, or one of the two for tags
    QByteArray valueText(int id) const;       // empty while the key is not set
    bool setFromText(int id, const QByteArray &text);
};

QByteArray patchListPath(QueryParams params);
QByteArray patchPath(qint32 id);

} // namespace presetgarden
