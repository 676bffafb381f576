#include "base/settings.h"

#include "testing/files.h"
#include "testing/full_disk.h"

#include <QDir>
#include <QTest>
#include <QUuid>

namespace {

constexpr Setting<int> zoom{"zoom", 100};
constexpr Setting<bool> tooltips{"tooltips", true};
const Setting<QByteArray> geometry{"insertpreviewwindow/geometry"};
const Setting<QUuid> installation{"guid"};

} // namespace

class SettingsTest : public QObject
{
    Q_OBJECT

private slots:
    void keepsValues();
    void fullDiskLeavesTheFileWhole();
    void allowsNothingUnread();
};

void SettingsTest::keepsValues()
{
    createSettings()->clear();
    QCOMPARE(zoom.value(), 100);
    QCOMPARE(tooltips.value(), true);
    QCOMPARE(geometry.value(), QByteArray());

    const QUuid id = QUuid::createUuid();
    zoom.set(150);
    tooltips.set(false);
    geometry.set(QByteArray("\x01\0\xff", 3));
    installation.set(id);
    createSettings()->sync(); // what follows is read from the file's texts

    QCOMPARE(zoom.value(), 150);
    QCOMPARE(tooltips.value(), false);
    QCOMPARE(geometry.value(), QByteArray("\x01\0\xff", 3));
    QCOMPARE(installation.value(), id);
}

void SettingsTest::fullDiskLeavesTheFileWhole()
{
    tooltips.set(false);
    const QByteArray before = fileBytes(createSettings()->fileName());
    const FullDisk disk(2000);
    geometry.set(QByteArray(3000, 'x'));
    QCOMPARE(fileBytes(createSettings()->fileName()), before);
}

void SettingsTest::allowsNothingUnread()
{
    const QString path = createSettings()->fileName();
    QFile::remove(path);
    QVERIFY(isAllowed(tooltips));
    QFile::link("nowhere", path); // as some keep their settings, before the first start
    QVERIFY(isAllowed(tooltips));
    QFile::remove(path);
    QFile::link(path, path); // Nobody can tell what it leads to, as in a folder of somebody else.
    QVERIFY(!isAllowed(tooltips));
    QFile::remove(path);
    QDir().mkpath(path); // not even root reads a folder as a file
    QVERIFY(!isAllowed(tooltips));
    QDir().rmdir(path);
}

QTEST_GUILESS_MAIN(SettingsTest)
#include "settings_test.moc"
