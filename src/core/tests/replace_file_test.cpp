/*
 * Replaces files in temporary folders and checks what is left: the old content after a full disk,
 * the access list and mode after a success, and no access for others where only the owner may
 * read.
 */
#include "core/replace_file.h"

#include "testing/access_list.h"
#include "testing/files.h"
#include "testing/full_disk.h"

#include <QTemporaryDir>
#include <QTest>

class ReplaceFileTest : public QObject
{
    Q_OBJECT

private slots:
    void keepsOldFileOnFullDisk_data()
    {
        QTest::addColumn<int>("size");
        // A small file fails only when the buffer is flushed, a large one already while it is
        // written.
        QTest::newRow("fits into Qt's buffer") << 2'000;
        QTest::newRow("is written at once") << 200'000;
    }
    void keepsOldFileOnFullDisk()
    {
        QFETCH(int, size);
        const QTemporaryDir folder;
        const QString path = folder.filePath("song");
        putFile(path, "old");
        // The lambda ends the life of the FullDisk before the results are checked.
        const auto written = [&] {
            const FullDisk disk(100);
            return replaceFile(path, QByteArray(size, 'x'));
        }();
        QVERIFY(!written);
        QCOMPARE(written.error().step, FileFailure::Writing);
        QCOMPARE(written.error().reason, qt_error_string(EFBIG));
        QCOMPARE(fileBytes(path), QByteArray("old"));
        // No temporary file may stay behind either.
        QCOMPARE(QDir(folder.path()).entryList(QDir::Files), QStringList{"song"});
    }

    void keepsAccessList_data()
    {
        QTest::addColumn<QString>("holder");
        QTest::addColumn<QByteArray>("list");
        QTest::newRow("of the file") << "song" << QByteArray(ownList);
        // The folder gets its list after the file was made, so the file has none, but the
        // temporary file that replaces it would inherit one.
        QTest::newRow("none, but one for new files") << "." << QByteArray(newFilesList);
    }
    void keepsAccessList()
    {
        QFETCH(QString, holder);
        QFETCH(QByteArray, list);
        const QTemporaryDir folder;
        const QString path = folder.filePath("song");
        putFile(path, "old");
        if (!putAccessList(folder.filePath(holder), list))
            QSKIP("The disk keeps no access control lists.");
        const QByteArray before = accessListOf(path);
        const QFile::Permissions mode = QFile::permissions(path);
        QVERIFY(replaceFile(path, "new"));
        QCOMPARE(accessListOf(path), before);
        QCOMPARE(QFile::permissions(path), mode);
    }

    void keepsSecretFromOthers()
    {
        const QTemporaryDir folder;
        const QString path = folder.filePath("token");
        putFile(path, "old");
        // Readable by others at first, so that merely keeping the old mode would fail.
        QFile::setPermissions(path, QFile::permissions(path) | QFile::ReadOther);
        QVERIFY(replaceFile(path, "new", FileReaders::OwnerOnly));
        QCOMPARE(fileBytes(path), QByteArray("new"));
        QVERIFY(!(QFile::permissions(path) & (QFile::ReadGroup | QFile::ReadOther)));
    }
};

QTEST_GUILESS_MAIN(ReplaceFileTest)
#include "replace_file_test.moc"
