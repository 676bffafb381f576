/*
 * Tests what an open editor stores once the value under it has changed from elsewhere. A test
 * shows a pipe, opens the editor of a parameter and then changes the record, either with
 * modifyPipeLive, which adds no undo step, or with setPipeParameter, which does. takeOverTyping()
 * lets typing that is under way become a step of its own before such a change. The tests then
 * leave the editor and compare the stored value and the undo stack. Editors go away through the
 * event loop, so their QPointers are awaited with QTRY_VERIFY.
 */
#include "base/finish_editing.h"
#include "engine/kind_params.h"
#include "views/properties/tests/shown_pipe.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QSpinBox>

using namespace property;

// What becomes of an open editor when a control, an AI client or somebody else changes the preset
class OpenEditorTest : public QObject, ShownPipe
{
    Q_OBJECT

private slots:
    void initTestCase() { registerEditorValueTypes(); }
    // Qt Test calls only the slots of this class, so the set-up of the fixture, which is no
    // QObject, is passed on from here.
    void init() { ShownPipe::init(); }

    void leavesAloneWhatAControllerTurns_data();
    void leavesAloneWhatAControllerTurns();
    void countsATypedNoteAlsoWithReturn();
    void leavesAloneAnOptionThatAControllerTurns_data();
    void leavesAloneAnOptionThatAControllerTurns();
    void staysOpenWhileOthersEdit_data();
    void staysOpenWhileOthersEdit();
    void typedValueIsAnEditOfWhatOthersHaveSet_data();
    void typedValueIsAnEditOfWhatOthersHaveSet();
    void takesOverNoHalfNote();
    void showsWhatOthersMakeOfAnUntouchedNumber();
    void losesTheKeysForALostEditor_data();
    void losesTheKeysForALostEditor();
    void closesWhenItsCellIsReadOtherwise_data();
    void closesWhenItsCellIsReadOtherwise();
};

void OpenEditorTest::leavesAloneWhatAControllerTurns_data()
{
    QTest::addColumn<QString>("typed");
    QTest::addColumn<Qt::Key>("end");
    QTest::addColumn<int>("repetitions");
    QTest::newRow("left") << "" << Qt::Key_Tab << 9;
    QTest::newRow("left with Return") << "" << Qt::Key_Return << 9;
    QTest::newRow("cancelled") << "4" << Qt::Key_Escape << 9;
    // 4 is also what the editor opened with, yet typing it counts as an edit: it goes over the 9
    // from the controller.
    QTest::newRow("unless the first value is typed") << "4" << Qt::Key_Tab << 4;
    QTest::newRow("or another one") << "5" << Qt::Key_Tab << 5;
}

void OpenEditorTest::leavesAloneWhatAControllerTurns()
{
    QFETCH(QString, typed);
    QFETCH(Qt::Key, end);
    show("Delay");
    const QPointer<QWidget> editor = open(3);
    m_document->modifyPipeLive(m_model->pipeIndex(), {
                                                         {3, 9}
    });
    takeOverTyping();
    QTest::keyClicks(editor, typed);
    QTest::keyClick(editor, end);
    QTRY_VERIFY(!editor);
    QTEST(stored(3), "repetitions");
    // Where the 9 stays there is nothing to take back, and undo() below does nothing on an empty
    // stack. Otherwise the one step leads back to 9, the controller's value, not to the 4 from
    // before.
    QCOMPARE(m_undo->count(), stored(3) == 9 ? 0 : 1);
    m_undo->undo();
    QCOMPARE(stored(3), 9);
}

void OpenEditorTest::countsATypedNoteAlsoWithReturn()
{
    show("Note Remap");
    const int before = stored(1);
    const QPointer<QWidget> editor = open(1);
    m_document->modifyPipeLive(m_model->pipeIndex(), {
                                                         {1, 62}
    });
    // The same value as on opening: a comparison with the first value alone would take this for no
    // edit and leave the 62.
    QTest::keyClicks(editor, QString::number(before)); // which becomes the name of the note
    QTest::keyClick(editor, Qt::Key_Return);
    QTRY_VERIFY(!editor);
    QCOMPARE(stored(1), before);
    m_undo->undo();
    QCOMPARE(stored(1), 62);
}

void OpenEditorTest::leavesAloneAnOptionThatAControllerTurns_data()
{
    QTest::addColumn<bool>("isListOpen");
    QTest::newRow("left with Tab") << false;
    QTest::newRow("after Return in its list") << true;
}

