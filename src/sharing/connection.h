#pragma once

#include "core/http.h"
#include "sharing/result_code.h"

#include <optional>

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

    // Blocks. None when no answer came, or one that breaks a limit, or as soon as another thread
    // asks to stop.
    std::optional<Response> get(const QByteArray &target, const HttpLimits &limits,
                                const std::stop_token &stop) const;
    // An answer with status 200 and both paging headers.
    Answer<Response> getList(const QByteArray &target, const HttpLimits &limits,
                             const std::stop_token &stop) const;
};

// For one answer, or for all pages of a list that is wanted whole.
inline HttpLimits usualLimits() { return {16 << 20, std::chrono::seconds(60)}; }

} // namespace presetgarden
