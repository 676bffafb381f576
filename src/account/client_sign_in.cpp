// The sign-in through the browser. Each stage saves what it has got before the next begins, and a
// later sign-in goes on with the first stage whose result is missing.

#include "account/client.h"

#include "account/account_log.h"
#include "account/callback_server.h"
#include "account/ed25519.h"
#include "account/encoding.h"
#include "account/open_account.h"
#include "account/service_urls.h"
#include "core/utf8.h"

namespace zxaccount {
namespace {

// One day, measured from the createdAt that createPendingSignIn() stores; discardHopelessSignIn()
// drops whatever is older.
constexpr qint64 longestPendingSignIn = 86400; // seconds

auto cancelled() { return refuse("cancelled", "Sign-in cancelled."); }

// The service will never finish this sign-in.
bool isFinal(const Failure &failure)
{
    // finish() wipes the stored account state after these codes. After another failure it leaves
    // what the stages have saved, so the next attempt can resume.
    return QStringList{"expired_transaction", "recovery_expired", "operation_mismatch",
                       "invalid_grant"}
        .contains(failure.code);
}

bool isValidAuthorization(const QJsonObject &answer, const Config &config)
{
    // The user's browser is sent to these URLs, so each must share its origin with the configured
    // service. A missing member reads as an empty string and is refused too.
    const QJsonValue flow = answer["authFlow"];
    return sameOrigin(flow["resultUrl"].toString(), config.authIssuer) &&
           sameOrigin(answer["browserUrl"].toString(), config.serviceUrl) &&
           !flow["flowId"].toString().isEmpty() && !answer["handle"].toString().isEmpty() &&
           !answer["logoutCredential"].toString().isEmpty();
}

// One attempt at signing in. prepare() settles whether a stored sign-in goes on or a new one
// begins, then the stages run in two groups, and finish() clears up after them. The stages talk to
// each other through m_pending and m_state.
class SignIn
{
public:
    // Apart from the name these are references to the arguments of Client::login(), so a SignIn
    // must not outlive that call. The flag is atomic because another thread may raise it while a
    // stage runs.
    struct User {
        QString installationName;
        const std::atomic<bool> &cancel;
        const Client::TextHandler &progress, &openBrowser;
    };

    SignIn(const Client &client, const User &user, OperationScope &scope)
        : m_account(client), m_state(m_account.context.state), m_config(client.config()),
          m_secrets(client.secrets()), m_user(user), m_scope(scope)
    {}

    Outcome<> run();

private:
    using Stage = Outcome<> (SignIn::*)();

    Outcome<> runStages(std::initializer_list<Stage> stages);
    Outcome<> prepare();
    Outcome<> readAccount();
    Outcome<> discardHopelessSignIn();
    Outcome<> createPendingSignIn();
    Outcome<> openCallbackServer();
    Outcome<> createAuthorization();
    Outcome<> waitForBrowser();
    Outcome<> fetchTokens();
    Outcome<> bindInstallation();
    Outcome<> reportCompletion();
    Outcome<> finish(Outcome<> outcome);

    bool isBrowserStepOver() const;
    Outcome<bool> hasItsKey() const;
    Outcome<> savePending();
    Outcome<> saveBinding(const QJsonObject &answer);
    void tellServiceOfCancel() const;
    void undoCancelled();
    bool undo(); // false: not saved

