/*
 * Drives the parameter browser with mouse and keys over the shipped database. ShownPicker opens it
 * and waits until it is loaded. A test then acts on the child widgets, found by object name, and
 * checks what was chosen, the status text or the rows. Expected names, counts and addresses, such
 * as NRPN 1:17, come from that database and change with it. Settings are emptied before each test,
 * since the browser keeps its size there.
 */
#include "views/browser/parameter_picker.h"

#include "base/pages.h"
#include "catalog/parameter_catalog.h"
#include "views/browser/device_filter.h"
#include "views/browser/parameter_picker_model.h"

#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QMenu>
#include <QSemaphore>
#include <QSettings>
#include <QSignalSpy>
#include <QTest>
#include <QToolButton>

namespace {

// The browser of a catalog that is loaded, on the screen.
class ShownPicker
{
public:
    explicit ShownPicker(const IParameterCatalog &catalog, int device = 0, bool withRpns = false)
        : picker(catalog, device, false, nullptr, withRpns)
    {
        picker.show();
        // Focus and popups need an active window, and the list is enabled only once the rows are
        // loaded. A test cannot go on without either, so the program ends here.
        if (!QTest::qWaitForWindowActive(&picker) ||
            !QTest::qWaitFor([this] { return results.isEnabled(); }))
            qFatal("The browser does not open.");
    }

    template <typename Widget> Widget &find(const char *name)
    {
        return *picker.findChild<Widget *>(name);
    }
    QString status() { return find<QLabel>("parameterStatus").text(); }
    void searchFor(const QString &text)
    {
        // Return searches at once, without the delay after typing, and moves the focus to the
        // results.
        search.setText(text);
        QTest::keyClick(&search, Qt::Key_Return);
    }

    // Has to stay before the references: members are initialized in this order, and they are
    // looked up among its children.
    ParameterPicker picker;
    QLineEdit &search = find<QLineEdit>("parameterSearch");
    QListView &results = find<QListView>("parameterResults");
    DeviceFilter &device = find<DeviceFilter>("deviceFilter");
};

// Chooses a row of the open menu, or closes it for -1. Returns what stood in it.
QStringList useMenu(int row)
{
    auto *const menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
    if (!menu)
        return {"no menu"};
    QStringList entries;
    for (const QAction *action : menu->actions())
        entries << action->text();
    // The first entry is active when the menu opens, so row 1 takes one Down. For -1 the loop does
    // nothing.
    for (int i = 0; i < row; ++i)
        QTest::keyClick(menu, Qt::Key_Down);
    QTest::keyClick(menu, row < 0 ? Qt::Key_Escape : Qt::Key_Return);
    return entries;
}

} // namespace

class ParameterPickerTest : public QObject
{
    Q_OBJECT

private slots:
    void init();
    void choosesWithMouse_data();
    void choosesWithMouse();
    void choosesWithKeyboard_data();
    void choosesWithKeyboard();
    void searchesWhenTypingStops();
    void startsWithDevice_data();
    void startsWithDevice();
    void choosesDevice_data();
    void choosesDevice();
    void closesDevicesWithEscape();
    void showsProgress();
    void worksWithoutDatabase();
    void remembersGeometry();

private:
    const ParameterCatalog m_catalog{shippedFile("ccnrpn.db")};
};

void ParameterPickerTest::init() { QSettings().clear(); }

void ParameterPickerTest::choosesWithMouse_data()
{
    // The places count from the right end of the row, which has buttons for CC and NRPN.
    constexpr int nrpn = 40, cc = 110, name = 300;
    QTest::addColumn<int>("press");
    QTest::addColumn<int>("release");
    QTest::addColumn<QString>("protocol");
    QTest::newRow("CC") << cc << cc << "CC";
    QTest::newRow("NRPN") << nrpn << nrpn << "NRPN";
    QTest::newRow("from one button to the other") << cc << nrpn << "";
    QTest::newRow("from the name to a button") << name << cc << "";
    QTest::newRow("name") << name << name << "";
}

void ParameterPickerTest::choosesWithMouse()
{
    QFETCH(int, press);
    QFETCH(int, release);
    ShownPicker shown(m_catalog);
    shown.searchFor("detune");
    QWidget *const viewport = shown.results.viewport();
    const QRect row = shown.results.visualRect(shown.results.currentIndex());
    const auto place = [&row](int fromRight) {
        return QPoint(row.right() - fromRight, row.center().y());
    };
    QTest::mousePress(viewport, Qt::LeftButton, {}, place(press));
    QTest::mouseRelease(viewport, Qt::LeftButton, {}, place(release));
    // A double click on the name, 300 from the right, must not choose anything, nor change what a
    // button chose before.
    QTest::mouseDClick(viewport, Qt::LeftButton, {}, place(300));
    QTEST(shown.picker.chosenBinding()["type"].toString(), "protocol");
    QCOMPARE(shown.picker.isVisible(), shown.picker.chosenBinding().isEmpty());
}

