/*
 * Provides a line edit for comments that are limited in bytes rather than characters, and a small
 * dialog around it. A validator refuses text that is too long, while a label inside the field
 * shows the length used after every change.
 */
#include "views/grid/comment_edit.h"

#include "model/text_limits.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QToolTip>
#include <QVBoxLayout>

CommentEdit::CommentEdit(int byteLimit, QWidget *parent)
    : QLineEdit(parent), m_byteLimit(byteLimit), m_length(new QLabel(this))
{
    // The line edit does not take ownership of a validator, so it is made a child to be deleted
    // along with it.
    auto *const validator = new StringLengthInBytesValidator(byteLimit);
    validator->setParent(this);
    setValidator(validator);
    m_length->setEnabled(false);
    connect(this, &QLineEdit::textChanged, this, &CommentEdit::showLength);
    connect(this, &QLineEdit::inputRejected, this, [this] {
        QToolTip::showText(mapToGlobal({0, height()}),
                           tr("This is too long: there is room for %1 bytes.").arg(m_byteLimit),
                           this);
    });
    // No textChanged has come for the empty text yet, so the first length is set here.
    showLength();
}

// The length stands inside the field, right of the text.
void CommentEdit::showLength()
{
    constexpr int gap = 6;
    m_length->setText(tr("%1 / %2").arg(utf8Length(text())).arg(m_byteLimit));
    m_length->resize(m_length->sizeHint().width(), height());
    m_length->move(width() - m_length->width() - gap, 0);
    setTextMargins(0, 0, m_length->width() + gap, 0);
}

// The label is placed from the right edge, so it has to move whenever the width changes.
void CommentEdit::resizeEvent(QResizeEvent *event)
{
    QLineEdit::resizeEvent(event);
    showLength();
}

QString commentCutNotice(int byteLimit)
{
    return CommentEdit::tr("The comment was cut off after %1 bytes.").arg(byteLimit);
}

// Returns an empty string only when cancelled, because OK stays disabled while the text is blank.
// An accepted comment is returned as typed, with any spaces around it.
QString askForComment(int byteLimit, QWidget *parent)
{
    QDialog dialog(parent);
    dialog.setObjectName("commentDialog");
    dialog.setWindowTitle(CommentEdit::tr("Add Comment"));
    auto *const edit = new CommentEdit(byteLimit, &dialog);
    edit->setMinimumWidth(edit->fontMetrics().averageCharWidth() * 60);
    auto *const buttons =
        new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, &dialog);
    QPushButton *const ok = buttons->button(QDialogButtonBox::Ok);
    ok->setEnabled(false);
    auto *const layout = new QVBoxLayout(&dialog);
    layout->addWidget(edit);
    layout->addWidget(buttons);

    QObject::connect(edit, &QLineEdit::textChanged, ok,
                     [ok](const QString &text) { ok->setEnabled(!text.trimmed().isEmpty()); });
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    return dialog.exec() == QDialog::Accepted ? edit->text() : QString();
}
