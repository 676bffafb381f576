#pragma once

#include "core/http.h"

#include <QDateTime>
#include <QFutureWatcher>
#include <QUrl>

#include <optional>

struct WebRequest {
    QUrl url;
    QDateTime modifiedSince = {}; // when valid, only a newer file is downloaded
    bool catalogDownload = false; // goes past caches, and asks once more after a 403
};

struct WebResponse {
    static constexpr int Success = 0;

    int status = Success; // below 100 an error of the HTTP library; from there on, the server's
    QByteArray body = {};
    QDateTime lastModified = {};
    bool notModified = false; // a success without a body
};

// The value of an HTTP header such as "Last-Modified"; invalid for anything else.
QDateTime parseHttpDate(const QByteArray &text);

// One HTTP or HTTPS GET, done on a pool thread while the thread that asks handles its events.
class WebGetTask : public QObject
{
    Q_OBJECT

public:
    explicit WebGetTask(WebRequest request);

    // Returns when the download is over, and nothing when it was cancelled. Only once for each
    // task.
    std::optional<WebResponse> run(const HttpLimits &limits);
    // run() returns at once; the transfer ends soon after and reports to nobody.
    void cancel();

signals:
    void finished(); // the transfer has ended; run() returns next
    // In bytes of the body. Neither is sent when the server does not tell the size.
    void progressMaximumChanged(int maximum);
    void progressChanged(int progress);

private:
    void reportSize(int minimum, int maximum);
    void reportProgress(int received);

    const WebRequest m_request;
    QFutureInterface<WebResponse> m_download;
    std::stop_source m_transfer;
    bool m_isReporting = false;
};
