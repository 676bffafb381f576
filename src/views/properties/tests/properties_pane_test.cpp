/*
 * Drives a PropertiesPane as a user would and checks what it shows and what it writes to the
 * document. For each test init() makes a new pane, while the document and its undo stack live on
 * through the whole run. A test first calls show(), which adds a pipe and hands it to the pane's
 * model; change() then edits that pipe in the document and waits until the model has reported its
 * new rows.
 */
#include "views/properties/properties_pane.h"

#include "engine/pipe_kind.h"
#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"
#include "views/properties/pipe_preview.h"

#include <QAction>
#include <QLabel>
#include <QScrollBar>
#include <QSignalSpy>
#include <QTest>
#include <QToolBar>
#include <QTreeView>

using namespace property;

// Because pipes and undo steps pile up from test to test, a test compares with a count taken at
// its start or clears the undo stack first.
class PropertiesPaneTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { registerEditorValueTypes(); }
    void init();
    void showsNewMappings();
    void keepsItsPlaceWhenRowsChange();
    void goesToTheParameterThatChangedTheRows();
    void tellsWhatItShows();
    void keepsTheWidthThatTheUserChose();
    void actionsEditThePipe();
    void actionComesAfterWhatWasTyped();
    void previewsSomeKinds_data();
    void previewsSomeKinds();

private:
    void show(const char *kind);
    void change(ParamIndex param, std::uint32_t value);
    // Without a current row the data is an invalid variant, which toInt() turns into 0.
    ParamIndex currentParam() const
    {
        return m_pane->view().currentIndex().data(ParamIdRole).toInt();
    }

    // The order of the members matters: the document refers to the undo stack and the sync object,
    // and the pane to the names, so each is declared after what it uses and destroyed before it.
    DummySync m_sync;
    QUndoStack m_undo;
    PipelineModel m_document{m_undo, m_sync};
    BasePipeNameProvider m_names;
    std::unique_ptr<PropertiesPane> m_pane;
    pipe_id_t m_id = 0;
};

void PropertiesPaneTest::init()
{
    m_pane = std::make_unique<PropertiesPane>(m_names);
    m_pane->resize(300, 250);
    m_pane->show();
}

void PropertiesPaneTest::show(const char *kind)
{
    // The input pipe is added once, so that the document has a row 0 for index(0, 1), the place
    // given for the pipes under test.
    if (m_document.isEmpty())
        m_document.addNewPipe({*pipeFromTypeName("Input"), {}, {}}, {}, false);
    m_id = m_document.getPipeIdAt(
        m_document.addNewPipe({*pipeFromTypeName(kind), {}, {}}, m_document.index(0, 1), false));
    m_pane->model().setPipe(m_id, &m_document);
}

// The rows follow in the next pass of the event loop.
void PropertiesPaneTest::change(ParamIndex param, std::uint32_t value)
{
    // The spy has to exist before the edit, or a signal sent at once would be missed. A failed
    // check here returns from change() alone; the calling test goes on but counts as failed.
    QSignalSpy shown(&m_pane->model(), &PipeModel::pipeShown);
    m_document.setPipeParameter(m_id, m_document.getPipeById(m_id), param, value);
    QTRY_COMPARE(shown.size(), 1);
}

void PropertiesPaneTest::showsNewMappings()
{
    constexpr ParamIndex semitones = 1;
    show("Transpose");
    PipeModel &model = m_pane->model();
    const QModelIndex param = model.indexOfParam(semitones);
    model.startMapping(param, LearnMapping);
    model.applyLearnedMapping({{}, 0, 7});
    // A row under a collapsed parent has an empty rectangle, so this holds only if the view has
    // opened the parameter for its new mapping.
    QVERIFY(!m_pane->view().visualRect(model.index(0, NameColumn, param)).isEmpty());
}

void PropertiesPaneTest::keepsItsPlaceWhenRowsChange()
{
    constexpr ParamIndex channel = 5, ownValue = 19, resolution = 16;
    show("CC");
    const PipeModel &model = m_pane->model();
    QTreeView &view = m_pane->view();
    for (const int slot : {7, 74})
        m_document.mapParameter(m_id, slot, {.parameter = channel});
    view.expand(model.indexOfParam(channel));
    // The second of the two mappings is current, so that falling back to the parameter's row or to
    // the first mapping would be noticed.
    view.setCurrentIndex(model.index(1, ValueColumn, model.indexOfParam(channel)));
    const QString mapping = view.currentIndex().data().toString();
    view.verticalScrollBar()->setValue(2);

    // The new resolution changes the set of rows; expansion, current mapping and scroll position
    // have to survive that.
    change(resolution, 2);
    QVERIFY(view.isExpanded(model.indexOfParam(channel)));
    QCOMPARE(view.currentIndex().parent(), model.indexOfParam(channel));
    QCOMPARE(view.currentIndex().data().toString(), mapping);
    QCOMPARE(view.verticalScrollBar()->value(), 2);

    // A row that goes away leaves its place to the one that took it.
    view.setCurrentIndex(model.indexOfParam(ownValue));
    change(resolution, 0);
    QCOMPARE(currentParam(), resolution);

    // The choice of a controller can change the kind of the pipe.
    QSignalSpy shown(&model, &PipeModel::pipeShown);
    pipe_t record = m_document.getPipeById(m_id);
    // Flips just the bits in which the two kinds differ: from cc, cc ^ cc ^ ccNrpn leaves ccNrpn.
    // Other bits of this element stay as they are.
    record[10] ^= kind::cc ^ kind::ccNrpn;
    m_document.onPipeChanged(m_id, record);
    QTRY_COMPARE(shown.size(), 1);
    QCOMPARE(currentParam(), resolution);
}

