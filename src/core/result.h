#pragma once

#include <QString>

#include <tl/expected.hpp>

// A value, or why there is none: a sentence for the user, or a record where a program reads it.
template <typename Value = void, typename Why = QString> using Result = tl::expected<Value, Why>;

// The failing end of a function with a Result: `return failed(tr("..."));`
template <typename Why> auto failed(Why why) { return tl::unexpected<Why>(std::move(why)); }
inline auto failed(const char *sentence) { return failed(QString::fromUtf8(sentence)); }
