#pragma once

#include <QSettings>

#include <memory>

// The settings file of the application.
std::shared_ptr<QSettings> createSettings();

// Changes nothing when the disk has no room for it.
void storeSetting(const char *key, const QVariant &value);

// One entry of that file, and what holds until somebody sets it:
// `constexpr Setting<int> zoom{"zoom", 100};`
template <typename T> struct Setting {
    const char *key;
    T fallback{};

    T value() const
    {
        return createSettings()->value(key, QVariant::fromValue(fallback)).template value<T>();
    }
    // A change is on the disk when this returns, which takes a while; what holds already is not
    // written again.
    void set(const T &wanted) const
    {
        if (wanted != value())
            storeSetting(key, QVariant::fromValue(wanted));
    }
};

// Whether the editor may do by itself what this switch is for. Not where the settings can't be
// read: the user may have forbidden it.
bool isAllowed(const Setting<bool> &permission);