void PropertiesPaneTest::goesToTheParameterThatChangedTheRows()
{
    constexpr ParamIndex degreeCount = 19;
    show("Degree to Note");
    // With no current row there is no place to keep, so the pane has to choose the parameter that
    // was edited.
    m_pane->view().setCurrentIndex({});
    change(degreeCount, 5);
    QCOMPARE(currentParam(), degreeCount);
    // Five degrees leave no row for parameter 6.
    QVERIFY(!m_pane->model().indexOfParam(6).isValid());
}

void PropertiesPaneTest::tellsWhatItShows()
{
    // A picture is blank if it equals a copy filled with its own first pixel, whatever the
    // background colour is.
    const auto isBlank = [this] {
        const QImage picture = m_pane->view().viewport()->grab().toImage();
        QImage blank = picture;
        blank.fill(picture.pixel(0, 0));
        return picture == blank;
    };
    const auto &name = *m_pane->findChild<QLabel *>("pipeName");
    // Before a pipe is set, the view must still paint something, though the name stays hidden.
    // Setting pipe 0 below has to lead back to this state.
    QVERIFY(!isBlank() && !name.isVisible());
    show("Limiter");
    QVERIFY(name.isVisible());
    QCOMPARE(name.text(), "Limiter");
    m_pane->model().setPipe(0, &m_document);
    QVERIFY(!isBlank() && !name.isVisible());
}

void PropertiesPaneTest::keepsTheWidthThatTheUserChose()
{
    show("Transform");
    // 0 means that no width was chosen; the widths that the pane sets itself while showing a pipe
    // must not count as a choice.
    QCOMPARE(m_pane->chosenNameWidth(), 0);
    m_pane->view().setColumnWidth(NameColumn, 77);
    show("Transpose");
    QCOMPARE(m_pane->view().columnWidth(NameColumn), 77);
    QCOMPARE(m_pane->chosenNameWidth(), 77);
}

void PropertiesPaneTest::actionsEditThePipe()
{
    show("Filter");
    const QList<QAction *> actions = m_pane->findChild<QToolBar *>()->actions();
    QCOMPARE(actions.size(), 3);
    const int steps = m_undo.index();
    const pipe_t before = m_document.getPipeById(m_id);
    // Keyboard focus moves only in an active window, and Tab has to lead from the view to the
    // first tool button.
    QVERIFY(QTest::qWaitForWindowActive(m_pane.get()));
    m_pane->view().setFocus();
    QTest::keyClick(&m_pane->view(), Qt::Key_Tab);
    QTest::keyClick(m_pane->focusWidget(), Qt::Key_Space);
    QVERIFY(m_document.getPipeById(m_id) != before);
    // The action must be a single undo step, so that one undo brings back the whole record.
    QCOMPARE(m_undo.index(), steps + 1);
    m_undo.undo();
    QCOMPARE(m_document.getPipeById(m_id), before);

    // The guarded pointer turns null when the action is deleted. That may happen in a later pass
    // of the event loop, hence the waiting check.
    const QPointer<QAction> former = actions.first();
    show("Transpose");
    QTRY_VERIFY(!former);
}

// A click on a tool bar leaves the focus, and the editor, where it is.
void PropertiesPaneTest::actionComesAfterWhatWasTyped()
{
    constexpr ParamIndex secondEntry = 2;
    show("Degree to Note");
    m_undo.clear();
    QVERIFY(QTest::qWaitForWindowActive(m_pane.get()));
    m_pane->view().edit(m_pane->model().indexOfParam(secondEntry).siblingAtColumn(ValueColumn));
    QTest::keyClicks(QApplication::focusWidget(), "D#");
    auto &actions = *m_pane->findChild<QToolBar *>();
    QTest::mouseClick(actions.widgetForAction(actions.actions().first()), Qt::LeftButton);
    // The open editor has to store its text before the action runs: one step for the typing, one
    // for the action. Undoing the latter leaves the typed D#, which is 3 semitones above C.
    QCOMPARE(m_undo.count(), 2);
    m_undo.undo();
    QCOMPARE(pipe_get_param(m_document.getPipeById(m_id), secondEntry), 3u);
}

void PropertiesPaneTest::previewsSomeKinds_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<bool>("hasPreview");
    QTest::newRow("LFO") << "CC LFO" << true;
    QTest::newRow("equalizer") << "Equalizer" << true;
    QTest::newRow("another") << "Delay" << false;
}

void PropertiesPaneTest::previewsSomeKinds()
{
    QFETCH(QString, kind);
    const auto hasPreview = [&] {
        const QList<QWidget *> widgets = m_pane->findChildren<QWidget *>();
        // The cast goes by the C++ type and so doesn't depend on the widget's meta-object. The
        // lambda searches afresh at each call, as the preview comes and goes.
        return std::ranges::any_of(
            widgets, [](QWidget *widget) { return dynamic_cast<PipePreview *>(widget); });
    };
    show(qPrintable(kind));
    QTEST(hasPreview(), "hasPreview");
    m_pane->model().setPipe(0, &m_document);
    // There is no pass of the event loop in between: the preview has to be gone as soon as the
    // pipe is.
    QVERIFY(!hasPreview());
}

QTEST_MAIN(PropertiesPaneTest)
#include "properties_pane_test.moc"
