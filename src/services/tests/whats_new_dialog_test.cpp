/*
 * Renders a WhatsNewDialog from fixed news entries and checks which lines its two check boxes let
 * through, and which update it offers for a pair of installed versions. Shown builds the dialog as
 * the menu command would and finds the widgets by their object names. No test calls exec(): the
 * dialog is read after rendering, or shown and then sent key presses and clicks.
 */
#include "services/whats_new_dialog.h"

#include "testing/recorded_usage.h"

#include <QCheckBox>
#include <QLabel>
#include <QPushButton>
#include <QTest>
#include <QTextBrowser>

namespace {

// Each entry stands for one case: both programs with text, a firmware without text, the editor
// alone, the firmware alone, and neither. The last one must not appear under any filter.
const std::vector<NewsEntry> entries{
    {"03.03", {"1.18.0", "E18", "https://host/talk"}, {"1.18.0", "F18", ""}},
    {"02.02", {"1.17.0", "B17", ""},                  {"1.17.0", "", ""}   },
    {"01.02", {"1.16.0", "E16", ""},                  {}                   },
    {"01.01", {},                                     {"1.16.0", "F16", ""}},
    {"00.00", {},                                     {}                   },
};
const FeedVersionInfo latest{
    1, {"1.18.0", false, {}, {}},
     {"1.18.0", false, {}, {}}
};

struct Shown {
    Shown(const QString &editor, const QString &firmware, bool required = false)
    {
        dialog.renderEntries({entries, editor, firmware}, latest,
                             {WhatsNewScenario::MenuCommand, false, required});
    }

    // Name and widget type must both match a child of the dialog, as findChild() returns null
    // otherwise.
    template <typename Widget> Widget &part(const char *name)
    {
        return *dialog.findChild<Widget *>(name);
    }

    // Has to stay above the dialog, which is constructed with it and must be destroyed first.
    QWidget window;
    WhatsNewDialog dialog{window};
};

} // namespace

class WhatsNewDialogTest : public QObject
{
    Q_OBJECT

private slots:
    void filters_data();
    void filters();
    void offers_data();
    void offers();
};

void WhatsNewDialogTest::filters_data()
{
    QTest::addColumn<bool>("editor");
    QTest::addColumn<bool>("firmware");
    QTest::addColumn<QString>("lines");

    // With editor 1.17.0 and firmware 1.16.0 installed, a higher version is labelled newer, an
    // equal one current, and editor 1.16.0 gets no label.
    const QString both = "02.02|Current Editor 1.17.0 & Newer Firmware 1.17.0|B17";
    const QString e18 = "Newer Editor 1.18.0|E18|Discussion", f18 = "Newer Firmware 1.18.0|F18";
    const QString e16 = "01.02|Editor 1.16.0|E16", f16 = "01.01|Current Firmware 1.16.0|F16";
    const auto lines = [](const QStringList &parts) { return parts.join('|'); };
    QTest::newRow("all") << true << true << lines({"03.03", e18, f18, both, e16, f16});
    // An entry that covers both programs keeps its whole heading under either filter, while an
    // entry of the other program goes together with its date.
    QTest::newRow("editor") << true << false << lines({"03.03", e18, both, e16});
    QTest::newRow("firmware") << false << true << lines({"03.03", f18, both, f16});
    QTest::newRow("none") << false << false << "You are curious! :)|Here's some blank space:";
}

void WhatsNewDialogTest::filters()
{
    QFETCH(bool, editor);
    QFETCH(bool, firmware);
    Shown shown("1.17.0", "1.16.0");
    shown.part<QCheckBox>("cbEditor").setChecked(editor);
    shown.part<QCheckBox>("cbFirmware").setChecked(firmware);
    QTEST(shown.part<QTextBrowser>("browser").toPlainText().trimmed().replace(QRegExp(" *\n"), "|"),
          "lines");
}

void WhatsNewDialogTest::offers_data()
{
    QTest::addColumn<QString>("editor");
    QTest::addColumn<QString>("firmware");
    QTest::addColumn<bool>("required");
    QTest::addColumn<QString>("title");
    QTest::addColumn<QString>("info"); // a part of it
    QTest::addColumn<int>("choice");

    // With both programs outdated the editor is offered, and the firmware is only mentioned in the
    // text.
    QTest::newRow("both") << "1.17.0"
                          << "1.16.0" << false << "Editor Update Required First"
                          << "1.18.0 is available too!</b> (Current version is 1.16.0)" << 4;
    // An empty firmware version stands for no device, so no firmware update is reported.
    QTest::newRow("editor, no device") << "1.17.0"
                                       << "" << false << "Editor Update Available"
                                       << "(Current version is 1.17.0). Click the download" << 4;
    QTest::newRow("firmware") << "1.18.0"
                              << "1.16.0" << false << "Firmware Update Available"
                              << "available!</b> (Current version is 1.16.0)" << 5;
    QTest::newRow("required") << "1.18.0"
                              << "1.16.0" << true << "Firmware Update Required!"
                              << "</b> <b>It is a required update!</b> (" << 5;
    // Every text contains the empty string, so here the title and the hidden button carry the
    // check.
    QTest::newRow("nothing") << "1.18.0"
                             << "1.18.0" << false << "What's New?"
                             << "" << 0;
}

void WhatsNewDialogTest::offers()
{
    QFETCH(QString, editor);
    QFETCH(QString, firmware);
    QFETCH(bool, required);
    QFETCH(QString, info);
    QFETCH(int, choice);
    const RecordedUsage usage;
    Shown shown(editor, firmware, required);

    QTEST(shown.dialog.windowTitle(), "title");
    QVERIFY(shown.part<QLabel>("infoLabel").text().contains(info));
    QCOMPARE(shown.part<QCheckBox>("cbEditor").isChecked(), !required);
    QPushButton &action = shown.part<QPushButton>("btnAction");
    // The dialog is not shown yet, so isVisible() would be false in every row. isHidden() tells
    // whether the button itself was hidden.
    QCOMPARE(action.isHidden(), choice == 0);
    shown.dialog.show();
    QTest::keyClick(&shown.dialog, Qt::Key_Return); // meant for what the user was doing
    QVERIFY(shown.dialog.isHidden());
    QCOMPARE(shown.dialog.result(), 0);
    // click() works on a button whose dialog is closed, and replaces the result that the Return
    // key left.
    action.click();
    QCOMPARE(shown.dialog.result(), choice);
    QCOMPARE(usage.named("wn_shown").value(0)["eu"].toBool(), choice == 4);
    QCOMPARE(usage.named("wn_shown").value(0)["fu"].toBool(), firmware == "1.16.0");
}

QTEST_MAIN(WhatsNewDialogTest)
#include "whats_new_dialog_test.moc"
