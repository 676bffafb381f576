/*
 * Drives a real monitor window the way a user does: events written as short texts go in, and the
 * table, the tempo label, the scroll bar and the exported files are compared with what they should
 * show. Tests that need a window build their own ShownMonitor, so no rows pass from one to the
 * next. The monitor shows events with a delay, which is why rows are awaited with QTRY_COMPARE
 * after adding, while the effect of a click or a filter is compared at once. In the event texts
 * the leading number is the device time, 3125 ticks to the second.
 */
#include "views/monitor/event_monitor.h"

#include "base/settings.h"
#include "engine/pipe_kind.h"
#include "model/document/pipeline_model.h"
#include "model/document/synced_pipe_name_provider.h"
#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "testing/files.h"
#include "testing/modal_dialog.h"
#include "testing/persian_desktop.h"
#include "testing/probed_events.h"
#include "views/monitor/event_monitor_item_delegate.h"
#include "views/monitor/event_texts.h"
#include "views/properties/pipe_model.h"

#include <QAbstractItemModelTester>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QLabel>
#include <QMenu>
#include <QProgressDialog>
#include <QPushButton>
#include <QScrollBar>
#include <QSignalSpy>
#include <QTableView>
#include <QTemporaryDir>
#include <QTest>

class EventMonitorTest : public QObject
{
    Q_OBJECT

private slots:
    // Runs once before the first test, so that settings left by an earlier run are gone;
    // remembersItsSettings then loads only what was saved since.
    void initTestCase() { createSettings()->clear(); }
    void showsLines_data();
    void showsLines();
    void cutsNoUsualText();
    void readsMidi();
    void namesParameters();
    void countsTimeFromTheOrigin();
    void hidesEvents_data();
    void hidesEvents();
    void hidesALateAnswer();
    void tellsTheTempo_data();
    void tellsTheTempo();
    void followsAClockThatStartsAndStops();
    void followsTheEnd();
    void writesCsv();
    void tellsWhatWentWrong();
    void writesALongList();
    void remembersItsSettings();
    void saysWhetherItIsVisible();
};

namespace {

// A monitor on the screen with the document and parameter model it depends on, and helpers that
// read its table and work its menu.
struct ShownMonitor {
    ShownMonitor()
    {
        monitor.resize(600, 300);
        monitor.show();
    }

    template <typename Widget> Widget &part(const char *name)
    {
        // The name must be the object name of a child of exactly this kind, as findChild gives
        // null for anything else.
        return *monitor.findChild<Widget *>(name);
    }
    QTableView &view() { return part<QTableView>("eventView"); }

    void add(const QString &events) { monitor.addEvents(probedEvents(events)); }
    // Type, incoming and outgoing event of each row
    QStringList rows()
    {
        const QAbstractItemModel &model = *view().model();
        QStringList rows;
        for (int row = 0; row < model.rowCount(); ++row) {
            QStringList cells;
            // Time, in column 0, is left out. Empty cells keep their separators, so a row with
            // only an outgoing event reads "||Ch. 1 CC 3 3".
            for (int column = EventModel::Type; column < EventModel::ColumnCount; ++column)
                cells << model.index(row, column).data().toString();
            rows << cells.join('|');
        }
        return rows;
    }
    QString seconds() // of each row
    {
        QString seconds;
        for (int row = 0; row < view().model()->rowCount(); ++row)
            seconds += time(row).at(5);
        return seconds;
    }
    QString time(int row) { return view().model()->index(row, 0).data().toString(); }

