/*
 * Checks PresetFile with files on disk and bytes in memory: what a failed save leaves behind, how
 * JSON and the binary form are told apart, and which files are refused before they are read in.
 */
#include "model/files/preset_file.h"

#include "model/files/preset_stream.h"
#include "model/pipes/port_names.h"
#include "testing/failure.h"
#include "testing/files.h"

#include <QBuffer>
#include <QTemporaryDir>
#include <QTest>

#include <sys/stat.h>

class PresetFileTest : public QObject
{
    Q_OBJECT

private slots:
    void savesOnlyWhatCanBeOpenedAgain();
    void tellsFormsApartByTheirContent();
    void readsNothingWithoutAnEnd();

private:
    // Members are built from top to bottom, and each of the later two is given the one before it,
    // so their order has to stay.
    const BasePipeNameProvider m_names{};
    const DetachedPipeContext m_context{m_names};
    const PresetFile m_file{m_context};
};

// JSON has no place for comments without a pipeline.
void PresetFileTest::savesOnlyWhatCanBeOpenedAgain()
{
    PresetContent preset;
    preset.comments[0] = "Alone";
    const QTemporaryDir folder;
    const QString old = folder.filePath("old.json");
    putFile(old, "precious");

    QVERIFY(failure(m_file.write(old, preset)).contains("couldn't be saved"));
    // A save that fails has to leave the old file as it was.
    QCOMPARE(fileBytes(old), QByteArray("precious"));

    const QString binary = folder.filePath("new.zxp");
    QVERIFY(m_file.write(binary, preset));
    QCOMPARE(m_file.read(binary).value().preset.comments.values(), QStringList("Alone"));
}

void PresetFileTest::tellsFormsApartByTheirContent()
{
    QBuffer binary;
    QVERIFY(binary.open(QIODevice::WriteOnly) && writePreset(binary, PresetContent()));
    QVERIFY(m_file.parse(binary.data()));
    // A UTF-8 mark or blank space may stand before the brace. No file name is passed, so only the
    // bytes can decide.
    QVERIFY(m_file.parse("\xEF\xBB\xBF{\"version\": 1, \"rows\": []}"));
    QVERIFY(failure(m_file.parse("\n {\"rows\": 1}")).contains("rows"));
}

void PresetFileTest::readsNothingWithoutAnEnd()
{
    const QTemporaryDir folder;
    const QString large = folder.filePath("large.json"), pipe = folder.filePath("pipe.json");
    QFile file(large);
    // One byte more than 16 MiB, that is 16,777,217.
    QVERIFY(file.open(QIODevice::WriteOnly) && file.resize((16 << 20) + 1));
    QCOMPARE(mkfifo(qPrintable(pipe), 0600), 0);

    QVERIFY(failure(m_file.read(large)).contains("too large"));
    // Opening a pipe for reading would normally wait for a writer, and /dev/zero has no end, so
    // both must be refused early.
    for (const QString &path : {pipe, QString("/dev/zero")})
        QVERIFY(failure(m_file.read(path)).contains("couldn't be opened"));
}

QTEST_GUILESS_MAIN(PresetFileTest)
#include "preset_file_test.moc"
