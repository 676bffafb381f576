/*
 * Checks EditorTelemetry from recording an event to its arrival at a test collector. Runs plays
 * successive runs of the editor that share one SQLite store in a temporary folder, so events left
 * by one run can be found by the next. Tests do not wait for the upload timer: timePasses() fires
 * it by hand, and nextWait() then waits until the upload is over and returns the next interval.
 * The collector can be told to refuse batches or to hold back its answer, which lets a test act in
 * the middle of an upload. Some tests also look into the store with SQL or change it.
 */
#include "services/editor_telemetry.h"

#include "product.h"
#include "services/telemetry_event.h"
#include "testing/files.h"
#include "testing/persian_desktop.h"
#include "testing/services/collector.h"

#include <QJsonDocument>
#include <QTemporaryDir>
#include <QTest>

namespace {

// In milliseconds. The waits end as soon as their condition holds, so only a failing test takes
// this long.
constexpr int patience = 60'000;
// Its last byte, ff, shows which base64 alphabet is in use: collectorReadsTheEvent expects the id
// to end in "_w", where plain base64 would give "/w".
const QUuid installation("{00112233-4455-6677-8899-aabbccddfbff}");

// Runs of the editor, one after the other, with one store and one collector.
struct Runs {
    // Returns when the first upload of the run is over.
    bool start(bool enabled = true) { return open(telemetry.emplace(), enabled) && nextWait() > 0; }
    // Works on any editor, not just the one in `telemetry`, so that a second one can share the
    // store and the collector.
    bool open(EditorTelemetry &editor, bool enabled) const
    {
        return editor.open({collector.origin(), {collector.publicKey()}}, enabled, path,
                           installation);
    }
    // Destroying the editor also sends what is still waiting, if it may: several tests look for
    // their events at the collector right after this call.
    void end() { telemetry.reset(); }

    // `size` pads the event with that many characters, for tests of the size limit.
    void record(const QString &name, int size = 0)
    {
        telemetry->recordEvent(name, {
                                         {"t", QString(size, 'x')}
        });
    }

    // In seconds, from the end of the upload that is under way.
    int nextWait()
    {
        // The timer stands still during an upload and is started again afterwards, so an active
        // timer means that the upload is over. The result 0 means that this did not happen in
        // time, and start() takes it as a failure.
        const QTimer *const timer = telemetry->findChild<QTimer *>();
        return QTest::qWaitFor([timer] { return timer->isActive(); }, patience)
                   ? timer->interval() / 1000
                   : 0;
    }
    // Emits the signal of the timer directly. A nextWait() after it gives the new interval only
    // because the timer is stopped before this call returns; otherwise it would read the old one.
    void timePasses() { QMetaObject::invokeMethod(telemetry->findChild<QTimer *>(), "timeout"); }

    // Returns the first column of the first row, or -1 if there is none, as after an INSERT or
    // UPDATE. It has a connection of its own, so it acts on the store like another program, even
    // while an editor has it open.
    qint64 ask(const char *query) const
    {
        const sqlite::Database database(path, sqlite::Database::Access::ReadWrite);
        sqlite::Statement statement(database, query);
        return statement.next() ? statement.integer(0) : -1;
    }

    static inline const KeyPair keys;
    const QTemporaryDir folder;
    // Its initializer uses `folder`, which must stay declared above it. It is not const because
    // staysClosed() points it elsewhere.
    QString path = folder.filePath("EditorTelemetry.db");
    Collector collector{keys};
    // Declared last and so destroyed first, while the collector and the folder still exist for a
    // final upload.
    std::optional<EditorTelemetry> telemetry;
};

} // namespace

class EditorTelemetryTest : public QObject
{
    Q_OBJECT

private slots:
    void collectorReadsTheEvent();
    void writesTimeOfEvent();
    void eventsWaitEncryptedForALaterRun();
    void sendsNothingTooLateForAnAnswer();
    void batchHasLimits();
    void waitsLongerAfterEachFailure();
    void eventDuringAnUploadRepeatsNothing();
    void sendsNothingAfterTheBatchOfSwitchingOff();
    void eventsOfARunThatIsOffGoOutOnlyInThatRun();
    void editorsSendOnlyTheirOwnEvents();
    void removesLeftovers();
    void staysClosed();
};