    // Chooses an entry of the settings menu and answers the dialog that follows.
    void choose(const QString &text, const std::function<void(QWidget &dialog)> &answer = {})
    {
        // The handler has to be in place before the click below, which opens the menu.
        answerDialog([&text, &answer](QWidget &menu) {
            const QList<QAction *> entries = menu.actions();
            // Texts are compared with their ampersand, so callers pass "&Raw Display" in full. The
            // text must match an entry, since the result is dereferenced.
            const auto entry = std::ranges::find(entries, text, &QAction::text);
            menu.close();
            // Arranged before trigger() brings up the dialog. Entries that open none, such as
            // "&Raw Display", come without an answer.
            if (answer)
                answerAndClose(answer);
            (*entry)->trigger();
        });
        part<QPushButton>("settings").click();
    }
    void hide(const QString &side, const QString &box)
    {
        // The click flips the box, so a second call with the same box shows the events again;
        // hidesEvents relies on that.
        choose(side, [&box](QWidget &dialog) {
            dialog.findChild<QCheckBox *>(box)->click();
            dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok)->click();
        });
    }

    // The order of declaration matters: from the document on, each object is built with ones above
    // it, and destruction runs in reverse, so the monitor goes before the models it refers to.
    DummySync sync;
    QUndoStack undo;
    PipelineModel document{undo, sync};
    SyncedPipeNameProvider names{document};
    PipeModel parameters{names};
    EventMonitor monitor{parameters};
};

} // namespace

void EventMonitorTest::showsLines_data()
{
    QTest::addColumn<QStringList>("batches");
    QTest::addColumn<QStringList>("rows");

    // An incoming event opens a group, and the first outgoing one completes its row: in + out is
    // one whole row. Each later outgoing event of the group gets a row like `further`, with type
    // and incoming cell empty.
    const QString in = "Event|Ch. 1 CC 1 1|", out = "Ch. 1 CC 2 2", further = "||Ch. 1 CC 3 3";
    QTest::newRow("one event for another")
        << QStringList{"0 in cc 1 1, 0 out cc 2 2"} << QStringList{in + out};
    QTest::newRow("several") << QStringList{"0 in cc 1 1, 0 out cc 2 2, 0 out cc 3 3, 1 in cc 1 1"}
                             << QStringList{in + out, further, in};
    // The same events as in "several", cut into three batches, must give the same rows: an
    // outgoing event still finds its group when that came in an earlier batch.
    QTest::newRow("in later batches")
        << QStringList{"0 in cc 1 1", "0 out cc 2 2", "0 out cc 3 3, 1 in cc 1 1"}
        << QStringList{in + out, further, in};
    // Timed events have no incoming side. Two at the same tick form one group, and one at a later
    // tick opens the next.
    QTest::newRow("timed") << QStringList{"0 tick cc 2 2, 0 tick cc 3 3", "1 tick cc 2 2"}
                           << QStringList{"Timed||" + out, further, "Timed||" + out};
    // An outgoing event doesn't fill the empty cell of a notice but takes a row of its own below
    // it. The numbers of "caughtup" stand in the incoming and outgoing cells.
    QTest::newRow("after notices")
        << QStringList{"0 behind, 1 out cc 3 3, 2 caughtup 5 7, 2 out cc 3 3"}
        << QStringList{"Monitor behind||", further, "Monitor caught up|5|7", further};
    // The outgoing event joins the latest row, that of the dropped event, and leaves the mapping
    // row without one.
    QTest::newRow("other types") << QStringList{"0 mapping cc 1 1, 0 dropped cc 1 1, 0 out cc 2 2"}
                                 << QStringList{"Mapping|Ch. 1 CC 1 1|",
                                                "Mapped Event Drop|Ch. 1 CC 1 1|" + out};
    // An outgoing event with no row before it to belong to is not shown at all.
    QTest::newRow("of an event unknown")
        << QStringList{"0 out cc 3 3", "1 in cc 1 1"} << QStringList{in};
}

