#pragma once

#include "sharing/connection.h"
#include "sharing/query_params.h"
#include "sharing/records.h"

namespace presetgarden {

// Walks through the pages of one search. It is a value: a worker advances a copy and hands it back.
class Query
{
public:
    Query() = default; // asks for nothing
    Query(Connection connection, const QueryParams &params);

    bool isValid() const { return !m_listPath.isEmpty(); }
    // Blocks. No patches once all pages are fetched; after a failure the same page comes next.
    Answer<QVector<Patch>> fetchNext(const std::stop_token &stop = {});

    // As of the last answer.
    quint64 total() const { return m_total; }
    bool hasMore() const { return m_page <= m_totalPages; }
    bool isLastPage() const { return !isValid() || m_page == m_totalPages; }

private:
    Connection m_connection;
    QByteArray m_listPath;
    quint64 m_page = 1; // the next one to fetch
    quint64 m_totalPages = 0, m_total = 0;
};

} // namespace presetgarden