    // Has to stay declared before m_state, which refers into it: members are initialized in the
    // order of their declaration.
    OpenAccount m_account;
    QJsonObject &m_state;
    const Config &m_config;
    SecretStore &m_secrets;
    const User m_user;
    OperationScope &m_scope;
    QJsonObject m_pending; // the state's pendingLogin, and still known after its removal
    // Empty when a resumed sign-in skips the browser stages.
    std::optional<CallbackServer> m_server;
};

Outcome<> SignIn::run()
{
    // Nothing has been asked of the service yet in this run, so a failure here bypasses finish().
    // A raised flag takes precedence over the failure that prepare() reports.
    if (const Outcome<> prepared = prepare(); !prepared)
        return m_user.cancel ? cancelled() : prepared;
    Outcome<> outcome;
    if (!isBrowserStepOver())
        outcome = runStages(
            {&SignIn::openCallbackServer, &SignIn::createAuthorization, &SignIn::waitForBrowser});
    if (outcome)
        outcome =
            runStages({&SignIn::fetchTokens, &SignIn::bindInstallation, &SignIn::reportCompletion});
    return finish(outcome);
}

Outcome<> SignIn::runStages(std::initializer_list<Stage> stages)
{
    for (const Stage stage : stages) {
        // The flag is looked at between stages. A stage that waits or calls back into the user's
        // code has to look at it again by itself.
        if (m_user.cancel)
            return cancelled();
        if (const Outcome<> outcome = (this->*stage)(); !outcome)
            return outcome;
    }
    return {};
}

Outcome<> SignIn::prepare()
{
    if (const Result<> opened = m_account.store.open(); !opened)
        return refuse("storage_error", opened.error());
    // The account is read only once the lock is taken, as an earlier reading could be out of date
    // when it is saved. Each step runs only if the one before it succeeded.
    return m_account.lock()
        .and_then([this] { return m_user.cancel ? cancelled() : readAccount(); })
        .and_then([this] { return discardHopelessSignIn(); })
        .and_then([this] { return createPendingSignIn(); });
}

Outcome<> SignIn::readAccount()
{
    AccountContext &context = m_account.context;
    const Result<> read = m_account.store.loadOrReset(m_secrets).and_then([&](const auto &loaded) {
        // Assigned in place, so that m_state goes on referring to the state just loaded.
        context = loaded;
        return m_account.store.ensureVault(context, m_secrets);
    });
    if (!read)
        return refuse("secret_store_unavailable", read.error());
    if (isSignedIn(context))
        return refuse("already_signed_in", "Sign out before switching accounts.");
    // State from an older generation is not resumed. Returning here leaves m_pending empty, which
    // makes createPendingSignIn() start afresh.
    if (!isCurrentGeneration(context) && !m_state.isEmpty())
        return m_account.resetStateForLogout();
    m_pending = m_account.object("pendingLogin");
    return {};
}

bool SignIn::isBrowserStepOver() const
{
    // waitForBrowser() stores the authorization code as pendingAuth. With that or an access token
    // at hand, the browser has nothing more to give.
    return !m_account.text("access_token").isEmpty() || !m_account.object("pendingAuth").isEmpty();
}

Outcome<bool> SignIn::hasItsKey() const
{
    // Tells "no" from "can't say". A missing key, or one whose thumbprint differs from the stored
    // jkt, gives false; a keyring that can't be read gives a failure, so that a locked keyring
    // doesn't cost the user a sign-in that could go on.
    if (m_account.context.signer.isEmpty())
        return false;
    const auto key = m_secrets.read(m_account.context.signer);
    if (!key && !key.error().isMissing)
        return refuse("secret_store_unavailable", key.error().message);
    return key && jwkThumbprint(publicJwk(*key)) == m_account.text("jkt");
}

Outcome<> SignIn::discardHopelessSignIn()
{
    if (m_pending.isEmpty())
        return {};
    // A missing createdAt reads as 0, which makes the sign-in too old.
    const bool isTooOld =
        nowSeconds() - m_pending.value("createdAt").toDouble() > longestPendingSignIn;
    // Without a readable expiry the default of 1 counts as not expired. That keeps a sign-in which
    // stopped before createAuthorization() and so has no authFlow yet.
    const bool hasExpired = secondsUntil(m_pending.value("authFlow")["expiresAt"]).value_or(1) <= 0;
    // The flow's expiry matters only until the browser step is over. The keyring is asked only if
    // age and expiry haven't decided: a sign-in begun 90000 seconds ago is dropped without it.
    // This `false` is an answer, not a failure, hence the two separate checks below.
    const Outcome<bool> canGoOn =
        isTooOld || (hasExpired && !isBrowserStepOver()) ? false : hasItsKey();
    if (!canGoOn)
        return failed(canGoOn.error());
    if (*canGoOn)
        return {};
    // Cleared along with the stored state, since createPendingSignIn() goes by this copy.
    m_pending = {};
    return m_account.resetStateForLogout();
}

Outcome<> SignIn::createPendingSignIn()
{
    if (!m_pending.isEmpty())
        return {};
    // An overlong name is shortened, not refused; only one with nothing left after trimming fails.
    const QString name = truncateUtf8(m_user.installationName.trimmed(), maxInstallationNameBytes);
    if (name.isEmpty())
        return refuse("invalid_label", "Installation name must contain 1–120 UTF-8 bytes.");
    if (hasControlCharacter(name))
        return refuse("invalid_label", "Installation name contains control characters.");

    m_account.context.signer = "installation-" + randomToken();
    // Committed only after the state that refers to the key has been saved; each failing return
    // before that leaves the guard uncommitted.
    PendingSecretGuard newKey(m_secrets);
    const Result<QByteArray> key = newKey.createKey(m_account.context.signer);
    if (!key)
        return refuse("secret_store_unavailable", key.error());
    // hasItsKey() and bindInstallation() compare against this thumbprint later.
    m_state["jkt"] = jwkThumbprint(publicJwk(*key));
    m_state["generation"] = QString::number(m_account.context.generation);
    m_pending = {
        {"name",      name           },
        {"publicKey", publicJwk(*key)},
        {"createdAt", nowSeconds()   }
    };
    // Drawn once and saved before the first request, so a resumed sign-in repeats the same values.
    for (const char *const member : {"operationId", "state", "nonce", "verifier"})
        m_pending[member] = randomToken();
    return savePending().map([&] { newKey.commit(); });
}

Outcome<> SignIn::savePending()
{
    // Changes to m_pending reach the store only through here.
    m_state["pendingLogin"] = m_pending;
    return m_account.save("storage_error");
}

// A resumed sign-in needs its old port: the service sends the browser there.
Outcome<> SignIn::openCallbackServer()
{
    m_server.emplace(m_pending.value("state").toString(), m_user.cancel);
    // A stored redirect URI with port 49152 asks for 49152 again. A new sign-in has none, which
    // gives port 0, by convention any free port.
    const auto redirectUri =
        m_server->open(QUrl(m_pending.value("redirectUri").toString()).port(0));
    if (!redirectUri)
        return refuse(
            "callback_unavailable",
            "Cannot open the sign-in callback. Retry after closing the competing application.");
    // Saved before createAuthorization() sends it, so the service can't know a port that the store
    // doesn't.
    m_pending["redirectUri"] = *redirectUri;
    return savePending();
}

Outcome<> SignIn::createAuthorization()
{
    // A stored handle means that the service has already begun this sign-in; its stored browserUrl
    // is used again.
    if (!m_pending.value("handle").toString().isEmpty())
        return {};
    QJsonObject request =
        pick(m_pending, {"operationId", "state", "nonce", "redirectUri", "publicKey", "name"});
    request["originId"] = clientId;
    // Only the verifier's digest goes out now (PKCE). The verifier itself follows with the code in
    // pendingAuth and shows that both requests come from the same client.
    request["codeChallenge"] = digestOf(m_pending.value("verifier").toString().toUtf8());
    const auto answer =
        checkResponse(serviceRequest(jsonPost(m_config, authorizationsPath, request)));
    if (!answer)
        return failed(answer.error());
    // Checked before anything is copied, so a refused answer leaves the handle empty and the next
    // attempt asks again.
    if (!isValidAuthorization(*answer, m_config))
        return refuse("invalid_response", "Box returned an invalid authorization transaction.");

    for (const char *const member : {"handle", "browserUrl", "logoutCredential", "authFlow"})
        m_pending[member] = answer->value(member);
    const Outcome<> saved = savePending();
    // Nothing else would ever revoke the installation that the service has begun. The next try must
    // start afresh: the service would go on with that same installation.
    if (!saved && m_account.readContext()) {
        // readContext() has just replaced the state with the stored one, which lacks the
        // credential, so it is taken from m_pending. The caller still gets the first failure,
        // whatever becomes of this reset.
        m_state["logoutCredential"] = m_pending["logoutCredential"];
        m_account.resetStateForLogout();
    }
    return saved;
}

Outcome<> SignIn::waitForBrowser()
{
    const QJsonValue flow = m_pending.value("authFlow");
    // Set before the browser opens, because the callback can arrive at any time after that.
    m_server->setResultUrl(flow["resultUrl"].toString());
    m_user.progress("Waiting for browser sign-in…");
    logEvent(LogArea::browser, LogOutcome::started);
    m_user.openBrowser(m_pending.value("browserUrl").toString());

    // The wait lasts as long as the service's transaction does; an unreadable expiry leaves no
    // time at all.
    const std::chrono::seconds patience(secondsUntil(flow["expiresAt"]).value_or(0));
    const auto [code, error] = m_server->waitForCallback(patience);
    // Comes before the check for a code, or a wait ended by cancelling would be reported as a
    // timeout.
    if (m_user.cancel)
        return cancelled();
    if (code.isEmpty()) {
        const bool isDeclined = !error.isEmpty();
        logEvent(LogArea::callback, LogOutcome::failed,
                 isDeclined ? LogReason::authorization_denied : LogReason::callback_timeout);
        return refuse("login_failed",
                      isDeclined ? "Browser sign-in was declined." : "Browser sign-in timed out.");
    }
    // The whole token request is stored before it is sent, so a failed exchange can be retried
    // without the browser. The redirect URI and the verifier must be those of the authorization
    // request.
    m_state["pendingAuth"] = QJsonObject{
        {"grant_type",    "authorization_code"          },
        {"client_id",     clientId                      },
        {"redirect_uri",  m_pending.value("redirectUri")},
        {"code",          code                          },
        {"code_verifier", m_pending.value("verifier")   },
        {"request_id",    randomToken()                 },
    };
    return m_account.save("storage_error");
}

Outcome<> SignIn::fetchTokens()
{
    m_user.progress("Signing in…");
    // The progress handler is the caller's code, and the flag may have gone up while it ran.
    return m_user.cancel ? cancelled() : m_account.exchangePendingGrant();
}

Outcome<> SignIn::bindInstallation()
{
    m_user.progress("Registering this installation…");
    // In a resumed sign-in the stored access token can be old by now.
    if (const Outcome<> fresh = m_user.cancel ? cancelled() : m_account.ensureFreshAccess(); !fresh)
        return fresh;
    logEvent(LogArea::registration, LogOutcome::started);
    const auto answer = checkResponse(m_account.sendWithInstallationProof(
        authorizationPath(m_pending, "complete"), pick(m_pending, {"state", "operationId"})));
    if (!answer)
        return failed(answer.error());
    const QJsonValue installation = answer->value("installation");
    // The service must confirm the very key made for this sign-in; with another thumbprint, or no
    // id, nothing of the answer is saved.
    if (installation["id"].toString().isEmpty() ||
        installation["keyThumbprint"] != m_state.value("jkt"))
        return refuse("invalid_response", "Box installation binding does not match this key.");

    m_scope.attachInstallationId(installation["id"].toString());
    logEvent(LogArea::registration, LogOutcome::succeeded);
    return saveBinding(*answer);
}

Outcome<> SignIn::saveBinding(const QJsonObject &answer)
{
    // pendingLogin goes in the same save that records the binding, so what the completion report
    // may still need is carried over into loginOutcome. m_pending itself stays filled, and
    // finish() can still cancel with it.
    QJsonObject outcome = m_pending.value("authFlow").toObject();
    outcome["handle"] = m_pending.value("handle");
    outcome["operationId"] = m_pending.value("operationId");

    m_state["installation_id"] = answer["installation"]["id"];
    m_state.insert("logoutCredential", answer["logoutCredential"]);
    m_state["loginOutcome"] = outcome;
    if (answer["augury"].isObject())
        m_state["legacyAuguryBootstrap"] = answer["augury"];
    adoptInstallationName(m_account.context, answer);
    m_state.remove("pendingLogin");
    return m_account.save();
}

Outcome<> SignIn::reportCompletion()
{
    // The binding is saved already, so the sign-in succeeds whatever comes of this delivery.
    // Sync::syncIfDue() calls it again.
    m_account.deliverLoginCompletion();
    return {};
}

Outcome<> SignIn::finish(Outcome<> outcome)
{
    if (m_user.cancel) {
        tellServiceOfCancel();
    } else if (!outcome && isFinal(outcome.error())) {
        undo();
        outcome.error().message += ". Start a new sign-in attempt.";
    }
    m_server.reset();
    // Read anew, so a flag raised since the check above still undoes the sign-in.
    if (m_user.cancel) { // even if the sign-in has succeeded meanwhile
        undoCancelled();
        return cancelled();
    }
    if (!outcome && outcome.error().message.isEmpty())
        outcome.error().message = "We couldn’t finish signing you in. Choose Sign In to try again.";
    return outcome;
}

void SignIn::tellServiceOfCancel() const
{
    // Without a handle there is no transaction that could be named to the service.
    if (m_pending["handle"].toString().isEmpty())
        return;
    const QJsonObject body{
        {"credential",  m_pending["logoutCredential"]},
        {"operationId", m_pending["operationId"]     }
    };
    ServiceRequest request = jsonPost(m_config, authorizationPath(m_pending, "cancel"), body);
    // Whoever cancels shouldn't wait long. The answer is ignored, as finish() goes on to undo the
    // sign-in here in any case.
    request.timeout = std::chrono::seconds(3);
    serviceRequest(request);
}

// Whoever cancels also raises the account's generation. Where that happens between reading the
// account and saving it, the save fails, and the second try reads the new generation.
void SignIn::undoCancelled()
{
    // Say generation 7 is read and the cancel then raises it to 8: the first save fails, the
    // second try reads 8 and saves. An account that can't be read ends the attempts.
    for (int tries = 2; tries > 0; --tries) {
        if (!m_account.readContext() || undo())
            return;
    }
}

bool SignIn::undo()
{
    // The outbox is delivered only once the reset is saved; a failed delivery doesn't count as a
    // failed undo.
    if (!m_account.resetStateForLogout())
        return false;
    m_account.deliverLogoutOutbox();
    return true;
}

} // namespace

Outcome<> Client::login(const QString &installationName, const std::atomic<bool> &cancel,
                        const TextHandler &progress, const TextHandler &openBrowser) const
{
    // Declared before signIn, which keeps a reference to it.
    OperationScope scope(LogArea::login);
    SignIn signIn(*this, {installationName, cancel, progress, openBrowser}, scope);
    return scope.endWith(signIn.run());
}

} // namespace zxaccount
