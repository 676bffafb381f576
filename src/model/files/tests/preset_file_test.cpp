#include "model/files/preset_file.h"

#include "model/document/pipeline_model.h"
#include "model/dummy_sync.h"
#include "model/files/preset_stream.h"

#include <QBuffer>
#include <QTemporaryDir>
#include <QTest>

class PresetFileTest : public QObject
{
    Q_OBJECT

private slots:
    void savesOnlyWhatCanBeOpenedAgain();
    void tellsFormsApartByTheirContent();

private:
    DummySync m_sync;
    QUndoStack m_undoStack;
    PipelineModel m_document{m_undoStack, m_sync};
};

// JSON has no place for comments without a pipeline.
void PresetFileTest::savesOnlyWhatCanBeOpenedAgain()
{
    m_document.addComment({}, "Alone", false);
    const QTemporaryDir folder;
    QFile old(folder.filePath("old.json"));
    QVERIFY(old.open(QIODevice::ReadWrite) && old.write("precious") > 0 && old.flush());

    PresetFile file(m_document);
    QVERIFY(!file.write(old.fileName(), m_document.content()));
    QVERIFY2(file.error().contains("couldn't be saved"), qPrintable(file.error()));
    old.seek(0);
    QCOMPARE(old.readAll(), QByteArray("precious"));

    const QString binary = folder.filePath("new.zxp");
    QVERIFY(file.write(binary, m_document.content()));
    QVERIFY(file.error().isEmpty());
    QCOMPARE(file.read(binary)->comments.values(), QStringList("Alone"));
}

void PresetFileTest::tellsFormsApartByTheirContent()
{
    PresetFile file(m_document);
    QBuffer binary;
    QVERIFY(binary.open(QIODevice::ReadWrite) && writePreset(binary, m_document.content()));
    binary.seek(0);
    QVERIFY(file.read(binary));

    QByteArray text = "\n {\"rows\": 1}";
    QBuffer json(&text);
    QVERIFY(json.open(QIODevice::ReadOnly));
    QVERIFY(!file.read(json));
    QVERIFY2(file.error().contains("rows"), qPrintable(file.error()));
}

QTEST_MAIN(PresetFileTest)
#include "preset_file_test.moc"