void ParameterPickerTest::choosesWithKeyboard_data()
{
    const QStringList protocols = {"CC", "NRPN"}, nrpns = {"NRPN 1:16 (7_msb)", "NRPN 1:17 (14)"};
    QTest::addColumn<QVector<int>>("rows");
    QTest::addColumn<QVector<QStringList>>("menus");
    QTest::addColumn<int>("lsb"); // of the chosen NRPN; -1: nothing is chosen
    const auto row = [](const char *name, const QVector<int> &rows,
                        const QVector<QStringList> &menus,
                        int lsb) { QTest::newRow(name) << rows << menus << lsb; };
    // Row 1 of the first menu is NRPN and row 1 of the second is 1:17, hence LSB 17. Escape in
    // either menu leaves nothing chosen, and after Escape in the first no second menu may appear.
    row("second NRPN", {1, 1}, {protocols, nrpns}, 17);
    row("no NRPN", {1, -1}, {protocols, nrpns}, -1);
    row("no protocol", {-1}, {protocols}, -1);
}

void ParameterPickerTest::choosesWithKeyboard()
{
    QFETCH(QVector<int>, rows);
    QFETCH(int, lsb);
    ShownPicker shown(m_catalog);
    shown.searchFor("cutoff lantern 6");
    QVERIFY(shown.results.hasFocus());
    // The click returns while the menu is open: a menu that ran its own event loop would block
    // here, and useMenu would not be reached.
    QTest::keyClick(&shown.results, Qt::Key_Return);
    QVector<QStringList> menus;
    for (const int row : rows)
        menus << useMenu(row);
    QTEST(menus, "menus");
    QVERIFY(!QApplication::activePopupWidget());
    // An empty binding gives -1, which differs from an LSB of 0, so 0 would still count as chosen.
    QCOMPARE(shown.picker.chosenBinding()["lsb"].toInt(-1), lsb);
    QCOMPARE(shown.picker.result() == QDialog::Accepted, lsb >= 0);
    QCOMPARE(shown.picker.isVisible(), lsb < 0);
}

void ParameterPickerTest::searchesWhenTypingStops()
{
    ShownPicker shown(m_catalog);
    QSignalSpy searches(shown.results.model(), &QAbstractItemModel::modelReset);
    QTest::keyClicks(&shown.search, "mix");
    QVERIFY(searches.isEmpty());
    QVERIFY(searches.wait());
    QCOMPARE(shown.status(), QString("1 parameters"));
    shown.searchFor("mixed");
    // One for "mix", which came after the delay, and one for "mixed", which is there already
    // without a wait.
    QCOMPARE(searches.size(), 2);
    QCOMPARE(shown.status(), QString("No matching parameters"));
}

void ParameterPickerTest::startsWithDevice_data()
{
    QTest::addColumn<int>("device");
    QTest::addColumn<bool>("withRpns");
    QTest::addColumn<QString>("label");
    QTest::newRow("none") << 0 << false << "All devices v";
    QTest::newRow("one") << 3 << false << "Tolvane / Marrow v";
    // An id that no device has falls back to all devices.
    QTest::newRow("unknown") << 2000 << false << "All devices v";
    QTest::newRow("RPNs") << 3 << true << "Registered Parameters (RPN) v";
}

void ParameterPickerTest::startsWithDevice()
{
    QFETCH(int, device);
    QFETCH(bool, withRpns);
    ShownPicker shown(m_catalog, device, withRpns);
    QTEST(shown.device.text(), "label");
    const int rows = shown.results.model()->rowCount();

    auto &clear = shown.find<QToolButton>("clearDevice");
    QCOMPARE(clear.isEnabled(), shown.device.deviceId() != PickerDevice::All);
    clear.click();
    QCOMPARE(shown.device.deviceId(), PickerDevice::All);
    QVERIFY(!clear.isEnabled());
    QVERIFY(shown.results.model()->rowCount() >= rows);
}

void ParameterPickerTest::choosesDevice_data()
{
    QTest::addColumn<QString>("text");
    QTest::addColumn<int>("device");
    QTest::newRow("alias") << "oe-12" << 4;
    QTest::newRow("two words") << "lantern pocket" << 2;
    QTest::newRow("registered parameters") << "rpn" << +PickerDevice::Registered;
    // Device 3 is chosen before. A text that finds nothing ends in all devices, not in the old
    // choice.
    QTest::newRow("nothing found") << "oe-13" << +PickerDevice::All;
    QTest::newRow("the same as before") << "" << 3;
}

