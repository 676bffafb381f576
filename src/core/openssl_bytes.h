#pragma once

#include <QByteArray>

#include <memory>

// Qt's bytes and C++ lifetimes for OpenSSL's calls.

inline const uchar *readable(const QByteArray &bytes)
{
    return reinterpret_cast<const uchar *>(bytes.constData());
}

inline uchar *writable(QByteArray &bytes) { return reinterpret_cast<uchar *>(bytes.data()); }

template <typename Object> using Owned = std::unique_ptr<Object, void (*)(Object *)>;
