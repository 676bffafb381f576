#include "views/description/description_pane.h"

#include "base/finish_editing.h"
#include "base/markdown.h"
#include "core/utf8.h"
#include "model/document/pipeline_model.h"
#include "model/text_limits.h"
#include "views/description/pg_description_browser.h"

#include <QBoxLayout>
#include <QFocusEvent>
#include <QLabel>
#include <QPlainTextEdit>
#include <QToolButton>

namespace {

// A stranger may have written the text, and a small table can grow into a megabyte of HTML.
// Wherever it is cut, Qt closes what is open.
QString toPage(const QString &markdown, const QFont &font)
{
    constexpr int longestHtml = 20'000;
    if (markdown.isEmpty())
        return {};
    const QByteArray html =
        markdownToHtml(truncateUtf8(markdown, descriptionByteLimit).toUtf8(), TypedTags::Shown);
    return QString("<html><head><link rel=\"stylesheet\" type=\"text/css\" "
                   "href=\"zxi:///style_with_lists\"><style type=\"text/css\">"
                   "body, p, li, h1, h2, h3, h4, h5, h6 {font-family: \"%1\"}"
                   "</style></head><body>")
               .arg(font.family()) +
           QString::fromUtf8(html.left(longestHtml)) + "</body></html>";
}

// The style sheet asks for large letters, which suits longer texts than these. From this font they
// come out in the size of the program's.
QFont forLargeText(QFont font)
{
    constexpr double large = 1.2;
    font.setPointSizeF(QFontInfo(font).pointSizeF() / large);
    return font;
}

// A menu, a message or another program comes in between, and the focus will return.
bool isInterruption(const QFocusEvent &focusOut)
{
    return focusOut.reason() == Qt::PopupFocusReason ||
           focusOut.reason() == Qt::MenuBarFocusReason ||
           focusOut.reason() == Qt::ActiveWindowFocusReason;
}

} // namespace

DescriptionPane::DescriptionPane(PipelineModel &document, QWidget *parent)
    : QWidget(parent), m_document(document), m_view(new PGDescriptionBrowser(this)),
      m_edit(new QPlainTextEdit(this)), m_editButton(new QToolButton(this)),
      m_length(new QLabel(this))
{
    m_view->setObjectName("descriptionView");
    m_view->setPlaceholderText(tr("This preset has no description."));
    m_edit->setObjectName("descriptionEdit");
    m_edit->setTabChangesFocus(true);
    m_edit->installEventFilter(this);
    m_editButton->setObjectName("editDescription");
    m_editButton->setText(tr("Ed&it"));
    m_editButton->setCheckable(true);

    auto *const side = new QVBoxLayout;
    side->addWidget(m_editButton, 0, Qt::AlignRight);
    side->addWidget(m_length, 0, Qt::AlignRight);
    side->addStretch();
    auto *const layout = new QHBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(m_view, 1);
    layout->addWidget(m_edit, 1);
    layout->addLayout(side);

    connect(m_editButton, &QToolButton::toggled, this, &DescriptionPane::setEditing);
    connect(m_edit, &QPlainTextEdit::textChanged, this, &DescriptionPane::showLength);
    connect(m_edit, &QPlainTextEdit::modificationChanged, this,
            &DescriptionPane::unstoredTextChanged);
    connect(&document, &PipelineModel::descriptionChanged, this, &DescriptionPane::showDescription);
    onFinishEditing(
        this, [this] { storeText(); },
        [this](bool changesDescription) {
            if (changesDescription)
                storeText();
        });
    showDescription();
    setEditing(false);
}

bool DescriptionPane::hasUnstoredText() const { return m_edit->document()->isModified(); }

void DescriptionPane::storeText()
{
    if (!hasUnstoredText())
        return;
    const QString typed = m_edit->toPlainText();
    const QString kept = truncateUtf8(typed, descriptionByteLimit);
    m_document.setDescription(kept);
    showDescription(); // without what was cut off
    if (kept != typed)
        emit textCut(tr("The description was cut off after %1 bytes.").arg(descriptionByteLimit));
}

void DescriptionPane::reset()
{
    showDescription();
    m_editButton->setChecked(false);
}

void DescriptionPane::showDescription()
{
    const QString &text = m_document.getDescription();
    m_view->document()->setDefaultFont(forLargeText(font()));
    m_view->setHtml(toPage(text, font()));
    if (const QString old = m_edit->toPlainText(); old != text) {
        // Somebody may be typing there, and others add a heading above and a list below. Both may
        // have words of the text, but seldom begin with them.
        int place = m_edit->textCursor().position();
        const QString rest = old.mid(place);
        if (const int found = ('\n' + text).indexOf('\n' + old); found >= 0)
            place += found;
        else if (text.endsWith(rest))
            place = text.size() - rest.size();
        m_edit->setPlainText(text);
        QTextCursor cursor = m_edit->textCursor();
        cursor.setPosition(std::min(place, m_edit->document()->characterCount() - 1));
        m_edit->setTextCursor(cursor);
    }
    m_edit->document()->setModified(false);
    emit unstoredTextChanged(false); // Qt does not tell it when the text became empty.
}

void DescriptionPane::setEditing(bool editing)
{
    storeText();
    m_view->setVisible(!editing);
    m_edit->setVisible(editing);
    m_length->setVisible(editing);
    if (editing)
        m_edit->setFocus();
}

void DescriptionPane::showLength()
{
    m_length->setText(
        QString("%1 / %2").arg(utf8Length(m_edit->toPlainText())).arg(descriptionByteLimit));
}

bool DescriptionPane::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() == QEvent::FocusOut && !isInterruption(*static_cast<QFocusEvent *>(event)))
        m_editButton->setChecked(false);
    return QWidget::eventFilter(watched, event);
}
