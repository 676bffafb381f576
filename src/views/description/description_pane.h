#pragma once

#include <QWidget>

class PGDescriptionBrowser;
class PipelineModel;
class QLabel;
class QPlainTextEdit;
class QToolButton;

// The description of a preset: shown as Markdown, typed as plain text.
class DescriptionPane : public QWidget
{
    Q_OBJECT

public:
    // `document` must outlive it.
    explicit DescriptionPane(PipelineModel &document, QWidget *parent = nullptr);

    bool hasUnstoredText() const; // typed, but not yet in the document
    void storeText();
    void reset(); // forgets what was typed

signals:
    void unstoredTextChanged(bool hasUnstoredText);
    void textCut(const QString &notice);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void showDescription();
    void setEditing(bool editing);
    void showLength();

    PipelineModel &m_document;
    PGDescriptionBrowser *m_view;
    QPlainTextEdit *m_edit;
    QToolButton *m_editButton;
    QLabel *m_length;
};
