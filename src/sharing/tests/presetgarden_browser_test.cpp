/*
 * Drives the whole pane with keys and mouse against a fake service that runs locally. Each test
 * gets a new service, a new pane and empty settings from init(), opens the pane, acts, and waits
 * for the model's state before it looks at the list. The expected titles and their order come from
 * the presets that the fake serves, five on the first page and three on the second.
 */
#include "sharing/presetgarden_browser.h"

#include "base/settings.h"
#include "sharing/presetgarden_item_delegate.h"
#include "testing/services/fake_presetgarden.h"

#include <QComboBox>
#include <QLabel>
#include <QListView>
#include <QTest>
#include <QToolButton>

using Model = PresetgardenModel;

class PresetgardenBrowserTest : public QObject
{
    Q_OBJECT

    static constexpr int patience = 60'000; // ms

    // Declared before the pane, so that it outlives the pane when both are destroyed.
    std::optional<FakePresetgarden> m_service;
    std::optional<PresetgardenBrowser> m_pane;

    // Without a name the first child of the type is taken. The child has to exist, as the pointer
    // is used unchecked.
    template <typename Widget> Widget &child(const char *name = nullptr) const
    {
        return *m_pane->findChild<Widget *>(name);
    }
    QListView &list() const { return child<QListView>("pgview"); }
    QLineEdit &field() const { return child<QLineEdit>("txtSearch"); }

    bool reaches(Model::State state)
    {
        return QTest::qWaitFor([&] { return m_pane->model().state() == state; }, patience);
    }

    // Focus can be tested only in an active window, hence the first wait. Showing the pane also
    // starts its loading, and idling means that the first page has arrived.
    bool opens()
    {
        m_pane->show();
        return QTest::qWaitForWindowActive(&*m_pane) && reaches(Model::STATE_IDLING);
    }

    // The first words of the titles, once the search has ended.
    QString found()
    {
        // The outcome is not checked here, as a search that fails shows up as a wrong list. The
        // wait is of use only if the action before it has already taken the model out of idling,
        // or else the old rows are read.
        reaches(Model::STATE_IDLING);
        QStringList words;
        for (int row = 0; row < list().model()->rowCount(); ++row)
            words +=
                m_pane->model().index(row).data(Model::ROLE_TITLE).toString().section(' ', 0, 0);
        return words.join(' ');
    }

    // Chips are laid out relative to their item, so the item's corner is added. The word has to be
    // the text of one of the row's chips.
    QPoint positionOf(int row, const QString &word) const
    {
        const QModelIndex index = list().model()->index(row, 0);
        const QPoint corner = list().visualRect(index).topLeft();
        const auto &chips =
            child<PresetgardenItemDelegate>().layoutItem(index, list().viewport()->width()).chips;
        return corner + std::ranges::find(chips, word, &TagChip::text)->rect.center().toPoint();
    }

private slots:
    void init()
    {
        // keepsSortOrder() stores an order, which would otherwise reach the tests after it.
        createSettings()->clear();
        m_pane.emplace(m_service.emplace().origin());
        m_pane->setCaBundlePath(FakePresetgarden::authorityFile());
        // Five rows with pictures 80 high need more than 400 pixels.
        m_pane->resize(500, 300); // too low for one page
    }

    void cleanup() { m_pane.reset(); }

    void retriesFromStatus()
    {
        QCOMPARE(m_pane->model().state(), Model::STATE_NONE);
        // One refused list is enough to make the whole loading fail.
        m_service->answer("/licenses/", {500});
        m_pane->show();
        QVERIFY(reaches(Model::STATE_INITIALIZING_ERROR));
        QLabel &status = child<QLabel>("statusLabel");
        QVERIFY(status.isVisible() && !field().isVisible());
        QVERIFY(status.text().contains("Error loading Presetgarden. (code -1)"));

        m_service->behave();
        // Stands for a click on the link in the status text. Field and status then change places
        // again.
        emit status.linkActivated("retry");
        QCOMPARE(found(), "Arpeggio Breathing Chords Climbing Four");
        QVERIFY(!status.isVisible() && field().isVisible());
    }

    void searchesSortsAndClears()
    {
        QVERIFY(opens());
        field().setFocus();
        // The time has colons of its own, so only the first one may separate the key from its
        // value. The \r at the end submits the search.
        QTest::keyClicks(&field(), "author:mara before:2024-05-01T00:00:00+02:00\r");
        QCOMPARE(found(), "Climbing Split");
        QVERIFY(field().hasFocus());

        // A new order keeps the filter: the same two presets come back, the other way round.
        child<QComboBox>().setCurrentText("Downloads v");
        QCOMPARE(found(), "Split Climbing");
        // The button within the field clears the words but not the order, so Split still comes
        // before Climbing among all five.
        field().findChild<QToolButton *>()->click();
        QCOMPARE(found(), "Split Breathing Climbing Arpeggio Four");
    }

    void keepsSortOrder()
    {
        createSettings()->setValue("presetgarden/order_by", "like_count_asc");
        // Loaded before the pane opens, so the first query already has the stored order.
        m_pane->loadSettings();
        QVERIFY(opens());
        QCOMPARE(found(), "Octave Meantone Chords Four Arpeggio");
        child<QComboBox>().setCurrentIndex(5);
        m_pane->saveSettings();
        QCOMPARE(createSettings()->value("presetgarden/order_by").toString(), "download_count_asc");
    }

