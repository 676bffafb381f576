#include "services/web_get_task.h"

#include "catalog/database_files.h"
#include "core/http.h"
#include "product.h"

#include <QEventLoop>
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
    Transfer(WebRequest request, QFutureInterface<WebResponse> download)
        : m_request(std::move(request)), m_download(std::move(download))
    {}

    void run()
    {
        m_response.status = fetch();
        if (m_response.status != WebResponse::Success)
            m_response.body.clear();
        m_download.reportFinished(&m_response);
    }

private:
    int fetch()
    {
        if (m_download.isCanceled())
            return WebResponse::Cancelled;

        httplib::Result result = get();
        if (m_request.catalogDownload && isWorthRetrying(result) && !m_download.isCanceled())
            result = get();
        if (m_response.notModified)
            return WebResponse::Success;
        if (!result)
            return static_cast<int>(result.error());
        return isSuccess(*result) ? WebResponse::Success : result->status;
    }

    httplib::Result get()
    {
        httplib::Request request;
        request.set_header("Accept-Encoding", "gzip, deflate");
        if (m_request.catalogDownload)
            request.set_header("Cache-Control", "no-cache");
        request.response_handler = std::bind_front(&Transfer::onResponse, this);
        request.content_receiver = [this](const char *bytes, std::size_t size, auto...) {
            return onContent(bytes, size);
        };
        request.progress = std::bind_front(&Transfer::onProgress, this);

        HttpClientOptions options;
        options.userAgent = makeUserAgent("Zentrix Editor", product::version, "Vornik");
        if (m_request.maxSize != 0)
            options.readTimeout = std::chrono::seconds(15);
        httplib::Result result = httpGet(m_request.url.toEncoded(), request, options);
        if (m_request.catalogDownload && result && result->status == forbidden)
            logRefusal(*result);
        return result;
    }

    // These three say whether the transfer goes on.
    bool onResponse(const httplib::Response &response)
    {
        m_response.body.clear();
        m_isBodyWanted = isSuccess(response);
        if (m_isBodyWanted) {
            const QDateTime modified = parseHttpDate(header(response, "Last-Modified"));
            m_response.lastModified = modified;
            m_response.notModified = m_request.modifiedSince.isValid() && modified.isValid() &&
                                     m_request.modifiedSince >= modified;
        }
        return !m_download.isCanceled() && !m_response.notModified;
    }

    bool onContent(const char *bytes, std::size_t size)
    {
        if (!mayReceive(m_response.body.size() + size))
            return false;
        m_response.body.append(bytes, static_cast<int>(size));
        return true;
    }

    bool onProgress(quint64 received, quint64 total)
    {
        if (!mayReceive(total))
            return false;
        if (m_isBodyWanted && total != 0) {
            if (m_download.progressMaximum() == 0)
                m_download.setProgressRange(0, static_cast<int>(total));
            m_download.setProgressValue(static_cast<int>(received));
        }
        return true;
    }

    bool mayReceive(quint64 size) const
    {
        const quint64 limit = m_request.maxSize != 0 ? m_request.maxSize : INT_MAX;
        return !m_download.isCanceled() && size <= limit;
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
    QFutureInterface<WebResponse> m_download;
    WebResponse m_response;
    bool m_isBodyWanted = false;
};

} // namespace

WebGetTask::WebGetTask(WebRequest request) : m_request(std::move(request)) {}

WebResponse WebGetTask::run()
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
        return {WebResponse::Cancelled};

    m_download.reportStarted();
    watcher.setFuture(m_download.future());
    QThreadPool::globalInstance()->start(
        [transfer = Transfer(m_request, m_download)]() mutable { transfer.run(); });
    loop.exec();
    if (!m_download.isFinished()) // the loop ends with the program, too
        cancel();
    return m_download.isCanceled() ? WebResponse{WebResponse::Cancelled} : watcher.result();
}

void WebGetTask::cancel() { m_download.cancel(); }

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
