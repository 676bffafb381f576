/*
 * Judges URLs by their parts and reduces them to what the log may show. KnownServices keeps the
 * configured base URLs that qualify, longest path first. To describe a URL, it takes the first
 * base that the URL lies under, matches the rest of the path against a fixed set of routes, and
 * builds the text from the base and the route's template. The query and the ids of the URL are
 * therefore not copied into the result.
 */
#include "account/service_urls.h"

#include <QRegularExpression>

#include <optional>

namespace zxaccount {
namespace {

constexpr char redacted[] = "{redacted}";

bool shareOrigin(const QUrl &one, const QUrl &other)
{
    // The port is compared as written: a URL without a port differs from the same one with ":443".
    return one.scheme() == other.scheme() && one.host() == other.host() &&
           one.port() == other.port();
}

// With the user and the port, if there are any.
int hostLength(const QString &url)
{
    constexpr QChar ends[] = {'/', '?', '#'};
    const QString host = url.mid(url.indexOf("//") + 2);
    return std::find_first_of(host.begin(), host.end(), std::begin(ends), std::end(ends)) -
           host.begin();
}

QString basePath(const QUrl &base)
{
    // Turns "/box/" into "/box" and "/" into an empty text, so a route that starts with a slash
    // can be appended.
    QString path = base.path();
    while (path.endsWith('/'))
        path.chop(1);
    return path;
}

// What follows the base's path in the URL's, where the URL lies under the base.
std::optional<QString> routeUnder(const QUrl &base, const QUrl &url)
{
    const QString prefix = basePath(base);
    // The added slashes make the prefix end at a whole segment: the base "/box" takes "/box" and
    // "/box/v1", but not "/boxes".
    if (!shareOrigin(base, url) || !(url.path() + '/').startsWith(prefix + '/'))
        return {};
    return url.path().mid(prefix.size());
}

// The route with a placeholder for its id. Nothing for an unknown route, which may hold anything.
std::optional<QString> routeTemplate(const QString &route)
{
    static const QStringList fixedRoutes = {
        "",
        "/",
        "/.well-known/openid-configuration",
        "/.well-known/jwks.json",
        "/jwks",
        "/token",
        "/userinfo",
        "/authorize",
        "/v1/authorizations",
        "/v1/logout",
    };
    // The id is one segment of any content. \A and \z tie the pattern to the whole route, so
    // nothing may follow the last word.
    static const QRegularExpression authorization(
        R"(\A/v1/authorizations/[^/]+/(challenge|complete|browser|cancel)\z)");
    static const QRegularExpression installation(
        R"(\A/v1/installations/[^/]+/)"
        R"((challenge|activity|augury-credentials|logout|login-completion)\z)");
    if (fixedRoutes.contains(route))
        return route;
    if (const auto match = authorization.match(route); match.hasMatch())
        return "/v1/authorizations/{authorization}/" + match.captured(1);
    if (const auto match = installation.match(route); match.hasMatch())
        return "/v1/installations/{installation}/" + match.captured(1);
    return {};
}

QString endpointText(QUrl base, const QString &route)
{
    const std::optional<QString> known = routeTemplate(route);
    if (!known)
        return redacted;
    // Encoding also covers the placeholder's braces, which come out as "%7B" and "%7D".
    base.setPath(basePath(base) + *known);
    return base.toString(QUrl::FullyEncoded);
}

} // namespace

bool mayCarryCredentials(const QUrl &url)
{
    // The host is compared literally, so plain HTTP to "localhost" is refused.
    return url.isValid() && url.userInfo().isEmpty() && !url.hasFragment() &&
           (url.scheme() == "https" || (url.scheme() == "http" && url.host() == "127.0.0.1"));
}

bool sameOrigin(const QString &candidate, const QString &reference)
{
    constexpr int longestHost = 2000; // Qt needs quadratic time for its name
    // Must run on the raw text, before QUrl gets to parse it.
    if (hostLength(candidate) > longestHost)
        return false;
    const QUrl url(candidate);
    return shareOrigin(url, QUrl(reference)) && url.userInfo().isEmpty() && !url.hasFragment();
}

KnownServices::KnownServices(const Config &config)
{
    m_services = {
        {"auth",    config.authIssuer    },
        {"box",     config.serviceUrl    },
        {"account", config.accountPageUrl},
    };
    // endpointText replaces only the path of a base, so a query or user name in the configuration
    // would otherwise appear in the log.
    std::erase_if(m_services, [](const Service &service) {
        const QUrl &base = service.base;
        return !mayCarryCredentials(base) || base.host().isEmpty() || base.hasQuery();
    });
    // A base without a path covers its whole origin. If it came first, it would claim the URLs of
    // a service under "/box" on that origin.
    std::ranges::stable_sort(m_services, std::greater(),
                             [](const Service &service) { return service.base.path().size(); });
}

QJsonObject KnownServices::describeEndpoint(const QString &url) const
{
    const QUrl parsed(url);
    if (parsed.isValid() && parsed.userInfo().isEmpty()) {
        for (const auto &[label, base] : m_services) {
            const std::optional<QString> route = routeUnder(base, parsed);
            // Where both services share an origin, "/v1/" is the account service's.
            if (route && !(label == "auth" && route->startsWith("/v1/")))
                return {
                    {"service",          label  },
                    { "endpoint", endpointText(base, *route)}
                };
        }
    }
    return {
        {"endpoint", redacted}
    };
}

} // namespace zxaccount