void OpenEditorTest::leavesAloneAnOptionThatAControllerTurns()
{
    QFETCH(bool, isListOpen);
    show("CC LFO");
    const QPointer<QComboBox> editor = open<QComboBox>(lfo_param::waveform);
    if (isListOpen)
        QTRY_VERIFY(editor->view()->isVisible());
    m_document->modifyPipeLive(m_model->pipeIndex(), {
                                                         {lfo_param::waveform, 4}
    });
    // Return on the option that was current when the list opened is no choice, so it must not
    // write that option over the 4.
    if (isListOpen)
        QTest::keyClick(editor->view(), Qt::Key_Return);
    QTest::keyClick(editor, Qt::Key_Tab);
    QTRY_VERIFY(!editor);
    QCOMPARE(stored(lfo_param::waveform), 4);
    QCOMPARE(m_undo->count(), 0);
}

void OpenEditorTest::staysOpenWhileOthersEdit_data()
{
    QTest::addColumn<Qt::Key>("end");
    QTest::addColumn<int>("repetitions");
    QTest::newRow("entered") << Qt::Key_Return << 12;
    // Escape goes back to 4, the value on opening, not to the 1 that was taken over on the way.
    QTest::newRow("cancelled") << Qt::Key_Escape << 4;
}

void OpenEditorTest::staysOpenWhileOthersEdit()
{
    QFETCH(Qt::Key, end);
    show("Delay");
    const QPointer<QWidget> editor = open(delay_param::repetitions);
    const auto editFeedback = [this](int value) {
        takeOverTyping();
        m_document->setPipeParameter(m_model->pipeIndex(), pipe(), delay_param::feedback, value);
    };
    editFeedback(7);
    QCoreApplication::processEvents();
    QTest::keyClick(editor, Qt::Key_1);
    editFeedback(8);
    QTest::keyClick(editor, Qt::Key_2);
    QTest::keyClick(editor, end);
    QTRY_VERIFY(!editor);
    QTEST(stored(delay_param::repetitions), "repetitions");

    // Each step takes back what it is about.
    for (const auto &[repetitions, feedback] : {
             // Four steps lie on the stack: feedback 7, repetitions 1, feedback 8 and the end of
             // the editing, to 12 or back to 4. Undoing the last three must leave the feedback of
             // others in place until its own turn comes.
             std::pair(1, 8), {1, 7},
               {4, 7}
    }) {
        m_undo->undo();
        QCOMPARE(stored(delay_param::repetitions), repetitions);
        QCOMPARE(stored(delay_param::feedback), feedback);
    }
}

void OpenEditorTest::typedValueIsAnEditOfWhatOthersHaveSet_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<int>("param");
    QTest::addColumn<QString>("typed");
    QTest::addColumn<int>("others");
    QTest::addColumn<int>("last");
    constexpr int repetitions = delay_param::repetitions;
    QTest::newRow("number") << "Delay" << repetitions << "12" << 9 << 12;
    QTest::newRow("number from before") << "Delay" << repetitions << "4" << 9 << 4;
    QTest::newRow("no number") << "Delay" << repetitions << "1x" << 9 << 9;
    QTest::newRow("note") << "Note Remap" << 1 << "62" << 70 << 62;
    QTest::newRow("note from before") << "Note Remap" << 1 << "60" << 70 << 60;
}

void OpenEditorTest::typedValueIsAnEditOfWhatOthersHaveSet()
{
    QFETCH(QString, kind);
    QFETCH(int, param);
    QFETCH(QString, typed);
    QFETCH(int, others);
    show(*pipeFromTypeName(kind));
    const int before = stored(param);
    const QPointer<QWidget> editor = open(param);
    QTest::keyClicks(editor, typed);
    takeOverTyping();
    m_document->setPipeParameter(m_model->pipeIndex(), pipe(), param, others);
    // Must not bring the typed text back over their value, although the editor still holds it.
    takeOverTyping(); // for their next edit
    QCOMPARE(stored(param), others);
    QCoreApplication::processEvents();
    QTest::keyClick(editor, Qt::Key_Tab);
    QTRY_VERIFY(!editor);
    QTEST(stored(param), "last");
    // Only the row without a number ends at the others' value, and there no step of the editor
    // lies on top to be undone.
    if (stored(param) != others)
        m_undo->undo();
    QCOMPARE(stored(param), others);
    m_undo->setIndex(0);
    QCOMPARE(stored(param), before);
}

