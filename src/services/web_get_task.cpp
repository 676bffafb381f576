#include "services/web_get_task.h"

#include "product.h"

#include <QEventLoop>
#include <QLocale>
#include <QScopedValueRollback>
#include <QThreadPool>

#include <httplib.h>

namespace {

constexpr int forbidden = 403;

bool isSuccess(const httplib::Response &response) { return response.status / 100 == 2; }

QByteArray header(const httplib::Response &response, const char *name)
{
    return QByteArray::fromStdString(response.get_header_value(name));
}

// The host of the catalog refuses a request now and then by chance. A refusal that would be
// repeated names a time to wait, or a rate limit that is used up.
bool isWorthRetrying(const httplib::Result &result)
{
    return result && result->status == forbidden && !result->has_header("Retry-After") &&
           header(*result, "X-RateLimit-Remaining") != "0";
}

// The part of a task that runs on the pool thread. It may outlive the task.
class Transfer
{
public:
    Transfer(WebRequest request, const HttpLimits &limits, std::stop_token stop,
             QFutureInterface<WebResponse> download)
        : m_request(std::move(request)), m_limits(limits), m_stop(std::move(stop)),
          m_download(std::move(download))
    {}

    void run()
    {
        m_response.status = fetch();
        m_download.reportFinished(&m_response);
    }

private:
    int fetch()
    {
        httplib::Result result = get();
        if (m_request.catalogDownload && isWorthRetrying(result))
            result = get();
        if (m_response.notModified)
            return WebResponse::Success;
        if (!result)
            return static_cast<int>(result.error());
        if (!isSuccess(*result))
            return result->status;
        m_response.body = QByteArray::fromStdString(result->body);
        return WebResponse::Success;
    }

    httplib::Result get()
    {
        httplib::Request request;
        request.set_header("Accept-Encoding", "gzip, deflate");
        if (m_request.catalogDownload)
            request.set_header("Cache-Control", "no-cache");
        request.response_handler = std::bind_front(&Transfer::onResponse, this);
        request.progress = std::bind_front(&Transfer::onProgress, this);

        httplib::Result result = httpGet(
            m_request.url.toEncoded(), request, m_limits,
            {.userAgent = makeUserAgent(product::editorName, product::version, product::maker),
             .readTimeout = std::chrono::seconds(15),
             .stop = m_stop});
        if (m_request.catalogDownload && result && result->status == forbidden)
            logRefusal(*result);
        return result;
    }

    // These two say whether the transfer goes on.
    bool onResponse(const httplib::Response &response)
    {
        m_isBodyWanted = isSuccess(response);
        if (m_isBodyWanted) {
            const QDateTime modified = parseHttpDate(header(response, "Last-Modified"));
            m_response.lastModified = modified;
            m_response.notModified = m_request.modifiedSince.isValid() && modified.isValid() &&
                                     m_request.modifiedSince >= modified;
        }
        return !m_response.notModified;
    }

    bool onProgress(quint64 received, quint64 total)
    {
        if (m_isBodyWanted && total != 0) {
            if (m_download.progressMaximum() == 0)
                m_download.setProgressRange(0, static_cast<int>(total));
            m_download.setProgressValue(static_cast<int>(received));
        }
        return true;
    }

    // Logs the ids by which the support of the hosting service finds a request.
    void logRefusal(const httplib::Response &response) const
    {
        const auto value = [&response](const char *name) {
            return header(response, name).left(128);
        };
        qWarning() << "Catalog download HTTP 403 from"
                   << QUrl(QString::fromStdString(response.location)).host() << "request ID"
                   << value("X-GitHub-Request-Id") << "storage request ID"
                   << value("X-Ms-Request-Id") << "storage error" << value("X-Ms-Error-Code");
    }

    const WebRequest m_request;
    const HttpLimits m_limits;
    const std::stop_token m_stop;
    QFutureInterface<WebResponse> m_download;
    WebResponse m_response;
    bool m_isBodyWanted = false;
};

} // namespace

QDateTime parseHttpDate(const QByteArray &text)
{
    // Date and time are parsed apart. Together Qt takes them for a local time, which may not exist:
    // daylight saving skips an hour.
    const QString value = QString::fromLatin1(text);
    const int dateLength = qstrlen("Sun, 06 Nov 1994");
    const QDate date = QLocale::c().toDate(value.left(dateLength), "ddd, dd MMM yyyy");
    const QTime time = QLocale::c().toTime(value.mid(dateLength), " HH:mm:ss 'GMT'");
    return date.isValid() && time.isValid() ? QDateTime(date, time, Qt::UTC) : QDateTime();
}

WebGetTask::WebGetTask(WebRequest request) : m_request(std::move(request)) {}

std::optional<WebResponse> WebGetTask::run(const HttpLimits &limits)
{
    using Watcher = QFutureWatcher<WebResponse>;
    QEventLoop loop;
    Watcher watcher;
    connect(&watcher, &Watcher::finished, this, &WebGetTask::finished);
    connect(&watcher, &Watcher::finished, &loop, &QEventLoop::quit);
    connect(&watcher, &Watcher::canceled, &loop, &QEventLoop::quit);
    connect(&watcher, &Watcher::progressRangeChanged, this, &WebGetTask::reportSize);
    connect(&watcher, &Watcher::progressValueChanged, this, &WebGetTask::reportProgress);
    if (m_download.isCanceled())
        return {};

    m_download.reportStarted();
    watcher.setFuture(m_download.future());
    QThreadPool::globalInstance()->start(
        [transfer = Transfer(m_request, limits, m_transfer.get_token(), m_download)]() mutable {
            transfer.run();
        });
    loop.exec();
    if (!m_download.isFinished()) // the loop ends with the program, too
        cancel();
    return m_download.isCanceled() ? std::nullopt : std::optional(watcher.result());
}

void WebGetTask::cancel()
{
    m_download.cancel();
    m_transfer.request_stop();
}

void WebGetTask::reportSize(int, int maximum)
{
    if (maximum == 0)
        return;
    emit progressMaximumChanged(maximum);
    reportProgress(0);
}

void WebGetTask::reportProgress(int received)
{
    // A modal progress dialog handles events when it is given a value, and so comes back here.
    if (m_isReporting || m_download.progressMaximum() == 0)
        return;
    const QScopedValueRollback reporting(m_isReporting, true);
    emit progressChanged(received);
}
