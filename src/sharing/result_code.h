#pragma once

#include "core/result.h"

namespace presetgarden {

// How a request ended: 0 or a count when it went well. The user sees the number of a failure.
using result_t = qint32;

inline constexpr result_t RESULT_OK = 0;
inline constexpr result_t RESULT_REQUEST_FAILED = -1; // no answer, a refusal, no paging headers
inline constexpr result_t RESULT_NO_QUERY = -2;
inline constexpr result_t RESULT_INVALID_JSON = -3;
inline constexpr result_t RESULT_INVALID = -4; // data of the wrong shape, a file that is missing
inline constexpr result_t RESULT_NO_RESPONSE = -5; // to a download
inline constexpr result_t RESULT_UNAVAILABLE = -6; // status 503 for a download

template <typename Value = void> using Answer = Result<Value, result_t>;

} // namespace presetgarden
