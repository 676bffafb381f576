/*
 * Drives the parameter browser by key presses and checks what a choice does to a CC pipe, to the
 * rows that show it and to the undo stack. Each test first arms answerDialog with a handler and
 * then makes the call that opens the dialog, because the handler does its work while that call is
 * still running. The document, the undo stack and the row model are shared by the tests, and
 * init() gives each test a new document with one CC pipe.
 */
#include "views/properties/parameter_choice.h"

#include "base/pages.h"
#include "catalog/parameter_catalog.h"
#include "engine/pipe_kind.h"
#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"
#include "testing/modal_dialog.h"
#include "views/properties/pipe_model.h"

#include <QLineEdit>
#include <QListView>
#include <QMenu>
#include <QMessageBox>
#include <QTest>

namespace {

// Chooses the first controller that the browser finds for a text.
void chooseController(QWidget &browser, const QString &text)
{
    QVERIFY(QTest::qWaitForWindowActive(&browser));
    // The widgets are found by object name, so a name changed in the browser has to change here
    // too.
    auto &results = *browser.findChild<QListView *>("parameterResults");
    QVERIFY(QTest::qWaitFor([&results] { return results.isEnabled(); }));
    auto &search = *browser.findChild<QLineEdit *>("parameterSearch");
    search.setText(text);
    QTest::keyClick(&search, Qt::Key_Return);
    QTest::keyClick(&results, Qt::Key_Return);
    if (QWidget *const protocols = QApplication::activePopupWidget())
        QTest::keyClick(protocols, Qt::Key_Return);
}

} // namespace

class ParameterChoiceTest : public QObject
{
    Q_OBJECT

private slots:
    void init();
    void changesThePipeInOneStep();
    void refusesWhenThePresetHasChanged();
    void picksControllerNumbers();
    void survivesTheDocument();

private:
    pipe_t pipe() const { return m_document->getPipeById(m_model.pipeIndex()); }

    const ParameterCatalog m_catalog{shippedFile("ccnrpn.db")};
    DummySync m_sync;
    QUndoStack m_undo;
    std::unique_ptr<PipelineModel> m_document;
    BasePipeNameProvider m_names;
    PipeModel m_model{m_names};
};

void ParameterChoiceTest::init()
{
    // Commands of the previous test go before the document they belong to is replaced.
    m_undo.clear();
    m_document = std::make_unique<PipelineModel>(m_undo, m_sync);
    m_document->setCatalogSource([this] { return &m_catalog; });
    const QModelIndex cell = m_document->addNewPipe({*pipeFromTypeName("CC"), {}, {}}, {}, false);
    m_undo.clear();
    m_model.setPipe(m_document->getPipeIdAt(cell), m_document.get());
}

void ParameterChoiceTest::changesThePipeInOneStep()
{
    // Moves the row of the CC pipe, whose record tells its place.
    m_document->addNewPipe({*pipeFromTypeName("Input"), {}, {}}, m_document->index(0, 0), false);
    m_undo.clear();
    answerDialog([](QWidget &browser) { chooseController(browser, "detune"); });
    chooseParameter(m_model, nullptr);
    QVERIFY(m_catalog.parameterNameForPipe(pipe()).contains("detune", Qt::CaseInsensitive));
    // Index -1 finds the row whose value is the catalog's name for the pipe as a whole.
    QCOMPARE(m_model.indexOfParam(-1).siblingAtColumn(property::ValueColumn).data().toString(),
             m_catalog.parameterNameForPipe(pipe()));
    QCOMPARE(m_undo.count(), 1);
}

void ParameterChoiceTest::refusesWhenThePresetHasChanged()
{
    const pipe_t before = pipe();
    QString problem;
    const auto readMessage = [&problem](QWidget &box) {
        // The cast throws if another kind of dialog turns up instead of a message box.
        problem = dynamic_cast<QMessageBox &>(box).text();
        box.close();
    };
    answerDialog([&](QWidget &browser) {
        m_document->setDescription("Changed by the automation API");
        // Armed only when the browser finishes, so that readMessage meets the message that follows
        // and not the browser itself.
        connect(&dynamic_cast<QDialog &>(browser), &QDialog::finished, this,
                [&] { answerDialog(readMessage); });
        chooseController(browser, "detune");
    });
    chooseParameter(m_model, nullptr);
    QCOMPARE(problem, QString("The preset changed while choosing the parameter. Please reopen the "
                              "picker."));
    QCOMPARE(pipe(), before);
}

void ParameterChoiceTest::picksControllerNumbers()
{
    answerDialog([](QWidget &browser) { chooseController(browser, "detune"); });
    const int number = pickControllerNumber(m_document.get(), nullptr);
    answerDialog([](QWidget &browser) { chooseController(browser, "detune"); });
    chooseParameter(m_model, nullptr);
    // Both entry points get the same search, so the number returned must equal the one written to
    // parameter 1.
    QCOMPARE(number, int(pipe_get_param(pipe(), 1)));

    // A browser closed without a choice gives -1, which is no controller number.
    answerDialog([](QWidget &browser) { browser.close(); });
    QCOMPARE(pickControllerNumber(m_document.get(), nullptr), -1);
}

void ParameterChoiceTest::survivesTheDocument()
{
    answerDialog([this](QWidget &browser) {
        // The commands go while their document still exists; then the choice is made with no
        // document left.
        m_undo.clear();
        m_document.reset();
        chooseController(browser, "detune");
    });
    chooseParameter(m_model, nullptr);
    QCOMPARE(m_model.rowCount(), 0);
}

QTEST_MAIN(ParameterChoiceTest)
#include "parameter_choice_test.moc"
