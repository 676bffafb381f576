/*
 * Answers the sign-in and account requests of a loopback HTTP server. serve() turns each request
 * into a Request, and while the service is online it logs it and takes the reply from a refusal
 * set for the route or else from answer(), which picks a handler by method and path. An edit set
 * for the route may change that reply before write() sends it. Server handlers and the public
 * methods share the installations, the log and the overrides under m_mutex.
 */
#include "testing/services/account_service.h"

#include <QJsonDocument>

namespace {

QJsonObject bodyOf(const httplib::Request &http)
{
    const std::string type = http.get_header_value("Content-Type");
    // The match is exact, so a type with a charset added is read as a form. JSON that doesn't
    // parse to an object gives an empty one.
    if (type == "application/json")
        return QJsonDocument::fromJson(QByteArray::fromStdString(http.body)).object();
    QJsonObject form;
    // httplib keeps query and form fields together here. Of a repeated name the last value stays.
    for (const auto &[name, value] : http.params)
        form[name.c_str()] = value.c_str();
    return form;
}

void write(const AccountService::Reply &reply, httplib::Response &response)
{
    if (reply.status == 0) {
        // The response announces one byte, but the provider returns false instead of sending it,
        // so httplib ends the connection and the client sees a broken transfer, not an HTTP error.
        response.set_content_provider(1, "text/plain",
                                      [](size_t, size_t, auto &) { return false; });
        return;
    }
    response.status = reply.status;
    if (reply.retryAfter != 0)
        response.set_header("Retry-After", std::to_string(reply.retryAfter));
    if (!reply.location.isEmpty())
        response.set_header("Location", reply.location.toStdString());
    if (!reply.body.isEmpty())
        response.set_content(QJsonDocument(reply.body).toJson().toStdString(), "application/json");
}

} // namespace

AccountService::AccountService(int port, LoopbackServer::Security security) : m_server(security)
{
    // Both handlers are in place before start(), so no request can come in without one. The
    // explicit Handler type selects among the overloads of Post.
    const auto handler = std::bind_front(&AccountService::serve, this);
    m_server->Get(".*", handler).Post(".*", httplib::Server::Handler(handler));
    m_server.start(port);
}

void AccountService::serve(const httplib::Request &http, httplib::Response &response)
{
    const QString path = http.path.c_str();
    // For "/zentrix/box/v1/authorizations/abc/cancel" the route is "cancel" and the target "abc".
    // The token is empty if the header has no "Bearer " in it.
    const Request request{
        .route = path.section('/', -1),
        .target = path.section('/', -2, -2),
        .method = http.method.c_str(),
        .url = origin() + http.target.c_str(),
        .bearerToken =
            QString(http.get_header_value("Authorization").c_str()).section("Bearer ", 1),
        .proof = http.get_header_value("Zentrix-Installation-Proof").c_str(),
        .bytes = QByteArray::fromStdString(http.body),
        .body = bodyOf(http),
    };
    // Comes before the log and the handlers, so a request made while offline leaves no trace.
    if (!isOnline)
        return write({0}, response);

    // Held while answer() runs. The mutex isn't recursive, so handlers must not call the public
    // methods that lock it.
    std::unique_lock lock(m_mutex);
    m_requests += request;
    Reply reply = m_refusals.contains(request.route) ? m_refusals[request.route] : answer(request);
    // Copied under the lock but run without it, so an edit may wait or call those methods while
    // other requests go on. It runs on the reply of a refused route too.
    const auto edit = m_edits.value(request.route);
    lock.unlock();
    if (edit)
        edit(reply);
    write(reply, response);
}