    void searchesForPressedWord()
    {
        QVERIFY(opens());
        // "by" is no search term, so a click on it just selects the row.
        QTest::mouseClick(list().viewport(), Qt::LeftButton, {}, positionOf(1, "by"));
        QCOMPARE(list().currentIndex().row(), 1);
        // Only pressed, not released: the search must start at the press, and the button counts as
        // held for the move below.
        QTest::mousePress(list().viewport(), Qt::LeftButton, {}, positionOf(1, "ambient"));
        QTRY_COMPARE(field().text(), "category:ambient");
        QCOMPARE(found(), "Breathing Climbing");
        // The list under the pointer has been replaced since the press. Moving on with the button
        // held must not select one of the new rows.
        QMouseEvent move(QEvent::MouseMove, positionOf(0, "by"), Qt::NoButton, Qt::LeftButton, {});
        QApplication::sendEvent(list().viewport(), &move);
        QVERIFY(!list().selectionModel()->hasSelection());
    }

    void pagesOnAtEndAndRetriesFromErrorRow()
    {
        QVERIFY(opens());
        m_service->answer("&page=2", {500});
        // Going to the last row, 4, asks for the second page. Its failure adds an error row at 5,
        // which the Down key must not reach.
        list().setCurrentIndex(m_pane->model().index(4));
        QVERIFY(reaches(Model::STATE_QUERYING_ERROR));
        QTest::keyClick(&list(), Qt::Key_Down);
        QCOMPARE(list().currentIndex().row(), 4);
        QVERIFY(list().selectionModel()->isSelected(list().currentIndex()));

        m_service->behave();
        const QRect errorRow = list().visualRect(m_pane->model().index(5));
        QTest::mouseClick(list().viewport(), Qt::LeftButton, {}, errorRow.center());
        // The page that failed is fetched again and appended, with the first five still there.
        QVERIFY(found().endsWith("Four Meantone Split Octave"));
    }

    void retriesSearchThatFoundNoService()
    {
        QVERIFY(opens());
        m_service->answer("search=", {500});
        QTest::keyClicks(&field(), "split\r");
        QVERIFY(reaches(Model::STATE_QUERYING_ERROR));
        const QPoint center = list().viewport()->rect().center();
        // With no presets listed, the error row covers the middle of the view.
        QCOMPARE(Model::rowType(list().indexAt(center)), Model::TYPE_QUERYING_ERROR);

        m_service->behave();
        QTest::mouseClick(list().viewport(), Qt::LeftButton, {}, center);
        QVERIFY(!list().isVisible()); // or it would look as if nothing had been found
        QCOMPARE(found(), "Split");
        // The field now reads "split nowhere". The state is the same as after a failure, but there
        // is no row to click, since trying again would not help.
        QTest::keyClicks(&field(), " nowhere\r"); // an answer, but without presets
        QVERIFY(reaches(Model::STATE_QUERYING_ERROR));
        QVERIFY(!list().indexAt(center).isValid());
    }

    void isDisabledUntilDownloadEnds()
    {
        QVERIFY(opens());
        int code = 0;
        connect(&*m_pane, &PresetgardenBrowser::patchDownloaded,
                [&code](const PresetDownload &download) { code = download.code; });
        m_service->answer(".json", {503});
        list().setCurrentIndex(m_pane->model().index(0));
        QTest::keyPress(&list(), Qt::Key_Return);
        // The pane stays disabled while an activated preset loads. A disabled widget loses the
        // focus, so the list has to get it back afterwards.
        QVERIFY(!m_pane->isEnabled());
        QTRY_COMPARE_WITH_TIMEOUT(code, -6, patience);
        QVERIFY(m_pane->isEnabled() && list().hasFocus());
    }

    void fitsItemIntoItsWidth()
    {
        presetgarden::Patch patch;
        patch.categories = {
            {1, "", QString(200, 'm')},
            {2, "",   "next"           }
        };
        const QString text = QString("many  words\r\n").repeated(99);
        const ItemLayout item = makeItemLayout(patch, text, {400, 1, false, false}, {});
        QCOMPARE(item.imageRect, QRectF(6, 3, 80, 80));
        // Three chips precede the categories. The picture ends at 6 + 80 = 86, and text starts 3
        // further on, at 89. The long name is cut to fit into 400, which leaves no room beside it,
        // so the next chip starts a new line.
        const TagChip &wide = item.chips[3], &next = item.chips[4];
        QVERIFY(wide.text.endsWith("…") && wide.rect.left() == 89 && wide.rect.right() <= 400);
        QVERIFY(next.rect.left() == 89 && next.rect.top() > wide.rect.top());
        // One break makes two lines, however long the text is. Runs of blanks and line ends have
        // become single spaces.
        QCOMPARE(item.description.text.count('\n'), 1);
        QVERIFY(item.description.text.startsWith("many words many"));
        QVERIFY(item.sizeHint.height() > item.stats.rect.bottom());
        // A width of 104 leaves 104 - 89 = 15 pixels for text, too few for a layout, so a fixed
        // size is given.
        QCOMPARE(makeItemLayout(patch, text, {104, 1, false, false}, {}).sizeHint, QSize(80, 80));
    }
};

QTEST_MAIN(PresetgardenBrowserTest)
#include "presetgarden_browser_test.moc"