void ParameterPickerTest::choosesDevice()
{
    QFETCH(QString, text);
    ShownPicker shown(m_catalog, 3);
    auto &popup = shown.find<QFrame>("devicePopup");
    shown.device.click();
    QVERIFY(popup.isVisible());
    QTest::keyClicks(&shown.find<QLineEdit>("deviceSearch"), text);
    QTest::keyClick(&shown.find<QLineEdit>("deviceSearch"), Qt::Key_Return);
    QVERIFY(!popup.isVisible());
    QTEST(shown.device.deviceId(), "device");
    // A separate model gives the expected number. The catalog is loaded already, so its rows are
    // there without a wait.
    ParameterPickerModel expected(m_catalog, false);
    expected.setFilter({}, shown.device.deviceId());
    QCOMPARE(shown.results.model()->rowCount(), expected.rowCount());
}

void ParameterPickerTest::closesDevicesWithEscape()
{
    ShownPicker shown(m_catalog);
    auto &search = shown.find<QLineEdit>("deviceSearch");
    shown.device.click();
    QTest::keyClick(&search, Qt::Key_Down);
    QVERIFY(shown.find<QListView>("deviceResults").hasFocus());
    // The text now names a manufacturer, but Escape must choose nothing and close the popup alone.
    // The dialog stays open, although Escape normally rejects a QDialog.
    search.setText("tolvane");
    QTest::keyClick(&search, Qt::Key_Escape);
    QVERIFY(!shown.find<QFrame>("devicePopup").isVisible());
    QVERIFY(shown.picker.isVisible());
    QCOMPARE(shown.device.deviceId(), PickerDevice::All);
}

void ParameterPickerTest::showsProgress()
{
    // Its other catalog waits.
    class SlowCatalog : public ParameterCatalog
    {
    public:
        using ParameterCatalog::ParameterCatalog;
        std::function<std::shared_ptr<IParameterCatalog>()> pickerCatalogFactory() const override
        {
            // The thread that loads waits here until the test releases it, so the catalog has to
            // outlive the loading. The qualified call reaches the base factory; an unqualified one
            // would come back here and wait again.
            return [this] {
                mayLoad.acquire();
                return ParameterCatalog::pickerCatalogFactory()();
            };
        }
        mutable QSemaphore mayLoad;
    } catalog(shippedFile("ccnrpn.db"));

    ParameterPicker picker(catalog, 3, false, nullptr);
    const auto *const status = picker.findChild<QLabel *>("parameterStatus");
    const auto *const results = picker.findChild<QListView *>("parameterResults");
    const auto *const device = picker.findChild<DeviceFilter *>();
    QCOMPARE(status->text(), QString("Loading parameters..."));
    QVERIFY(!results->isEnabled() && !device->isEnabled());
    catalog.mayLoad.release();
    // Keeps the event loop running while the rows are loaded.
    QTRY_VERIFY(results->isEnabled());
    QCOMPARE(status->text(), QString("6 parameters"));
    // The device asked for before loading is still chosen after it.
    QCOMPARE(device->deviceId(), 3);
    QVERIFY(device->isEnabled());
}

void ParameterPickerTest::worksWithoutDatabase()
{
    const ParameterCatalog catalog("");
    ShownPicker shown(catalog);
    QCOMPARE(shown.status(), QString("No matching parameters — Synth catalog unavailable. Choose "
                                     "Registered Parameters (RPN) for standard controls."));
    // The test calls onChanged itself, as nobody clicks the filter. The 16 parameters need no
    // database.
    shown.device.setDevice(PickerDevice::Registered);
    shown.device.onChanged();
    QCOMPARE(shown.status(), QString("16 parameters"));
}

void ParameterPickerTest::remembersGeometry()
{
    QWidget window;
    window.setGeometry(100, 50, 1000, 800);
    const QSize first = ParameterPicker(m_catalog, 0, false, nullptr).size();
    QCOMPARE(first, QSize(740, 520));
    {
        ParameterPicker picker(m_catalog, 0, false, &window);
        // Without a stored size it takes 80 % of the window, centred: 1000 x 800 gives 800 x 640,
        // at x = 100 + (1000 - 800) / 2 = 200 and y = 50 + (800 - 640) / 2 = 130.
        QCOMPARE(picker.geometry(), QRect(200, 130, 800, 640));
        picker.resize(600, 400);
        // Closing stores the size, which the next picker takes instead of 80 %.
        picker.reject();
    }
    QCOMPARE(ParameterPicker(m_catalog, 0, false, &window).size(), QSize(600, 400));
}

QTEST_MAIN(ParameterPickerTest)
#include "parameter_picker_test.moc"