void EventMonitorTest::showsLines()
{
    QFETCH(QStringList, batches);
    QFETCH(QStringList, rows);
    ShownMonitor shown;
    // Watches the model through all the changes below and fails the test when its signals and its
    // contents disagree.
    const QAbstractItemModelTester tester(shown.view().model());
    for (const QString &batch : batches)
        shown.add(batch);
    QTRY_COMPARE(shown.rows(), rows);

    // The batches run twice. Handed over in one go, they may be taken up together; handed over
    // apart, they have to change rows that are already shown. Clearing in between must also forget
    // the open group, or the first outgoing event would join it.
    shown.part<QPushButton>("clear").click();
    QCOMPARE(shown.rows(), {});
    for (const QString &batch : batches) { // each on the screen before the next one comes
        shown.add(batch);
        QTest::qWait(60);
    }
    QTRY_COMPARE(shown.rows(), rows);
}

void EventMonitorTest::cutsNoUsualText()
{
    ShownMonitor shown;
    // Takes the width the monitor itself asks for, so that this checks the columns as they are
    // laid out at that size.
    shown.monitor.resize(shown.monitor.sizeHint().width(), 300);
    // Chosen for their long texts: a two-digit channel, a note with a sharp (61 is one above C4)
    // and three-digit values. The second and third event share a row, hence three rows.
    shown.add("0 dropped cc 100 127, 1 in on 61 ch16, 1 out on 61 ch16, 2 tick cc 100 127");
    QTRY_COMPARE(shown.rows().size(), 3);
    const QTableView &view = shown.view();
    for (int row = 0; row < view.model()->rowCount(); ++row) {
        for (int column = 0; column < EventModel::ColumnCount; ++column) {
            const QString text = view.model()->index(row, column).data().toString();
            QVERIFY2(EventMonitorItemDelegate::cellWidth(text, view) <= view.columnWidth(column),
                     qPrintable(text));
        }
    }
}

void EventMonitorTest::readsMidi()
{
    // Packets are USB MIDI events: the low half of the first byte gives the kind and with it how
    // many of the three MIDI bytes count, so "0c c0 05 00" reads "c0 05". Two-part values have
    // their low seven bits first: 7f 7f is 16383, less 8192 is 8191; 22 01 is 34 + 128 = 162
    // sixteenths, ten whole bars of 16 and 2 more, thus 11:1. The packets that start with 00 are
    // no MIDI messages, so both functions give the same words for them.
    constexpr struct {
        const char *packet, *decoded, *bytes;
    } events[] = {
        {"09 90 3c 64", "Ch. 1 Note On C4 100",     "90 3c 64"                },
        {"09 99 3c 00", "Ch. 10 Note On C4 0",      "99 3c 00"                },
        {"08 8f 3c 40", "Ch. 16 Note Off C4 64",    "8f 3c 40"                },
        {"0a a0 3c 05", "Ch. 1 Aftertouch C4 5",    "a0 3c 05"                },
        {"0b b0 07 7f", "Ch. 1 CC 7 127",           "b0 07 7f"                },
        {"0c c0 05 00", "Ch. 1 PgmChg 5",           "c0 05"                   },
        {"0d d0 05 00", "Ch. 1 Pressure 5",         "d0 05"                   },
        {"0e e0 00 00", "Ch. 1 Pitch Bend -8192",   "e0 00 00"                },
        {"0e e0 7f 7f", "Ch. 1 Pitch Bend 8191",    "e0 7f 7f"                },
        {"02 f1 35 00", "MTC 3 5",                  "f1 35"                   },
        {"02 f3 09 00", "SongSel. 9",               "f3 09"                   },
        {"02 f4 09 00", "f4 09",                    "f4 09"                   },
        {"03 f2 22 01", "SongPosPtr. 162 (11:1)",   "f2 22 01"                },
        {"05 f6 00 00", "Tune Req.",                "f6"                      },
        {"05 f7 00 00", "SysEx f7",                 "f7"                      },
        {"04 f0 43 10", "SysEx f0 43 10",           "f0 43 10"                },
        {"06 43 f7 00", "SysEx 43 f7",              "43 f7"                   },
        {"0f f8 00 00", "Clock",                    "f8"                      },
        {"0f ff 00 00", "Reset",                    "ff"                      },
        {"0f f9 00 00", "Unknown f9",               "f9"                      },
        {"0f 05 00 00", "Unknown 05",               "05"                      },
        {"00 80 00 01", "All notes off on all Ch.", "All notes off on all Ch."},
        {"00 8f 00 00", "All notes off on Ch. 16",  "All notes off on Ch. 16" },
    };
    for (const auto &[packet, decoded, bytes] : events) {
        const midi_event_t event = event_text::parse(packet);
        QCOMPARE(midiEventText(event), QString(decoded));
        QCOMPARE(midiBytesText(event), QString(bytes));
    }
}

