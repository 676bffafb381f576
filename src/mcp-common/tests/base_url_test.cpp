/*
 * Checks which base URLs loopbackOrigin accepts and what it makes of them. The table pairs a URL
 * with the origin expected from it, and the test function runs once per row. An accepted URL is
 * cut down to scheme, host and port; a refused one gives an empty result, which the table writes
 * as "none".
 */
#include "mcp-common/base_url.h"

#include <QTest>

class BaseUrlTest : public QObject
{
    Q_OBJECT

private slots:
    void takesOnlyPlainHttpToThisMachine_data()
    {
        QTest::addColumn<QString>("baseUrl");
        QTest::addColumn<QString>("origin");
        QTest::newRow("as the editor writes it") << "http://127.0.0.1:4711"
                                                 << "http://127.0.0.1:4711";
        // User, path, query and fragment are dropped, while the port stays although 80 is the
        // default of http.
        QTest::newRow("more than an origin") << "http://me@localhost:80/a?b#c"
                                             << "http://localhost:80";
        QTest::newRow("IPv6") << "http://[::1]:4711/"
                              << "http://[::1]:4711";
        QTest::newRow("another scheme") << "https://127.0.0.1:4711"
                                        << "none";
        QTest::newRow("no scheme") << "127.0.0.1:4711"
                                   << "none";
        QTest::newRow("over-long port") << "http://127.0.0.1:99999999999"
                                        << "none";
        QTest::newRow("host that begins alike") << "http://127.0.0.1.evil.example:80"
                                                << "none";
        // What stands before the @ is a user and password, so the real host is the one after it.
        QTest::newRow("loopback as the user") << "http://127.0.0.1:80@evil.example"
                                              << "none";
    }

    void takesOnlyPlainHttpToThisMachine()
    {
        QFETCH(QString, baseUrl);
        QTEST(QString(loopbackOrigin(baseUrl).value_or("none")), "origin");
    }
};

QTEST_GUILESS_MAIN(BaseUrlTest)
#include "base_url_test.moc"
