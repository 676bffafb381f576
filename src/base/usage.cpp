/*
 * Hands usage events to the one recorder that is set, and makes digests of identifying texts.
 */
#include "base/usage.h"

#include <QCryptographicHash>

namespace {

UsageRecorder usageRecorder;

} // namespace

void recordUsage(const QString &name, const QVariantMap &properties)
{
    // Calling an empty std::function would throw.
    if (usageRecorder)
        usageRecorder(name, properties);
}

void setUsageRecorder(UsageRecorder recorder) { usageRecorder = std::move(recorder); }

QString hashedId(const QString &text)
{
    // The 32 bytes of the digest make 44 Base64 characters, of which the last is padding and is
    // left out.
    const QByteArray digest = QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Sha256);
    return digest.toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
}
