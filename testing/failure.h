#pragma once

#include "core/result.h"

// Why something failed, in a form to compare: empty after a success.
template <typename Value> QString failure(const Result<Value> &result)
{
    return result ? QString() : result.error();
}