void EditorTelemetryTest::collectorReadsTheEvent()
{
    Runs runs;
    QVERIFY(runs.start());
    // The values are chosen for the conversion to JSON: 1 << 40 does not fit into 32 bits and must
    // come out as 1099511627776, without an exponent, and "ü" must arrive as UTF-8.
    runs.telemetry->recordEvent("sample",
                                {
                                    {"b",  true                  },
                                    {"l",  QVariantList{1u, "ü"}},
                                    {"ms", 1LL << 40             }
    });
    runs.end();

    QCOMPARE(runs.collector.eventNames(), {"sample"});
    QCOMPARE(runs.collector.batches().first().userAgent,
             QByteArray("ZentrixEditor / ") + product::version + " ['Vornik'] Linux x64");
    // take() removes the fields that differ from run to run. The rest can be compared as text,
    // since QJsonObject writes its keys in sorted order.
    QJsonObject event = runs.collector.events().first();
    const QString time = event.take("_").toString();
    QVERIFY(QRegExp(R"(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z)").exactMatch(time));
    // 22 characters are the length of 16 bytes in base64 without padding, as for the installation
    // id.
    QCOMPARE(event.take("i").toString().size(), 22);
    QCOMPARE(event.take("x").toString().size(), 22);
    QCOMPARE(QJsonDocument(event).toJson(QJsonDocument::Compact),
             QString(R"({"u":"sample","v":1,"w":"%1","y":"ABEiM0RVZneImaq7zN37_w",)"
                     R"("z":{"b":true,"l":[1,"ü"],"ms":1099511627776}})")
                 .arg(product::version)
                 .toUtf8());
}

void EditorTelemetryTest::writesTimeOfEvent()
{
    TelemetryEvent event;
    // Month, day, hour, minute, second and milliseconds all need leading zeros here: 20 ms must
    // become ".020", not ".20".
    event.time = QDateTime({2026, 3, 9}, {8, 5, 1, 20}, Qt::UTC);
    QVERIFY(serializeEvent(event).contains(R"("_":"2026-03-09T08:05:01.020Z")"));
}

void EditorTelemetryTest::eventsWaitEncryptedForALaterRun()
{
    Runs runs;
    // Even 201 does not count as acceptance, so the events of both runs stay in the store until
    // the collector answers 200.
    runs.collector.answerWith(201);
    for (const char *const name : {"first run", "second run"}) {
        QVERIFY(runs.start());
        runs.record(name);
        runs.record("exit");
        runs.end();
        // Read after end(), when the store is closed. The name of the event must not be readable
        // in the file.
        QVERIFY(!fileBytes(runs.path).contains(name));
    }
    runs.collector.answerWith(200);
    QVERIFY(runs.start());
    runs.end();

    QCOMPARE(runs.collector.eventNames(), QStringList({"first run", "exit", "second run", "exit"}));
    // Each run has a key of its own, followed by its two events. Field "x" likewise is the same
    // within a run and differs between runs.
    QCOMPARE(runs.collector.batches().first().layout, "KeeKee");
    const QList<QJsonObject> events = runs.collector.events();
    QVERIFY(events[0]["x"] == events[1]["x"] && events[1]["x"] != events[2]["x"]);
}

void EditorTelemetryTest::sendsNothingTooLateForAnAnswer()
{
    Runs runs;
    QVERIFY(runs.start());
    runs.record("exit");
    // Leaves no time for an answer, so end() sends nothing. The event must stay in the store and
    // go out with the first upload of the next run.
    runs.telemetry->wrapUp({});
    runs.end();
    QCOMPARE(runs.collector.eventNames(), QStringList());

    QVERIFY(runs.start());
    QCOMPARE(runs.collector.eventNames(), {"exit"});
}

