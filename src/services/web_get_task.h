#pragma once

#include <QDateTime>
#include <QFutureWatcher>
#include <QUrl>

struct WebRequest {
    QUrl url;
    qint64 maxSize = 0;           // of the body; 0: any
    QDateTime modifiedSince = {}; // when valid, only a newer file is downloaded
    bool catalogDownload = false; // goes past caches, and asks once more after a 403
};

struct WebResponse {
    // Other numbers below 100 are errors of the HTTP library; from 100 on, the server's status.
    enum Status { Success = 0, Cancelled = 7 };

    int status = Success; // a body above the largest size counts as cancelled
    QByteArray body = {};
    QDateTime lastModified = {};
    bool notModified = false; // a success without a body
};

// One HTTP or HTTPS GET, done on a pool thread while the thread that asks handles its events.
class WebGetTask : public QObject
{
    Q_OBJECT

public:
    explicit WebGetTask(WebRequest request);

    // Returns when the download is over. Only once for each task.
    WebResponse run();
    // run() returns at once; the transfer ends by itself and reports to nobody.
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
    bool m_isReporting = false;
};
