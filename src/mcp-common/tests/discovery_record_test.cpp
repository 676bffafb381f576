/*
 * Tests the file that holds an editor's discovery record: where it lies, who can read it, what a
 * failed save leaves behind and who may remove it. The tests share one temporary folder and the
 * process environment. Before each of them, init points the state folder back there and removes
 * the record, so a test can rely on starting without one.
 */
#include "mcp-common/discovery_record.h"

#include "testing/files.h"
#include "testing/full_disk.h"

#include <QTemporaryDir>
#include <QTest>

class DiscoveryRecordTest : public QObject
{
    Q_OBJECT

    const QTemporaryDir m_folder;
    // The time does not fit in 32 bits, so a narrowing on the way to the file and back would show.
    const EditorDiscoveryRecord m_record{"me", "secret", "http://127.0.0.1:9", 1700000000123, 42};

private slots:
    void init()
    {
        qputenv("ZENTRIX_MCP_STATE_DIR", m_folder.filePath("state").toUtf8());
        // The path follows from the variable, so this has to come after setting it.
        QFile::remove(discoveryFilePath());
    }

    void makesItsFolder()
    {
        qputenv("XDG_DATA_HOME", m_folder.path().toUtf8());
        // An empty variable counts as unset, and the folder under XDG_DATA_HOME is used. Loading
        // finds no record there but still creates the folder.
        qputenv("ZENTRIX_MCP_STATE_DIR", "");
        QVERIFY(!EditorDiscoveryRecord::load());
        QVERIFY(QFile::exists(m_folder.filePath("Vornik/Zentrix Editor/mcp")));

        QDir::setCurrent(m_folder.path());
        qputenv("ZENTRIX_MCP_STATE_DIR", "near/by");
        // A relative folder is resolved against the current one. The expected path comes from
        // QDir::currentPath(), since the temporary path may lead through a link and then reads
        // differently.
        QCOMPARE(discoveryFilePath(), QDir::currentPath() + "/near/by/current-editor.json");
    }

    void savesForItsUserAlone()
    {
        QVERIFY(m_record.save());
        // QJsonObject sorts its keys, so the bytes can be compared. The time is written as a
        // string, the pid as a number.
        QCOMPARE(fileBytes(discoveryFilePath()),
                 R"({"authToken":"secret","baseUrl":"http://127.0.0.1:9","ownerId":"me",)"
                 R"("pid":42,"updatedAtMs":"1700000000123"})");
        QVERIFY(!(QFile::permissions(discoveryFilePath()) & (QFile::ReadGroup | QFile::ReadOther)));
        QVERIFY(EditorDiscoveryRecord::load() == m_record);
    }

    void keepsOldRecordAfterFailure()
    {
        QVERIFY(m_record.save());
        QVERIFY(!(EditorDiscoveryRecord{"other", "", "url"}.save()));
        // The lambda ends the FullDisk before anything is checked, so the record is read back
        // under normal conditions.
        const bool saved = [] {
            const FullDisk disk(10);
            return EditorDiscoveryRecord{"other", "token", "url"}.save();
        }();
        QVERIFY(!saved);
        QVERIFY(EditorDiscoveryRecord::load() == m_record);
    }

    void takesOnlyAFreePlace()
    {
        {
            // A failed attempt must not leave an empty or partial file, which would occupy the
            // place and keep out the next saveIfNone.
            const FullDisk disk(10);
            m_record.saveIfNone();
        }
        QVERIFY(!QFile::exists(discoveryFilePath()));
        m_record.saveIfNone();
        EditorDiscoveryRecord{"other", "token", "url"}.saveIfNone();
        QVERIFY(EditorDiscoveryRecord::load() == m_record);
    }

    void needsOnlyTheThreeTexts()
    {
        const auto loaded = [](const QByteArray &json) {
            putFile(discoveryFilePath(), json);
            return EditorDiscoveryRecord::load();
        };
        const EditorDiscoveryRecord bare{"a", "b", "c"};
        QVERIFY(loaded(R"({"ownerId":"a","authToken":"b","baseUrl":"c"})") == bare);
        // A time given as a number is passed over as if absent; it does not spoil the record.
        QVERIFY(loaded(R"({"ownerId":"a","authToken":"b","baseUrl":"c","updatedAtMs":5})") == bare);
        QVERIFY(!loaded(R"({"ownerId":1,"authToken":"b","baseUrl":"c"})"));
        QVERIFY(!loaded(R"({"ownerId":"a","authToken":"b","baseUrl":"c")"));
    }

    void removesOnlyItsOwnRecord()
    {
        // Success means that no record of this owner is left: it is also reported when there is no
        // file, or when the file belongs to another. Owners are compared with regard to case.
        QVERIFY(removeDiscoveryRecordIfOwned("me"));
        QVERIFY(m_record.save());
        QVERIFY(removeDiscoveryRecordIfOwned("ME"));
        QVERIFY(QFile::exists(discoveryFilePath()));
        QVERIFY(removeDiscoveryRecordIfOwned("me"));
        QVERIFY(!QFile::exists(discoveryFilePath()));
    }
};

QTEST_GUILESS_MAIN(DiscoveryRecordTest)
#include "discovery_record_test.moc"