void EventMonitorTest::namesParameters()
{
    ShownMonitor shown;
    const QModelIndex cell =
        shown.document.addNewPipe({*pipeFromTypeName("Input"), {}, {}}, {}, false);
    // Parameter events carry only a number; the name comes from the pipe that this model shows, so
    // it must be set before the rows are read.
    shown.parameters.setPipe(shown.document.getPipeIdAt(cell), &shown.document);
    const QModelIndex first = shown.parameters.index(0, 0);
    const int param = first.data(property::ParamIdRole).toInt();

    // The Input pipe has no parameter 250, so that row keeps its type and leaves the name empty
    // instead of vanishing.
    shown.add(QString("0 param %1 1, 0 out cc 2 2, 0 param 250 1").arg(param));
    QTRY_COMPARE(
        shown.rows(),
        (QStringList{"Param Chg.|" + first.data().toString() + "|Ch. 1 CC 2 2", "Param Chg.||"}));
}

void EventMonitorTest::countsTimeFromTheOrigin()
{
    ShownMonitor shown;
    // 312 / 3125 is 0.09984 s and is cut, not rounded, to .099; 4125 gives 1.320; 11250000 is
    // exactly one hour.
    shown.add("312 in clock, 4125 in clock, 11250000 in clock");
    QTRY_COMPARE(shown.rows().size(), 3);
    const auto times = [&shown] { return shown.time(0) + shown.time(1) + shown.time(2); };
    QCOMPARE(times(), " 00:00.099 00:01.320 00:00.000"); // hours do not show

    // Rows already shown are counted anew: 312 lies before the origin and reads as zero, 4125 -
    // 1000 = 3125 is one second, and 11249000 / 3125 is 3599.68 s.
    shown.monitor.setTimeOrigin(1000);
    QCOMPARE(times(), " 00:00.000 00:01.000 59:59.680");
    shown.monitor.clearTimeOrigin();
    QCOMPARE(times(), " 00:00.099 00:01.320 00:00.000");
}

void EventMonitorTest::hidesEvents_data()
{
    QTest::addColumn<QString>("side");
    QTest::addColumn<QString>("box");
    QTest::addColumn<QString>("seconds"); // of the events that stay

    // The digits are the seconds of the rows that stay, out of 0 to 5. Hiding incoming channel 1
    // takes the note of second 0, its further event of second 1 although that went out on channel
    // 3, and the note of second 2. Hiding outgoing channel 3 takes only the further event and
    // leaves its group.
    constexpr struct {
        const char *name, *side, *box, *seconds;
    } rows[] = {
        {"clocks that came in",             "&Incoming Filters...", "cbClock",   "01245"},
        {"clocks that went out",            "&Outgoing Filters...", "cbClock",   "01234"},
        {"a group with its further events", "&Incoming Filters...", "cbCh1",     "345"  },
        {"a further event",                 "&Outgoing Filters...", "cbCh3",     "02345"},
        {"notes on that mean off",          "&Incoming Filters...", "cbNoteOff", "01345"},
        {"ends of system exclusive",        "&Incoming Filters...", "cbSysEx",   "01235"},
    };
    for (const auto &[name, side, box, seconds] : rows)
        QTest::newRow(name) << QString(side) << QString(box) << QString(seconds);
}

