/*
 * Checks the list model without a view: which rows it announces, what it asks of the service, and
 * who gets an answer when searches, downloads and drags overlap. The fake service can refuse, hold
 * back or never end an answer, and it records the targets requested, so the tests can tell what
 * was sent and what was not. init() makes a new service and model for each test and collects the
 * finished downloads in m_answers.
 */
#include "sharing/presetgarden_model.h"

#include "testing/services/fake_presetgarden.h"

#include <QMimeData>
#include <QTest>

#include <netinet/in.h>
#include <poll.h>
#include <unistd.h>

using namespace presetgarden;
using Model = PresetgardenModel;

namespace {

constexpr int patience = 60'000; // ms

QueryParams searchFor(const QString &text)
{
    QueryParams params;
    params.search = text;
    return params;
}

} // namespace

class PresetgardenModelTest : public QObject
{
    Q_OBJECT

    std::optional<FakePresetgarden> m_service;
    std::optional<Model> m_model;
    QVector<std::pair<bool, PresetDownload>> m_answers; // with whether the index was valid

    bool reaches(Model::State state)
    {
        return QTest::qWaitFor([&] { return m_model->state() == state; }, patience);
    }

    // Waits until a request has reached the service, so that a test can act while it is under way.
    bool isAskedFor(const QByteArray &text)
    {
        return QTest::qWaitFor([&] { return !m_service->targets(text).isEmpty(); }, patience);
    }

    // Idling comes only after the first page, so five rows are there when this returns true.
    bool goesOnLine()
    {
        m_model->initialize(FakePresetgarden::authorityFile());
        return reaches(Model::STATE_IDLING);
    }

    QString text(int row, int role) const { return m_model->index(row).data(role).toString(); }

private slots:
    void init()
    {
        // The old model goes first, while the service that its requests talk to is still there.
        m_model.reset();
        m_answers.clear();
        m_model.emplace(m_service.emplace().origin());
        connect(&*m_model, &Model::fileDownloaded, this, [this](auto index, auto download) {
            m_answers += {index.isValid(), download};
        });
    }

    void listsStoredQueryOnceOnLine()
    {
        m_service->answer("/categories/", {503});
        m_model->setQuery(searchFor("i"));
        m_model->initialize(FakePresetgarden::authorityFile());
        // A search before the lists are loaded is dropped. The one request checked below has the
        // words given to setQuery().
        m_model->search(searchFor("too early"));
        QVERIFY(reaches(Model::STATE_INITIALIZING_ERROR));
        QCOMPARE(m_model->lastError(), -1);

        m_service->behave();
        // The answer succeeds but is no image. The row must stay, just without a thumbnail.
        m_service->answer("/102.png", {200, "no picture"});
        QVERIFY(goesOnLine());
        // The 5 in "platforms" is the id that the service's own list gives for the program, so
        // this request can be made only after the lists have arrived.
        QCOMPARE(m_service->targets("/patches/"),
                 QByteArrayList{"/api/alpha/patches/?per_page=5&search=i&platforms=5&page=1"});
        QCOMPARE(m_model->rowCount(), 5);
        QCOMPARE(m_model->data({}, Model::ROLE_TOTAL_ITEMS), 8u);
        QVERIFY(text(0, Model::ROLE_DESCRIPTION).startsWith("Hold any chord & it"));
        QCOMPARE(m_model->index(0).data(Model::ROLE_IMAGE).value<QImage>().size(), QSize(320, 200));
        QVERIFY(!m_model->index(1).data(Model::ROLE_THUMBNAIL).isValid());
        // Columns count a preset's tags: row 1 has one at column 1 and none at column 2.
        QCOMPARE(m_model->index(1, 1).data(Model::ROLE_TAG).value<TaxonomyInline>().slug, "effect");
        QVERIFY(!m_model->index(1, 2).data(Model::ROLE_TAG).isValid());
    }

    void announcesEveryRowWhilePagingAndRetrying()
    {
        QVERIFY(goesOnLine());
        int rows = 5;
        QObject listener;
        // The count must match within each signal, not just at the end, as views rely on that.
        // Each removal is taken to be of one row, the busy or the error row. The listener is
        // declared after the counter, so the connections end before it goes.
        connect(&*m_model, &Model::rowsInserted, &listener, [&](auto, int first, int last) {
            QCOMPARE(rows += last - first + 1, m_model->rowCount());
        });
        connect(&*m_model, &Model::rowsRemoved, &listener,
                [&] { QCOMPARE(--rows, m_model->rowCount()); });

        m_service->answer("page=2", {500});
        m_model->fetchMore();
        // The busy row appears at once, below rows 0 to 4.
        QCOMPARE(Model::rowType(m_model->index(5)), Model::TYPE_BUSY_INDICATOR);
        QVERIFY(reaches(Model::STATE_QUERYING_ERROR));
        QCOMPARE(text(5, Qt::DisplayRole), "-1");
        QCOMPARE(m_model->index(5).flags(), Qt::ItemIsEnabled);
        // After an error a view that scrolls must not ask again by itself. An explicit fetchMore()
        // still does.
        QVERIFY(!m_model->canFetchMore());

        m_service->behave();
        m_model->fetchMore();
        QVERIFY(reaches(Model::STATE_IDLING));
        // 5 rows and 3 from the second page, with neither the busy nor the error row left.
        QCOMPARE(rows, 8);
        QVERIFY(!m_model->canFetchMore());
    }

