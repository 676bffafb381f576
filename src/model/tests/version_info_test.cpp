/*
 * Pins how a packed version is split, written and ordered.
 */
#include "model/version_info.h"

#include <QTest>

class VersionInfoTest : public QObject
{
    Q_OBJECT

private slots:
    void comparesVersions();
};

void VersionInfoTest::comparesVersions()
{
    // Below the flag in the top byte come major 1, patch 5 and minor 0x0B = 11, in that order.
    const auto version = version_info_t::fromValue(0x8001050B);
    QCOMPARE(formatVersionTriple(version), QString("1.11.5"));
    QCOMPARE(formatVersionHexMinor(version), QString("1.0b"));
    QVERIFY((version == version_info_t{1, 11, 5})); // the flag does not count
    // The minor number decides before the patch: 11 is above 9, whatever follows.
    QVERIFY((version > version_info_t{1, 9, 200}));
}

QTEST_GUILESS_MAIN(VersionInfoTest)
#include "version_info_test.moc"
