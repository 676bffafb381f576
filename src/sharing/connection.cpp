/*
 * Fetches a target below the service's origin and hands back the status, the paging numbers and
 * the body. get() passes on whatever status came, a 404 as well as a 200; getList() narrows that
 * down to a usable list page and turns the rest into an error code.
 */
#include "sharing/connection.h"

#include "sharing/formats.h"

#include <httplib.h>

namespace presetgarden {

namespace {

std::optional<quint64> readHeaderNumber(const httplib::Response &response, const char *name)
{
    if (!response.has_header(name))
        return {};
    // Only a missing header gives none. One that is there but begins with no digit counts as 0,
    // and getList() accepts it.
    return parseUnsignedPrefix(response.get_header_value(name).c_str());
}

} // namespace

std::optional<Response> Connection::get(const QByteArray &target, const HttpLimits &limits,
                                        const std::stop_token &stop) const
{
    httplib::Request request;
    request.set_header("Accept-Encoding", "gzip, deflate");
    const httplib::Result answer =
        httpGet(origin + target, request, limits,
                {.userAgent = userAgent, .caBundle = caBundle, .stop = stop});
    if (!answer)
        return {};
    return Response{answer->status, readHeaderNumber(*answer, "X-WP-Total"),
                    readHeaderNumber(*answer, "X-WP-TotalPages"),
                    QByteArray::fromStdString(answer->body)};
}

Answer<Response> Connection::getList(const QByteArray &target, const HttpLimits &limits,
                                     const std::stop_token &stop) const
{
    const std::optional<Response> response = get(target, limits, stop);
    if (!response || response->status != 200 || !response->total || !response->totalPages)
        return failed(RESULT_REQUEST_FAILED);
    return *response;
}

} // namespace presetgarden
