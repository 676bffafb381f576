#include "services/telemetry_upload.h"

#include "core/http.h"
#include "product.h"
#include "services/telemetry_queue.h"

#include <QtEndian>

#include <httplib.h>

namespace {

constexpr int maxEvents = 50, maxBodySize = 65535;
constexpr quint32 keyFlag = 0x80000000;

// A length (32 bits, big-endian), then the bytes. Each event belongs to the last key before it.
QByteArray record(const QByteArray &bytes, quint32 flag = 0)
{
    QByteArray length(sizeof(quint32), '\0');
    qToBigEndian<quint32>(bytes.size() | flag, length.data());
    return length + bytes;
}

struct Batch {
    QByteArray body;
    std::vector<qint64> ids;
};

// A row that does not fit waits for a later batch.
Batch makeBatch(const std::vector<TelemetryQueue::Row> &rows)
{
    Batch batch;
    QByteArray latestKey;
    for (const auto &[id, key, event] : rows) {
        const QByteArray records =
            key == latestKey ? record(event) : record(key, keyFlag) + record(event);
        if (key.isEmpty() || event.isEmpty() || batch.body.size() + records.size() > maxBodySize)
            continue;
        batch.body += records;
        batch.ids.push_back(id);
        latestKey = key;
    }
    return batch;
}

bool post(const QByteArray &body, const QByteArray &collector,
          const std::function<bool()> &isInTime)
{
    // Not makeUserAgent(): the collector gets blanks around the slash.
    const QByteArray userAgent = QByteArray("ZentrixEditor / ") + product::version + " ['" +
                                 product::maker + "'] " + product::platform;
    httplib::Request request;
    request.method = "POST";
    request.path = "/zentrix/telemetry/v1/";
    request.set_header("Content-Type", "application/octet-stream");
    request.body = body.toStdString();
    const httplib::Result result = httpSend(collector, request, {1 << 20, std::chrono::minutes(1)},
                                            {.userAgent = userAgent, .maySend = isInTime});
    return result && result->status == 200;
}

} // namespace

bool submitEvents(TelemetryQueue &queue, const QByteArray &collector,
                  const std::function<bool()> &isInTime)
{
    // No transaction stays open meanwhile: another editor may be storing its events.
    const auto rows = queue.oldest(maxEvents);
    if (!rows)
        return false;
    const Batch batch = makeBatch(*rows);
    return batch.ids.empty() || (post(batch.body, collector, isInTime) && queue.remove(batch.ids));
}
