/*
 * Signs a user in without a real browser and edits the stored account state. The login gets a
 * callback that hands its URL to a ScriptedBrowser, which follows the redirects on another thread
 * while the login goes on.
 */
#include "testing/services/test_account.h"

#include "account/account_store.h"
#include "core/http.h"

#include <QUrl>

using namespace zxaccount;

namespace {

QString visit(const QString &url)
{
    const QByteArray origin = QUrl(url).toEncoded(QUrl::RemovePath | QUrl::RemoveQuery);
    httplib::Request request;
    request.method = "GET";
    request.path = url.mid(origin.size()).toStdString();
    const httplib::Result page = httpSend(origin, request, {1 << 20, std::chrono::minutes(10)},
                                          {.readTimeout = std::chrono::seconds(100)});
    // Only a 303 is followed, and its Location has to be an absolute URL, since the next call
    // takes the origin from it.
    if (page && page->status == 303)
        return visit(page->get_header_value("Location").c_str());
    return page && page->status == 200 ? url : QString();
}

} // namespace

void ScriptedBrowser::open(const QString &url)
{
    // Returns at once, but a second open() waits for the earlier visit to end, as does the
    // browser's destructor.
    m_visit = std::async(std::launch::async, visit, url);
}

// get() uses the result up, so a second call returns an empty string.
QString ScriptedBrowser::lastPage() { return m_visit.valid() ? m_visit.get() : QString(); }

Config configFor(const QString &serviceOrigin, const QString &stateDir)
{
    Config config;
    config.authIssuer = serviceOrigin;
    config.serviceUrl = config.serviceResource = config.serviceUrl2 =
        serviceOrigin + "/zentrix/box/";
    config.accountPageUrl = serviceOrigin + "/account/";
    config.stateDir = stateDir;
    config.editorVersion = "1.17.0";
    config.auguryMcpUrl = serviceOrigin + "/mcp";
    return config;
}

Outcome<> signInThroughBrowser(const Client &client, const QString &computerName)
{
    ScriptedBrowser browser;
    return client.login(
        computerName, false, [](const QString &) {},
        [&](const QString &url) { browser.open(url); });
}

AccountContext TestAccount::stored() const
{
    return AccountStore(config).load(client.secrets()).value();
}

void TestAccount::store(const QJsonObject &members) const
{
    // Members that are not named keep their stored values.
    AccountContext context = stored();
    for (const QString &name : members.keys())
        context.state[name] = members[name];
    if (const Result<> saved = AccountStore(config).save(context, client.secrets()); !saved)
        qFatal("%s", qPrintable(saved.error()));
}
