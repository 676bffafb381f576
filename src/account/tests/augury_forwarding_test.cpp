/*
 * Tests how a call to Augury is passed on, sent again after its outcome was lost, and answered
 * after a sync error. forward gives forwardAuguryCall a sender that records each call and answers
 * every one with the same status and body. The notifications object lives as long as the test
 * class, so it remembers across calls what was already told.
 */
#include "account/augury_forwarding.h"

#include "account/augury_tools.h"
#include "account/tests/outcomes.h"

#include <QTest>

using namespace zxaccount;

class AuguryForwardingTest : public QObject
{
    Q_OBJECT

    AuguryOutcome forward(const char *request, int status, const char *reply)
    {
        // Only the sent calls start afresh. The notices add up, so that a repeated one would show.
        m_sent.clear();
        const auto send = [&](const AuguryCall &call) {
            // Gives "id<" for a first call and the new id, "<" and the old id for a replacement.
            m_sent += call.operationId + '<' + call.replacementFor;
            return classifyAuguryReply(status, json(reply));
        };
        const auto isCurrent = [this](const QString &, const QString &) { return m_isCurrent; };
        const auto notify = [this](const QString &text) { m_notices += text; };
        return forwardAuguryCall({m_notifications, send, isCurrent, isCurrent, notify},
                                 {"scope", "key", "id", {}, compactJson(json(request))});
    }

    AuguryNotifications m_notifications;
    QStringList m_sent, m_notices;
    bool m_isCurrent = true;

private slots:
    void repeatsOnlySafeCallsAndOnlyOnce()
    {
        const char lost[] =
            "{'jsonrpc': '2.0', 'error': {'code': -32002, 'data': {'category': 'execution_status', "
            "'status': 'interrupted', 'replacementAllowed': true}}}";
        const char safe[] =
            "{'id': null, 'method': 'tools/call', 'params': {'name': 'zentrix_get_pipe'}}";
        QCOMPARE(forward(safe, 200, lost).kind, AuguryOutcome::Settled);
        // The second answer allows a replacement too, yet no third call follows. The new id is the
        // same in each run, so it must be derived and not random.
        QCOMPARE(m_sent.join(' '), "id< U7haOw2y9RCwM4efnErCYOGFRhnmp-ArvQUjPtLr18Y<id");
        // Neither a call without any id, unlike the null one above, nor a tool name in other
        // letter case may be repeated.
        for (const char *const other :
             {"{'method': 'tools/call', 'params': {'name': 'zentrix_get_pipe'}}",
              "{'id': 1, 'method': 'tools/call', 'params': {'name': 'Zentrix_get_pipe'}}"}) {
            forward(other, 200, lost);
            QCOMPARE(m_sent.size(), 1);
        }
        QCOMPARE(forward(safe, 200, "{'jsonrpc': '2.0', 'result': 1}").body,
                 R"({"jsonrpc":"2.0","result":1})");
        QCOMPARE(forward(safe, 200, "{'jsonrpc': '2.0'}").kind, AuguryOutcome::Unusable);
        // The body that led to a repeat above counts for nothing under status 500.
        QCOMPARE(forward(safe, 500, lost).kind, AuguryOutcome::Unusable);
    }

    void tellsOfSyncErrorOnce()
    {
        const char syncError[] = "{'error': 'installation_revoked', 'reason': 'mcp_sync_error'}";
        QCOMPARE(forward("{}", 403, "{'error': 'installation_revoked'}").body, "");
        // A request without an id is answered with a null one, while the 7 below comes back
        // unchanged.
        QVERIFY(forward("{}", 403, syncError).body.contains(R"("id":null)"));
        const QJsonObject reply = json(forward("{'id': 7}", 403, syncError).body);
        QVERIFY(reply["id"] == 7 && reply["error"]["code"] == -32001);
        // Two sync errors were forwarded, but the user is told once.
        QCOMPARE(m_notices, QStringList{auguryNoticeMessage()});

        // A context that is no longer current stops the call before anything is sent.
        m_isCurrent = false;
        QCOMPARE(forward("{}", 403, syncError).kind, AuguryOutcome::Stale);
        QCOMPARE(m_sent, {});
    }
};

QTEST_GUILESS_MAIN(AuguryForwardingTest)
#include "augury_forwarding_test.moc"