void EventMonitorTest::hidesEvents()
{
    QFETCH(QString, side);
    QFETCH(QString, box);
    ShownMonitor shown;
    // One row for each second: a note with its answer, a further answer, a note on with velocity
    // 0, a clock that came in, the end of a system exclusive message, and a timed clock that only
    // went out.
    const QString events = "0 in on 60, 0 out on 60 ch2, 3125 out on 61 ch3, 6250 in on 62 0, "
                           "9375 in clock, 12500 in 0643f700, 15625 tick clock";
    shown.add(events);
    QTRY_COMPARE(shown.seconds(), QString("012345"));
    // Here the filter meets rows that are already shown; after the clear below it meets new ones,
    // and both ways must leave the same rows.
    shown.hide(side, box);
    QTEST(shown.seconds(), "seconds");

    shown.monitor.clear();
    shown.add(events);
    QTRY_VERIFY(!shown.seconds().isEmpty());
    QTEST(shown.seconds(), "seconds");
    // Switching the filter off brings all six rows back, so hidden events have to be kept rather
    // than dropped on arrival.
    shown.hide(side, box);
    QCOMPARE(shown.seconds(), QString("012345"));
}

// What went out for an event may come later, and be one to hide.
void EventMonitorTest::hidesALateAnswer()
{
    ShownMonitor shown;
    shown.hide("&Outgoing Filters...", "cbClock");
    shown.add("0 in cc 1 1, 0 in cc 1 1");
    QTRY_COMPARE(shown.rows().size(), 2);
    // Both outgoing events belong to the second group. Its first answer is a hidden clock, so the
    // row already on the screen disappears, and the further CC 2 2 goes with it. The first group,
    // still without an answer, stays.
    shown.add("0 out clock, 0 out cc 2 2, 0 in cc 3 3");
    QTRY_COMPARE(shown.rows(), (QStringList{"Event|Ch. 1 CC 1 1|", "Event|Ch. 1 CC 3 3|"}));
}

void EventMonitorTest::tellsTheTempo_data()
{
    QTest::addColumn<QString>("events");
    QTest::addColumn<QString>("bpm");

    const auto clocks = [](const QString &event, int count, int distance) {
        QStringList events;
        // arg() replaces every %1 in the text, so the events of one round share the same time.
        for (int i = 0; i < count; ++i)
            events << event.arg(i * distance);
        return events.join(", ");
    };
    // 26 clocks have 25 gaps of 125 ticks, one second in all; 25 clocks per second / 24 * 60 is
    // 62.5.
    QTest::newRow("steady") << clocks("%1 in clock", 26, 125) << "62.5";
    QTest::newRow("passed on") << clocks("%1 in clock, %1 out clock", 26, 125) << "62.5";
    // The expected tempo is that of the 26 clocks that went out. Counting the 52 that came in
    // would make 51 gaps in the same second, and 127.5.
    QTest::newRow("halved by the pipe")
        << clocks("%1 in clock, %1 in clock, %1 out clock", 26, 125) << "62.5";
    // The tick counter wraps at 2^32, so this clock lies 7296 ticks before time 0. That is more
    // than the two seconds, 6250 ticks, which the estimator keeps, and it must not stretch the
    // estimate.
    QTest::newRow("after a pause")
        << "4294960000 in clock, " + clocks("%1 in clock", 26, 125) << "62.5";
    QTest::newRow("one alone") << "0 in clock"
                               << "0.0";
    // Two clocks without any time between them have a duration of 0, which must not be divided by.
    QTest::newRow("at one time") << "7 in clock, 7 in clock"
                                 << "0.0";
}

void EventMonitorTest::tellsTheTempo()
{
    QFETCH(QString, events);
    ShownMonitor shown;
    shown.add(events);
    const auto &bpm = shown.part<QLabel>("bpm");
    shown.monitor.hide(); // It looks a last time.
    QTest::qWait(1);
    QTEST(bpm.text(), "bpm");
    // The label has to fall back at once, with no wait for the next look at the clocks.
    shown.part<QPushButton>("clear").click();
    QCOMPARE(bpm.text(), QString("0.0"));
}

