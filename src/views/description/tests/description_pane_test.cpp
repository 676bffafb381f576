/*
 * Drives a DescriptionPane through its child widgets, found by object name, and through the
 * PipelineModel that it shows. One test types, leaves the editor, undoes, and lets the document
 * change between key strokes; the other gives the view a table that is small as text but huge when
 * laid out.
 */
#include "views/description/description_pane.h"

#include "model/document/pipeline_model.h"
#include "model/dummy_sync.h"

#include <QPlainTextEdit>
#include <QSignalSpy>
#include <QTest>
#include <QTextBrowser>
#include <QToolButton>

class DescriptionPaneTest : public QObject
{
    Q_OBJECT

private slots:
    void leavingTheEditorStoresWhatFits();
    void showsLittleOfAHugeTable();
};

void DescriptionPaneTest::leavingTheEditorStoresWhatFits()
{
    QUndoStack undoStack;
    DummySync sync;
    PipelineModel document(undoStack, sync);
    DescriptionPane pane(document);
    pane.show();
    // The editor can only get the keyboard focus in an active window.
    QVERIFY(QTest::qWaitForWindowActive(&pane));
    auto *const edit = pane.findChild<QPlainTextEdit *>("descriptionEdit");
    auto *const view = pane.findChild<QTextBrowser *>("descriptionView");
    bool isUnstored = false;
    connect(&pane, &DescriptionPane::unstoredTextChanged, this,
            [&isUnstored](bool hasUnstoredText) { isUnstored = hasUnstoredText; });

    document.setDescription("Top\nEnd");
    QCOMPARE(edit->textCursor().position(), 0);
    document.setDescription("Another preset");
    QCOMPARE(edit->textCursor().position(), 0);
    document.setDescription({});
    pane.findChild<QToolButton *>("editDescription")->click();
    QVERIFY(edit->hasFocus());
    // These are 1024 characters but 1025 bytes in UTF-8, where "é" takes two. The whole letter is
    // expected to go, not half of it.
    edit->insertPlainText(QString("x").repeated(1023) + "é");
    QVERIFY(pane.hasUnstoredText() && isUnstored);
    QSignalSpy cut(&pane, &DescriptionPane::textCut);
    // Tab moves the focus out of the editor, and that stores the text.
    QTest::keyClick(edit, Qt::Key_Tab);
    QCOMPARE(cut.size(), 1);

    QCOMPARE(document.getDescription(), QString("x").repeated(1023));
    QVERIFY(!pane.hasUnstoredText());
    QVERIFY(edit->isHidden() && view->isVisible());
    undoStack.undo();
    QVERIFY(view->toPlainText().isEmpty());
    QVERIFY(!isUnstored);

    // An AI client changes what somebody types.
    pane.findChild<QToolButton *>("editDescription")->click();
    QTest::keyClicks(edit, "Bas");
    document.setDescription("Bass and pad");
    QTest::keyClick(edit, 'e');
    // The cursor stays behind "Bas", so the new letter gives "Bas" + "e" + "s and pad".
    QCOMPARE(edit->toPlainText(), QString("Bases and pad"));
    document.setDescription("# Bases and pad\n\nBases and pad");
    QTest::keyClick(edit, 't');
    // The old text is now found behind a heading of 17 characters, line breaks included. The
    // cursor moves with it from 4 to 21, not to the same word in the heading.
    QCOMPARE(edit->toPlainText(), QString("# Bases and pad\n\nBasets and pad"));
    edit->moveCursor(QTextCursor::End);
    document.setDescription("By a client:\n# Bases and pad\n\nBasets and pad\n- CC 1: filter");
    QTest::keyClick(edit, 's');
    QVERIFY(edit->toPlainText().contains("pads\n- CC 1"));
    edit->setPlainText("Pad");
    edit->moveCursor(QTextCursor::End);
    document.setDescription("# Pad\n\nPad\n- CC 1: Pad");
    QTest::keyClick(edit, 's');
    // "Pad" occurs three times; the cursor belongs to the one that is a line of its own.
    QCOMPARE(edit->toPlainText(), QString("# Pad\n\nPads\n- CC 1: Pad"));
}

// Its description has no more than the usual bytes.
void DescriptionPaneTest::showsLittleOfAHugeTable()
{
    QUndoStack undoStack;
    DummySync sync;
    PipelineModel document(undoStack, sync);
    DescriptionPane pane(document);
    document.setDescription("<b>a</b>" + QString("|").repeated(100) + "\n-|-\n" +
                            QString("|\n").repeated(100));
    const QTextDocument &shown = *pane.findChild<QTextBrowser *>("descriptionView")->document();
    QVERIFY(shown.toPlainText().contains("<b>a</b>"));
    // About a hundred rows of a hundred columns would make some 10,000 cells, each with a block or
    // more.
    QVERIFY(shown.blockCount() < 2500);
}

QTEST_MAIN(DescriptionPaneTest)
#include "description_pane_test.moc"
