#include "testing/services/collector.h"

#include <QDataStream>
#include <QJsonDocument>

#include <openssl/evp.h>

#include <optional>

namespace {

constexpr int blockSize = 16;

// Empty when it fails.
QJsonObject decryptEvent(const QByteArray &record, const QByteArray &key)
{
    if (key.size() != blockSize || record.size() < 2 * blockSize)
        return {};
    const std::shared_ptr<EVP_CIPHER_CTX> cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    const auto *const vector = reinterpret_cast<const uchar *>(record.data());
    QByteArray text(record.size(), '\0');
    auto *const out = reinterpret_cast<uchar *>(text.data());
    int size = 0, rest = 0;
    EVP_DecryptInit(cipher.get(), EVP_aes_128_cbc(), reinterpret_cast<const uchar *>(key.data()),
                    vector);
    EVP_DecryptUpdate(cipher.get(), out, &size, vector + blockSize, record.size() - blockSize);
    if (!EVP_DecryptFinal(cipher.get(), out + size, &rest))
        return {};
    return QJsonDocument::fromJson(text.left(size + rest)).object();
}

std::optional<Collector::Batch> readBatch(const QByteArray &body, const KeyPair &keys)
{
    Collector::Batch batch;
    batch.size = body.size();
    QByteArray key;
    for (QDataStream stream(body); !stream.atEnd();) {
        quint32 word = 0;
        stream >> word;
        const bool isKey = word >> 31;
        const int length = static_cast<int>(word & 0x7FFFFFFF);
        const QByteArray record = stream.device()->read(std::min(length, body.size()));
        if (isKey)
            key = keys.decrypt(record);
        else
            batch.events << decryptEvent(record, key);
        batch.layout += isKey ? 'K' : 'e';
        if (record.size() != length || batch.events.contains({}))
            return {};
    }
    return batch;
}

} // namespace

Collector::Collector(const KeyPair &keys, LoopbackServer::Security security, int port)
    : m_keys(keys), m_server(security)
{
    m_server->Post("/zentrix/telemetry/v1/", std::bind_front(&Collector::answer, this));
    m_server.start(port);
}

void Collector::answerWith(int status)
{
    const std::lock_guard lock(m_mutex);
    m_status = status;
}

QList<Collector::Batch> Collector::batches()
{
    const std::lock_guard lock(m_mutex);
    return m_batches;
}

QList<QJsonObject> Collector::events()
{
    QList<QJsonObject> events;
    for (const Batch &batch : batches())
        events += batch.events;
    return events;
}

QStringList Collector::eventNames()
{
    QStringList names;
    for (const QJsonObject &event : events())
        names << event["u"].toString();
    return names;
}

void Collector::answer(const httplib::Request &request, httplib::Response &response)
{
    ++m_requestCount;
    const std::lock_guard lock(m_mutex);
    std::optional<Batch> batch = readBatch(QByteArray::fromStdString(request.body), m_keys);
    const bool isBytes = request.get_header_value("Content-Type") == "application/octet-stream";
    response.status = batch && isBytes ? m_status : 400;
    if (response.status != 200)
        return;
    batch->userAgent = QByteArray::fromStdString(request.get_header_value("User-Agent"));
    m_batches << *batch;
}
