#pragma once

#include <QLabel>

// A label of wrapped text that grows downwards with its text.
class StatusLabel : public QLabel
{
    Q_OBJECT

public:
    explicit StatusLabel(QWidget *parent = nullptr, Qt::WindowFlags flags = {});

    void setText(const QString &text);

protected:
    void resizeEvent(QResizeEvent *event) override;
};
