/*
 * Operates the microtunings dialog on a simulated device: it clicks the buttons, answers the file
 * dialog, and compares messages, list, contents and files. ShownTunings sets up the device and the
 * dialog for each test, with "Octave" in the second slot selected. Files lie in one temporary
 * folder that lasts as long as the test object, so those written for the data rows are still there
 * when the rows run.
 */
#include "views/device/microtunings_dialog.h"

#include "testing/files.h"
#include "testing/full_disk.h"
#include "testing/linked_device.h"
#include "testing/modal_dialog.h"

#include <QApplication>
#include <QComboBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>

class MicrotuningsDialogTest : public QObject
{
    Q_OBJECT

private slots:
    void importsAndExports();
    void tellsWhatWentWrong_data();
    void tellsWhatWentWrong();
    void fitsTheScreen();
    void outlivesTheLink();

private:
    // The path is empty when the file could not be written in full.
    QString write(const QString &name, const QByteArray &text) const; // gives the path
    QString path(const QString &name) const { return m_folder.filePath(name); }

    const QTemporaryDir m_folder;
};

namespace {

// Written just as the dialog prints a tuning, with six decimals, so the same text serves for
// import, contents and export.
constexpr char pythagorean[] = "Pythagorean\n2\n203.910004\n1200.000000\n";

// A device with a tuning in the second of its slots, and the dialog that shows it.
struct ShownTunings {
    ShownTunings()
    {
        // The tuning has to be there before the dialog is built, since that fills its list only
        // once.
        if (!zentrix.connect() || !zentrix.sync.writeMicrotuning(1, {"Octave", {1200}}))
            qFatal("There is no device.");
        dialog.emplace(zentrix.sync, nullptr);
        dialog->show();
        // The change of index is what makes the dialog show the tuning.
        slot().setCurrentIndex(1);
    }
    QComboBox &slot() { return *dialog->findChild<QComboBox *>("slot"); }
    QString contents() { return dialog->findChild<QPlainTextEdit *>("contents")->toPlainText(); }
    QPushButton &button(const char *name) { return *dialog->findChild<QPushButton *>(name); }

    // Clicks the button, chooses the file, and gives the messages that follow.
    QStringList exchange(const char *buttonName, const QString &path)
    {
        return chooseFile(path, [this, buttonName] { button(buttonName).click(); });
    }

    LinkedDevice zentrix;
    // Declared after the device, so it is destroyed first; it keeps a reference to the device's
    // sync.
    std::optional<MicrotuningsDialog> dialog;
};

} // namespace

QString MicrotuningsDialogTest::write(const QString &name, const QByteArray &text) const
{
    QFile file(path(name));
    return file.open(QIODevice::WriteOnly) && file.write(text) == text.size() ? path(name)
                                                                              : QString();
}

void MicrotuningsDialogTest::importsAndExports()
{
    ShownTunings shown;
    QCOMPARE(shown.slot().itemText(0), QString("1: None"));
    QCOMPARE(shown.slot().itemText(1), QString("2: Octave"));
    QCOMPARE(shown.contents(), QString("Octave\n1\n1200.000000\n"));

    // An empty list means that no message followed.
    QCOMPARE(shown.exchange("btnImport", write("in.scl", pythagorean)), QStringList());
    QCOMPARE(shown.slot().currentText(), QString("2: Pythagorean"));
    QCOMPARE(shown.contents(), QString(pythagorean));
    QCOMPARE(shown.zentrix.sync.readMicrotuningDescription(1), QString("Pythagorean"));

    // The file exists already, and its old text must be replaced.
    QCOMPARE(shown.exchange("btnExport", write("out.scl", "old")), QStringList());
    QCOMPARE(fileBytes(path("out.scl")), QByteArray(pythagorean));
    // A name without a suffix gets ".scl".
    QCOMPARE(shown.exchange("btnExport", path("bare")), QStringList());
    QCOMPARE(fileBytes(path("bare.scl")), QByteArray(pythagorean));

    const FullDisk disk(4);
    QCOMPARE(shown.exchange("btnExport", path("out.scl")),
             QStringList("File " + path("out.scl") + " couldn't be written!"));
    // The failed export must leave the earlier file whole.
    QCOMPARE(fileBytes(path("out.scl")), QByteArray(pythagorean));
}

void MicrotuningsDialogTest::tellsWhatWentWrong_data()
{
    QTest::addColumn<QByteArray>("button");
    QTest::addColumn<QString>("path");
    QTest::addColumn<QString>("message");
    // The second line should be the number of notes, so the parser rejects this file.
    const QString notes = write("notes.scl", "Name\nTwelve notes\n");
    // The parser accepts 128 notes, but the device does not take them, so this row gets past
    // reading and fails at the upload.
    const QString large = write("large.scl", "Large\n128\n" + QByteArray("2/1\n").repeated(128));
    QTest::newRow("no tuning") << QByteArray("btnImport") << notes
                               << "Failed parsing contents of " + notes + '!';
    QTest::newRow("too long") << QByteArray("btnImport") << large << "Failed uploading to Zentrix!";
    // Nobody can create a file in /proc, whatever rights the test runs with.
    QTest::newRow("no file") << QByteArray("btnExport") << "/proc/tuning.scl"
                             << "File /proc/tuning.scl couldn't be opened for writing!";
}

void MicrotuningsDialogTest::tellsWhatWentWrong()
{
    QFETCH(QByteArray, button);
    QFETCH(QString, path);
    QFETCH(QString, message);
    ShownTunings shown;
    QCOMPARE(shown.exchange(button, path), QStringList(message));
    // A failed import must not change the list.
    QCOMPARE(shown.slot().currentText(), QString("2: Octave"));
}

void MicrotuningsDialogTest::fitsTheScreen()
{
    ShownTunings shown;
    const int width = shown.dialog->minimumSizeHint().width();
    // One line of 500 letters and nothing else: it is read as a tuning with just a description.
    QCOMPARE(shown.exchange("btnImport", write("long.scl", QByteArray(500, 'M'))), QStringList());
    QCOMPARE(shown.slot().currentText(), "2: " + QString(500, 'M'));
    QCOMPARE(shown.dialog->minimumSizeHint().width(), width);
}

void MicrotuningsDialogTest::outlivesTheLink()
{
    ShownTunings shown;
    // While the user looks for a file
    const auto unplug = [&shown] { shown.zentrix.sync.disconnectPorts(); };
    // Fires only when an event loop runs, which is in the file dialog that the click opens. By
    // then the export has taken its text.
    QTimer::singleShot(0, &*shown.dialog, unplug);
    QCOMPARE(shown.exchange("btnExport", path("saved.scl")), QStringList());
    QCOMPARE(fileBytes(path("saved.scl")), QByteArray("Octave\n1\n1200.000000\n"));
    // The status change made the dialog show the slot again, now without a tuning.
    QVERIFY(shown.contents().isEmpty());
    QVERIFY(!shown.button("btnImport").isEnabled());
    QVERIFY(!shown.button("btnExport").isEnabled());

    // The new link also enables the buttons; a click on a disabled one would do nothing.
    QVERIFY(shown.zentrix.connect());
    QTimer::singleShot(0, &*shown.dialog, unplug);
    // The upload fails, but the dialog adds no message of its own when the link is lost.
    QCOMPARE(shown.exchange("btnImport", write("in.scl", pythagorean)), QStringList());
}

QTEST_MAIN(MicrotuningsDialogTest)
#include "microtunings_dialog_test.moc"