AccountService::Reply AccountService::answer(const Request &request)
{
    // Built with the request's own target, so the table below matches whatever id the path
    // carries; the handler has to look the id up.
    const QString box = "/zentrix/box/v1/",
                  authorization = box + "authorizations/" + request.target;
    const QMap<QString, Reply (AccountService::*)(const Request &)> handlers{
        {"GET /.well-known/openid-configuration", &AccountService::discovery          },
        {"GET /jwks",                             &AccountService::keySet             },
        {"POST /token",                           &AccountService::token              },
        {"GET /userinfo",                         &AccountService::userinfo           },
        {"POST " + box + "authorizations",        &AccountService::createAuthorization},
        {"GET " + authorization + "/browser",     &AccountService::browserPage        },
        {"POST " + authorization + "/cancel",     &AccountService::logout             },
        {"POST " + box + "logout",                &AccountService::logout             },
    };
    // The URL keeps its query, so "GET /jwks?x=1" matches no entry and ends as a 404.
    const QString line = request.method + ' ' + request.url.mid(origin().size());
    if (handlers.contains(line))
        return (this->*handlers[line])(request);
    // Must follow the table, which holds the POST routes under this prefix that don't go to
    // answerInstallation().
    if (line.startsWith("POST " + box))
        return answerInstallation(request);
    return line == "GET /result" ? Reply() : refusal(404, "not_found");
}

AccountService::Installation *AccountService::find(QString Installation::*member,
                                                   const QJsonValue &value)
{
    // The member pointer is the projection, so one search serves each QString field. An empty or
    // non-string value finds nothing; otherwise it would match fields not filled in yet, such as
    // refreshToken before the code is used. The result points into m_installations and is for use
    // under the lock.
    const auto found = std::ranges::find(m_installations, value.toString(), member);
    return found == m_installations.end() || value.toString().isEmpty() ? nullptr : &*found;
}

void AccountService::setUserName(const QString &name)
{
    const std::lock_guard lock(m_mutex);
    m_userName = name;
}

void AccountService::refuse(const QString &route, int status, const QString &code, int retryAfter)
{
    const std::lock_guard lock(m_mutex);
    // Without a code the reply has no body, and status 0 breaks the connection. A second call for
    // the route replaces the first.
    m_refusals[route] = code.isEmpty() ? Reply{status} : refusal(status, code);
    m_refusals[route].retryAfter = retryAfter;
}

void AccountService::intercept(const QString &route, const std::function<void(Reply &)> &edit)
{
    const std::lock_guard lock(m_mutex);
    m_edits[route] = edit;
}

void AccountService::restore(const QString &route)
{
    const std::lock_guard lock(m_mutex);
    m_refusals.remove(route);
    m_edits.remove(route);
}

QStringList AccountService::routes() const
{
    const std::lock_guard lock(m_mutex);
    QStringList routes;
    for (const Request &request : m_requests)
        routes += request.route;
    return routes;
}

QList<QJsonObject> AccountService::requests(const QString &route) const
{
    const std::lock_guard lock(m_mutex);
    QList<QJsonObject> bodies;
    for (const Request &request : m_requests) {
        if (request.route == route)
            bodies += request.body;
    }
    return bodies;
}

void AccountService::forgetRequests()
{
    const std::lock_guard lock(m_mutex);
    m_requests.clear();
}

AccountService::Installation AccountService::installation() const
{
    const std::lock_guard lock(m_mutex);
    // A copy that doesn't follow later changes. Before any sign-in it still has random ids from
    // its initializers, so a filled id proves nothing.
    return m_installations.empty() ? Installation() : m_installations.back();
}

int AccountService::liveInstallations() const
{
    const std::lock_guard lock(m_mutex);
    return int(std::ranges::count_if(
        m_installations, [](const auto &each) { return each.isBound && !each.isRevoked; }));
}

void AccountService::revokeInstallation()
{
    const std::lock_guard lock(m_mutex);
    // Needs an earlier sign-in, as back() of an empty deque is undefined.
    m_installations.back().isRevoked = true;
}

void AccountService::renameInstallation(const QString &name)
{
    const std::lock_guard lock(m_mutex);
    m_installations.back().name = name;
    // Starts at 1, so the first rename here makes it 2 if nothing else raised it.
    ++m_installations.back().nameRevision;
}