    void endsInErrorWithoutMatches()
    {
        QVERIFY(goesOnLine());
        m_model->search(searchFor("bagpipes"));
        QVERIFY(reaches(Model::STATE_QUERYING_ERROR));
        // Zero tells an answer without presets from a failed request, which gives a negative code.
        QCOMPARE(m_model->lastError(), 0);
        QCOMPARE(m_model->columnCount(), 0);
    }

    void fetchesRecordOnce()
    {
        QVERIFY(goesOnLine());
        // The second round downloads the file again but takes the record from the first, so just
        // one request for it is counted.
        for (const int count : {1, 2}) {
            m_model->downloadPatch(m_model->index(1));
            QTRY_COMPARE_WITH_TIMEOUT(m_answers.size(), count, patience);
            QVERIFY(m_answers.last().second.data.contains("\"Breathing filter\""));
        }
        QCOMPARE(m_service->targets("/patches/102").size(), 1);
        // The listed excerpt has given way to the full text of the record.
        QVERIFY(text(1, Model::ROLE_DESCRIPTION)
                    .endsWith("\nPlug your keyboard into MIDI A and play."));
    }

    void newSearchLeavesNobodyWaiting()
    {
        QVERIFY(goesOnLine());
        // The second page waits for this picture, which keeps its task busy during all that
        // follows.
        m_service->hold("/106.png");
        m_model->fetchMore();
        QVERIFY(isAskedFor("/106.png"));
        m_model->downloadPatch(m_model->index(0));
        const std::unique_ptr<QMimeData> drag(m_model->createMimeData(m_model->index(1)));

        // The second search replaces the first before that is sent, so "organ" never reaches the
        // service.
        m_model->search(searchFor("organ"));
        m_model->search(searchFor("echo"));
        // The silent picture holds neither up.
        QVERIFY(drag->data("application/x-zentrix-online-preset").contains("\"Breathing filter\""));
        // The download is still answered, though its row is gone, hence the invalid index.
        QCOMPARE(m_answers.size(), 1);
        QVERIFY(!m_answers[0].first);

        QVERIFY(reaches(Model::STATE_IDLING));
        QCOMPARE(m_model->rowCount(), 1);
        QCOMPARE(text(0, Model::ROLE_TITLE), "Climbing echoes");
        // The abandoned page asks for no further pictures after the one it was waiting for.
        QVERIFY(m_service->targets("/107.png").isEmpty() && m_service->targets("organ").isEmpty());
    }

    void dragWaitsForFileAlone()
    {
        QVERIFY(goesOnLine());
        // Matches the record of each preset, as their ids start with 10.
        m_service->hold("/patches/10");
        delete m_model->createMimeData(m_model->index(0)); // a cancelled drag waits for nothing
        const std::unique_ptr<QMimeData> drag(m_model->createMimeData(m_model->index(2)));
        QCOMPARE(drag->formats().size(), 5);
        // Runs only if data() handles events while it waits. Otherwise the answer would stay held.
        QTimer::singleShot(0, [this] { m_service->behave(); });
        QVERIFY(drag->data("application/x-zentrix-online-preset").contains("Chords by chance"));
        // The file of a drag goes to the drag alone, without the model's signal.
        QVERIFY(m_answers.isEmpty());
    }

    void cancelledDragHoldsUpNobody()
    {
        QVERIFY(goesOnLine());
        m_service->answer("/patches/101", {.isEndless = true});
        std::unique_ptr<QMimeData> drag(m_model->createMimeData(m_model->index(0)));
        QVERIFY(isAskedFor("/patches/101"));
        const QDeadlineTimer timeOut(patience); // of a request whose answer does not end
        // Deleted in a step of its own: reset() with a new drag would create that one before it
        // deletes the old.
        drag.reset();
        drag.reset(m_model->createMimeData(m_model->index(2)));
        QVERIFY(drag->data("application/x-zentrix-online-preset").contains("Chords by chance"));
        // Had the second drag waited for the endless request to time out, less than half the time
        // would be left.
        QVERIFY(timeOut.remainingTime() > patience / 2);
    }

    // The server accepts the connection, and then says nothing.
    void hangsUpAtItsEnd()
    {
        const int listener = socket(AF_INET, SOCK_STREAM, 0);
        // Port 0 lets the system choose one, which getsockname() then writes into the address.
        sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
        socklen_t size = sizeof address;
        auto *const name = reinterpret_cast<sockaddr *>(&address);
        QVERIFY(bind(listener, name, size) == 0 && listen(listener, 1) == 0 &&
                getsockname(listener, name, &size) == 0);
        m_model.emplace("https://127.0.0.1:" + QByteArray::number(ntohs(address.sin_port)));
        m_model->initialize(FakePresetgarden::authorityFile());
        pollfd hello{accept(listener, nullptr, nullptr), POLLIN, 0};
        // The client's first bytes show that it is in the middle of the handshake, waiting for a
        // reply that never comes.
        QCOMPARE(poll(&hello, 1, patience), 1);

        const QDeadlineTimer handshakeTimeOut(15'000);
        m_model.reset();
        // Deleting the model must break off the handshake: with more than 5 of 15 seconds left, it
        // took less than 10.
        QVERIFY(handshakeTimeOut.remainingTime() > 5000);
        close(hello.fd);
        close(listener);
    }

    // init() removes a model only before the next test, so the last one is left to this.
    void cleanupTestCase() { m_model.reset(); }
};

QTEST_MAIN(PresetgardenModelTest)
#include "presetgarden_model_test.moc"
