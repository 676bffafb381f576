#pragma once

#include "sharing/result_code.h"

#include <chrono>
#include <optional>
#include <stop_token>

namespace presetgarden {

struct Response {
    int status;
    std::optional<quint64> total, totalPages; // of a list, from its paging headers
    QByteArray body;
};

// Where the service is, and what every request carries. Each request opens a connection of its own,
// so copies may be used on any threads.
struct Connection {
    QByteArray origin, userAgent, caBundle;
    std::chrono::milliseconds timeLimit = std::chrono::seconds(60); // of a request, with redirects

    // Blocks. None when no answer came, or one too large or too slow to be meant, or as soon as
    // another thread asks to stop.
    std::optional<Response> get(const QByteArray &target, const std::stop_token &stop) const;
    // An answer with status 200 and both paging headers.
    Answer<Response> getList(const QByteArray &target, const std::stop_token &stop) const;
};

} // namespace presetgarden