void OpenEditorTest::takesOverNoHalfNote()
{
    show("Note Remap");
    const QPointer<QWidget> editor = open(1);
    QTest::keyClick(editor, Qt::Key_Up);
    takeOverTyping();
    QCOMPARE(m_undo->count(), 1);
    const int stepped = stored(1);
    // C and C# are no whole notes, and even C#4 waits for Return. With C-1 at 0, C4 is 60 and C#4
    // is 61.
    for (const char key : {'C', '#', '4'}) {
        QTest::keyClick(editor, key);
        takeOverTyping();
        QCOMPARE(stored(1), stepped);
    }
    QTest::keyClick(editor, Qt::Key_Return);
    QTRY_VERIFY(!editor);
    QCOMPARE(stored(1), 61);
    QCOMPARE(m_undo->count(), 2);
}

void OpenEditorTest::showsWhatOthersMakeOfAnUntouchedNumber()
{
    show("Transpose");
    open(1);
    takeOverTyping();
    m_document->setPipeParameter(m_model->pipeIndex(), pipe(), 1, 7);
    QTRY_COMPARE(qobject_cast<QSpinBox *>(m_view->indexWidget(cell(1)))->value(), 7);
    QTest::keyClicks(QApplication::focusWidget(), "12");
    QCOMPARE(stored(1), 12);

    m_view->setFocus();
    open(1);
    takeOverTyping();
    m_document->setPipeParameter(m_model->pipeIndex(), pipe(), 1, 5);
    // The editor still holds the 12 from its opening, and leaving it untouched must not write that
    // over the 5.
    m_view->setFocus(); // before the editor shows it
    QCOMPARE(stored(1), 5);
}

void OpenEditorTest::losesTheKeysForALostEditor_data()
{
    QTest::addColumn<bool>("typesOn");
    QTest::newRow("until the user looks up") << false;
    QTest::newRow("but not for ever") << true;
}

void OpenEditorTest::losesTheKeysForALostEditor()
{
    QFETCH(bool, typesOn);
    show("Transpose");
    const QPointer<QWidget> editor = open(1);
    show("Chance"); // whose first parameter is a check box
    m_view->setCurrentIndex(cell(bypassParam));
    // The cell of the open editor is gone, but the user types on. If these keys reached the table,
    // Space would toggle the check box that is now current.
    for (const Qt::Key key : {Qt::Key_2, Qt::Key_Return, Qt::Key_Space, Qt::Key_Tab, Qt::Key_Space})
        QTest::keyClick(QApplication::focusWidget(), key);
    QCOMPARE(m_undo->count(), 0);
    QVERIFY(QTest::qWaitFor([this, typesOn] {
        // Typing on must not hold the focus off for ever: the view has to get it back in either
        // row, and then Space toggles again.
        if (typesOn && !m_view->hasFocus())
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_2);
        return m_view->hasFocus();
    }));
    QTest::keyClick(m_view.get(), Qt::Key_Space);
    QCOMPARE(m_undo->count(), 1);
}

// A controller that drives "Sync to BPM" turns a division into a number of hertz, or back.
void OpenEditorTest::closesWhenItsCellIsReadOtherwise_data()
{
    QTest::addColumn<bool>("followsClock");
    QTest::newRow("the list of divisions") << true;
    QTest::newRow("the number of hertz") << false;
}

void OpenEditorTest::closesWhenItsCellIsReadOtherwise()
{
    QFETCH(bool, followsClock);
    pipe_t lfo = *pipeFromTypeName("CC LFO");
    pipe_set_param(lfo, lfo_param::syncToBPM, followsClock);
    pipe_set_param(lfo, lfo_param::rate, 24);
    show(lfo);
    const QPointer<QWidget> editor = open(lfo_param::rate);
    QVERIFY(editor);
    // Both in one change: 24 was a division and 512 is a number of hertz, or the reverse, so the
    // open editor can no longer stand for the cell.
    m_document->modifyPipeLive(m_model->pipeIndex(),
                               {
                                   {lfo_param::syncToBPM, !followsClock},
                                   {lfo_param::rate,      512          }
    });
    // Leaving it now must write nothing, or its reading of the old 24 would replace the 512.
    m_view->setFocus();
    QTRY_VERIFY(!editor);
    QCOMPARE(stored(lfo_param::rate), 512);
    QCOMPARE(m_undo->count(), 0);
}

QTEST_MAIN(OpenEditorTest)
#include "open_editor_test.moc"