void EventMonitorTest::followsAClockThatStartsAndStops()
{
    ShownMonitor shown;
    const auto &bpm = shown.part<QLabel>("bpm");
    QTest::qWait(700); // until the monitor rests
    // Two clocks are enough for a tempo: one gap of 125 ticks gives 2.5 * 3125 / 125 = 62.5. They
    // also have to wake the resting monitor.
    shown.add("0 in clock, 125 in clock");
    QTRY_COMPARE(bpm.text(), QString("62.5"));
    // No further event arrives, so the monitor must notice the silence by itself. The estimator
    // gives 0 only from 2500 ms after the last clock on.
    QTRY_COMPARE_WITH_TIMEOUT(bpm.text(), QString("0.0"), 20000);
}

void EventMonitorTest::followsTheEnd()
{
    ShownMonitor shown;
    QStringList events;
    // A hundred rows are more than a window 300 pixels high can show, so the bar gets a range.
    for (int i = 0; i < 100; ++i)
        events << "0 in clock";
    QScrollBar &bar = *shown.view().verticalScrollBar();
    // Waits until the range of the bar has grown, which tells that the new rows are in the view;
    // false if they don't come in time.
    const auto add = [&] {
        const int maximum = bar.maximum();
        shown.add(events.join(", "));
        return QTest::qWaitFor([&bar, maximum] { return bar.maximum() > maximum; });
    };
    QVERIFY(add());
    QCOMPARE(bar.value(), bar.maximum());
    QVERIFY(add());
    QCOMPARE(bar.value(), bar.maximum());

    // Away from the end, the view must stay where the user put it while rows are added below.
    bar.setValue(100);
    QVERIFY(add());
    QCOMPARE(bar.value(), 100);
}

void EventMonitorTest::writesCsv()
{
    ShownMonitor shown;
    // With the origin at 781, 3906 becomes 3125 ticks or 1.000 s, and 6250 becomes 5469 ticks or
    // 1.750 s. The event at 7000 is a further one of the first group and is written with that
    // group's time.
    shown.add("3906 in on 60, 3906 out clock, 7000 out on 64 0 ch16, 6250 caughtup 5 7");
    shown.monitor.setTimeOrigin(781);
    // Changes only the table: the file below still has the decoded texts, and the bytes in columns
    // of their own.
    shown.choose("&Raw Display");
    QTRY_COMPARE(shown.rows().size(), 3);

    const QTemporaryDir folder;
    const QString path = folder.filePath("events.csv");
    const auto save = [&shown] { shown.monitor.exportCsv(); };
    QCOMPARE(chooseFile(path, save), {});
    shown.monitor.clear();
    const QByteArray titles =
        "Timestamp,\"Event Type\",Incoming,Outgoing,\"Incoming Channel\",\"Incoming Data 0\","
        "\"Incoming Data 1\",\"Incoming Data 2\",\"Outgoing Channel\",\"Outgoing Data 0\","
        "\"Outgoing Data 1\",\"Outgoing Data 2\"\n";
    // Texts with a space are quoted. Channels count from 1, data bytes are hexadecimal, and a
    // clock has no channel.
    QCOMPARE(fileBytes(path),
             titles + "00:01.000,Event,\"Ch. 1 Note On C4 100\",Clock,1,90,3c,64,,f8,,\n"
                      "00:01.000,,,\"Ch. 16 Note On E4 0\",,,,,16,9f,40,00\n"
                      "00:01.750,\"Monitor caught up\",5,7,,,,,,,,\n");

    // An empty list can be exported too: it replaces the rows of the earlier file and leaves the
    // titles alone.
    QCOMPARE(chooseFile(path, save), {});
    QCOMPARE(fileBytes(path), titles);
}

