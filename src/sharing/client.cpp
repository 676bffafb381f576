/*
 * Asks a preset sharing service over one stored connection. init() loads four named lists page by
 * page and keeps them for platformId(), which answers 0 until that has worked. fetchPatch() and
 * download() send one request each and turn failures into result codes, without needing the lists.
 */
#include "sharing/client.h"

#include "core/http.h"

namespace presetgarden {

namespace {

QByteArray userAgent(const QByteArray &application, const Version &version,
                     const QByteArray &vendor)
{
    return makeUserAgent(application, formatVersion(version), vendor) +
           " (libpresetgarden: 0.9.0-Release)";
}

QByteArray taxonomyPagePath(const QByteArray &list, quint64 page)
{
    return "/api/alpha/" + list + "/?page=" + QByteArray::number(page) + "&per_page=30";
}

} // namespace

Client::Client(const QByteArray &origin, const QByteArray &application, const Version &version,
               const QByteArray &vendor)
    : m_connection{origin, userAgent(application, version, vendor), {}}
{}

Answer<> Client::init(const QByteArray &caBundlePath, const std::stop_token &stop)
{
    // Set on each call, even when the lists are there already and nothing is loaded.
    m_connection.caBundle = caBundlePath;
    if (!m_lists.isEmpty())
        return {};
    // Collected aside, so that a failure leaves m_lists empty and the next call starts over.
    QMap<QByteArray, QVector<Taxonomy>> lists;
    for (const char *const name : {"categories", "platforms", "states", "licenses"}) {
        const Answer<QVector<Taxonomy>> list = fetchTaxonomy(name, stop);
        if (!list)
            return failed(list.error());
        lists[name] = *list;
    }
    m_lists = lists;
    return {};
}

// The first page tells the totals, and all pages draw on one allowance of bytes. The entries must
// match the total exactly: 65 entries come as 30, 30 and 5.
Answer<QVector<Taxonomy>> Client::fetchTaxonomy(const QByteArray &list,
                                                const std::stop_token &stop) const
{
    HttpLimits limits = usualLimits(); // however many pages there are
    const Answer<Response> first = m_connection.getList(taxonomyPagePath(list, 1), limits, stop);
    if (!first)
        return failed(first.error());
    if (*first->total == 0 || *first->totalPages == 0)
        return failed(RESULT_INVALID);

    QVector<Taxonomy> entries = parseTaxonomyPage(first->body);
    limits.bytes -= first->body.size();
    for (quint64 page = 2; page <= *first->totalPages; ++page) {
        const auto next = m_connection.get(taxonomyPagePath(list, page), limits, stop);
        if (!next || next->status != 200)
            return failed(RESULT_REQUEST_FAILED);
        limits.bytes -= next->body.size();
        const QVector<Taxonomy> more = parseTaxonomyPage(next->body);
        entries += more;
        // If 9 pages are announced for those 65 entries, an empty page 4 ends the loop and the
        // count still matches. Too many entries end it too, and fail below.
        if (more.isEmpty() || quint64(entries.size()) > *first->total)
            break; // however many pages were announced
    }
    if (quint64(entries.size()) != *first->total)
        return failed(RESULT_INVALID);
    return entries;
}

// The name must match exactly, capitals included.
qint32 Client::platformId(const QString &name) const
{
    const QVector<Taxonomy> platforms = m_lists.value("platforms");
    const auto found = std::ranges::find(platforms, name, &Taxonomy::name);
    return found == platforms.end() ? 0 : found->id;
}

Answer<PatchExtended> Client::fetchPatch(const Patch &listed, const std::stop_token &stop) const
{
    const std::optional<Response> response =
        m_connection.get(patchPath(listed.id), usualLimits(), stop);
    if (!response || response->status != 200)
        return failed(RESULT_REQUEST_FAILED);
    return parsePatchDetails(response->body, listed);
}

Answer<QByteArray> Client::download(const QByteArray &url, const std::stop_token &stop) const
{
    const QByteArray ownSite = m_connection.origin + '/'; // in capitals or not
    if (url.left(ownSite.size()).compare(ownSite, Qt::CaseInsensitive) != 0)
        return failed(RESULT_INVALID);
    const auto response =
        m_connection.get(url.mid(m_connection.origin.size()), usualLimits(), stop);
    if (!response)
        return failed(RESULT_NO_RESPONSE);
    if (response->status == 404)
        return failed(RESULT_INVALID);
    if (response->status == 503)
        return failed(RESULT_UNAVAILABLE);
    // Any status from 200 to 299 passes; a redirect that arrives here counts as a failure.
    if (response->status / 100 != 2)
        return failed(RESULT_REQUEST_FAILED);
    return response->body;
}

} // namespace presetgarden
