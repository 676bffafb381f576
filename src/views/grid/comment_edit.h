#pragma once

#include <QLineEdit>

class QLabel;

// Edits a comment, and tells how many of its bytes are used.
class CommentEdit : public QLineEdit
{
    Q_OBJECT

public:
    explicit CommentEdit(int byteLimit, QWidget *parent = nullptr);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void showLength();

    const int m_byteLimit;
    QLabel *const m_length;
};

// For a comment that was typed while others took its room.
QString commentCutNotice(int byteLimit);
// Empty when the user cancels.
QString askForComment(int byteLimit, QWidget *parent);