void EventMonitorTest::tellsWhatWentWrong()
{
    ShownMonitor shown;
    const auto save = [&shown] { shown.monitor.exportCsv(); };
    // The suffix is added to the chosen name, and no file can be created under /proc.
    QCOMPARE(chooseFile("/proc/events", save),
             {"File /proc/events.csv couldn't be opened for writing!"});

    // The list is emptied while the user chooses the file.
    const QTemporaryDir folder;
    const QString path = folder.filePath("events.csv");
    shown.add("0 in clock");
    QCOMPARE(chooseFile(path, save), {});
    const QByteArray before = fileBytes(path);
    // Fires as soon as an event loop runs, which is the case while the file is being chosen.
    QTimer::singleShot(0, &shown.monitor, &EventMonitor::clear);
    // A list that was empty from the start gives a file with titles in writesCsv; one emptied
    // midway counts as a failure, and the file written before must survive it untouched.
    QCOMPARE(chooseFile(path, save), {"File " + path + " couldn't be written!"});
    QCOMPARE(fileBytes(path), before);
}

// Whoever can click while the file is written can clear the list.
void EventMonitorTest::writesALongList()
{
    constexpr int count = 90000;
    ShownMonitor shown;
    // Copies one parsed event instead of parsing a text of 90000.
    shown.monitor.addEvents(std::vector(count, probedEvent("0 in clock")));
    QTRY_COMPARE(shown.view().model()->rowCount(), count);
    QTimer clicks;
    clicks.callOnTimeout([&shown] {
        // The timer has no interval and fires at every turn of the event loop, also while the file
        // is being chosen. Only the progress dialog may set off the clearing, or this would become
        // the case of tellsWhatWentWrong.
        if (qobject_cast<QProgressDialog *>(QApplication::activeModalWidget()))
            shown.monitor.clear();
    });
    clicks.start();
    const QTemporaryDir folder;
    const QString path = folder.filePath("events.csv");
    QCOMPARE(chooseFile(path, [&shown] { shown.monitor.exportCsv(); }), {});
    // One line of titles and one for each event: clearing the list midway must not shorten the
    // file.
    QCOMPARE(fileBytes(path).count('\n'), 1 + count);
}

void EventMonitorTest::remembersItsSettings()
{
    {
        // The inner block ends the life of the first monitor, so the second can know the settings
        // only from storage.
        ShownMonitor shown;
        shown.monitor.loadSettings();
        shown.view().setColumnWidth(EventModel::Incoming, 123);
        shown.hide("&Incoming Filters...", "cbReset");
        shown.hide("&Outgoing Filters...", "cbCh16");
        shown.choose("&Raw Display");
        shown.monitor.saveSettings();
    }
    ShownMonitor shown;
    shown.monitor.loadSettings();
    QCOMPARE(shown.view().columnWidth(EventModel::Incoming), 123);
    // One event for each remembered setting: the reset falls to the incoming filter, the group of
    // second 1 to the outgoing filter for channel 16, and the last row shows bytes because of the
    // raw display.
    shown.add("0 in 0fff0000, 3125 in on 60, 3125 out on 60 ch16, 6250 in on 60, 6250 out on 60");
    QTRY_COMPARE(shown.rows(), QStringList("Event|90 3c 64|90 3c 64"));
}

void EventMonitorTest::saysWhetherItIsVisible()
{
    ShownMonitor shown;
    QSignalSpy spy(&shown.monitor, &EventMonitor::visibilityChanged);
    // Hidden and shown again before the event loop runs, the monitor must report just the state it
    // ends in, not a false followed by a true.
    shown.monitor.hide();
    shown.monitor.show(); // as panes do that move to another place
    QTest::qWait(10);
    QCOMPARE(spy, (QList<QVariantList>{{true}}));
    shown.monitor.hide();
    QTRY_COMPARE(spy, (QList<QVariantList>{{true}, {false}}));
}

QTEST_MAIN(EventMonitorTest)
#include "event_monitor_test.moc"