void EditorTelemetryTest::batchHasLimits()
{
    Runs runs;
    QVERIFY(runs.start());
    // Exactly as many events as one batch takes, so the larger ones that follow start a new batch.
    for (int count = 0; count < 50; ++count)
        runs.record("small");
    // Two events of this size do not fit into one batch together. The second batch therefore takes
    // the first "large", passes over the other and adds "last", and the third brings the remaining
    // one. "never fits" is too large even alone and must not hold up those behind it.
    runs.record("large", 40'000);
    runs.record("never fits", 66'000);
    runs.record("large", 40'000);
    runs.record("last");
    // The fourth upload finds nothing that it could send. It makes no batch, yet counts as a
    // success and keeps the wait at 30 seconds.
    for (int upload = 0; upload < 4; ++upload) {
        runs.timePasses();
        QCOMPARE(runs.nextWait(), 30);
    }

    QCOMPARE(runs.collector.batches().size(), 3);
    QCOMPARE(runs.collector.batches().first().layout, 'K' + QByteArray(50, 'e'));
    QCOMPARE(runs.collector.eventNames().mid(50), QStringList({"large", "last", "large"}));
}

void EditorTelemetryTest::waitsLongerAfterEachFailure()
{
    Runs runs;
    QVERIFY(runs.start());
    runs.record("event");
    runs.collector.answerWith(503);
    // The usual 30 seconds plus a power of three: 30 + 3, 30 + 9, 30 + 27, 30 + 81, 30 + 243. The
    // sixth failure adds nothing more. One success brings the wait back to 30.
    for (const int seconds : {33, 39, 57, 111, 273, 273}) {
        runs.timePasses();
        QCOMPARE(runs.nextWait(), seconds);
    }
    runs.collector.answerWith(200);
    runs.timePasses();
    QCOMPARE(runs.nextWait(), 30);
    QCOMPARE(runs.collector.eventNames(), {"event"});
}

void EditorTelemetryTest::eventDuringAnUploadRepeatsNothing()
{
    Runs runs;
    QVERIFY(runs.start());
    runs.record("before");
    {
        const auto slowCollector = runs.collector.hold();
        runs.timePasses();
        // Once the request has arrived, its batch is settled, so "during" can only go into a later
        // one. The count is 1 because start() found an empty store and made no request.
        QTRY_COMPARE_WITH_TIMEOUT(runs.collector.requestCount(), 1, patience);
        runs.record("during");
        runs.ask("INSERT INTO keys (key, ts) VALUES ('of another editor', 0)");
    }
    runs.end();
    QCOMPARE(runs.collector.eventNames(), QStringList({"before", "during"}));
}

void EditorTelemetryTest::sendsNothingAfterTheBatchOfSwitchingOff()
{
    Runs runs;
    QVERIFY(runs.start(false));
    {
        // Holding the answer keeps the first upload under way while telemetry is switched on and
        // off again. "on" was recorded before the consent and goes out with it, "off" still
        // belongs to the enabled time, and "private" comes after it.
        const auto slowCollector = runs.collector.hold();
        runs.record("on");
        runs.telemetry->setEnabled(true);
        runs.record("off");
        runs.telemetry->setEnabled(false);
        runs.record("private");
    }
    QCOMPARE(runs.nextWait(), 30);
    QVERIFY(!runs.telemetry->isEnabled());
    runs.timePasses();
    runs.end();
    QCOMPARE(runs.collector.eventNames(), QStringList({"on", "off"}));
}

void EditorTelemetryTest::eventsOfARunThatIsOffGoOutOnlyInThatRun()
{
    Runs runs;
    QVERIFY(runs.start(false));
    runs.record("first run");
    runs.end();
    QVERIFY(runs.start()); // another editor has switched it on meanwhile
    runs.end();
    // An event recorded while telemetry was off must not be sent by a later run, even if that run
    // is allowed to send.
    QCOMPARE(runs.collector.requestCount(), 0);

    QVERIFY(runs.start(false));
    runs.record("second run");
    // Switched on within the same run, its earlier event goes out. The one left by the first run
    // still does not.
    runs.telemetry->setEnabled(true);
    runs.end();
    QCOMPARE(runs.collector.eventNames(), {"second run"});
}

void EditorTelemetryTest::editorsSendOnlyTheirOwnEvents()
{
    Runs runs;
    QVERIFY(runs.start());
    runs.record("first");
    EditorTelemetry second;
    QVERIFY(runs.open(second, false));
    second.recordEvent("second", {});
    runs.timePasses();
    QCOMPARE(runs.nextWait(), 30);
    QCOMPARE(runs.collector.eventNames(), {"first"});

    runs.record("first again");
    {
        const auto slowCollector = runs.collector.hold();
        runs.timePasses();
        second.setEnabled(true);
        // One request came from the upload above. The other two are those of both editors, held at
        // the same time so that each could see the events of the other in the store.
        QTRY_COMPARE_WITH_TIMEOUT(runs.collector.requestCount(), 3, patience);
    }
    runs.end();
    QStringList names = runs.collector.eventNames();
    // Either of the two uploads may be the first to arrive.
    names.sort();
    QCOMPARE(names, QStringList({"first", "first again", "second"}));
}

void EditorTelemetryTest::removesLeftovers()
{
    Runs runs;
    runs.collector.answerWith(503);
    QVERIFY(runs.start());
    runs.end();
    QVERIFY(runs.start());
    runs.record("unsent");
    runs.end();
    runs.ask("INSERT INTO telemetry (key_id, event) VALUES (99, 'without a key')");

    QVERIFY(runs.start());
    // Makes all keys an hour older. The key of the run that is still open has no events, and must
    // be kept because the run renews it.
    runs.ask("UPDATE keys SET ts = ts - 3600");
    runs.end();
    // The ids are joined without a separator and read as a number: keys 2 and 3 give 23. Key 1 has
    // no events left to protect it and is gone. Of the events, only "unsent" remains, as the one
    // without a key is removed.
    QCOMPARE(runs.ask("SELECT group_concat(id, '') FROM (SELECT id FROM keys ORDER BY id + 0)"),
             23); // in use; touched
    QCOMPARE(runs.ask("SELECT count(*) FROM telemetry"), 1);
}

void EditorTelemetryTest::staysClosed()
{
    Runs runs;
    QVERIFY(!EditorTelemetry().open({runs.collector.origin(), {"no key"}}, true, runs.path, {}));

    // SQLite does not create missing folders, so the store cannot be opened. The calls that follow
    // must do nothing on an editor that is not open.
    runs.path = runs.folder.filePath("missing/EditorTelemetry.db");
    QVERIFY(!runs.start());
    runs.record("dropped");
    runs.telemetry->setEnabled(true);
    runs.end();
    QCOMPARE(runs.collector.requestCount(), 0);
}

QTEST_GUILESS_MAIN(EditorTelemetryTest)
#include "editor_telemetry_test.moc"
