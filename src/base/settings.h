#pragma once

#include <QSettings>

#include <memory>

// The settings file of the application.
std::shared_ptr<QSettings> createSettings();

// One entry of that file, and what holds until somebody sets it:
// `constexpr Setting<int> zoom{"zoom", 100};`
template <typename T> struct Setting {
    const char *key;
    T fallback{};

    T value() const
    {
        return createSettings()->value(key, QVariant::fromValue(fallback)).template value<T>();
    }
    void set(const T &value) const { createSettings()->setValue(key, QVariant::fromValue(value)); }
};
