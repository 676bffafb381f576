/*
 * Fetches the pages of one search in order. The constructor fixes the path with its parameters;
 * fetchNext() appends the page number, takes the totals from the answer and moves on only when the
 * page could be parsed.
 */
#include "sharing/query.h"

namespace presetgarden {

Query::Query(Connection connection, const QueryParams &params)
    : m_connection(std::move(connection)), m_listPath(patchListPath(params))
{}

Answer<QVector<Patch>> Query::fetchNext(const std::stop_token &stop)
{
    if (!isValid())
        return failed(RESULT_NO_QUERY);
    // Zero pages also means that nothing was fetched yet, so the first request must get through.
    if (m_totalPages != 0 && !hasMore())
        return {};

    const Answer<Response> page = m_connection.getList(
        m_listPath + "&page=" + QByteArray::number(m_page), usualLimits(), stop);
    if (!page)
        return failed(page.error());
    // Items without pages, or pages without items, contradict each other: 7 items on 0 pages would
    // end the walk with nothing listed.
    if ((*page->total == 0) != (*page->totalPages == 0))
        return failed(RESULT_INVALID);
    m_total = *page->total;
    m_totalPages = *page->totalPages;

    const Answer<QVector<Patch>> patches = parsePatchPage(page->body);
    if (patches)
        ++m_page;
    return patches;
}

} // namespace presetgarden
