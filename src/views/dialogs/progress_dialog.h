#pragma once

#include <QProgressDialog>

// Wraps a long message and follows the size of its text, within the width of the window it belongs
// to.
class SizedProgressDialog : public QProgressDialog
{
    Q_OBJECT

public:
    static constexpr Qt::WindowFlags withoutCloseButton =
        Qt::Window | Qt::WindowTitleHint | Qt::CustomizeWindowHint;

    explicit SizedProgressDialog(QWidget *parent = nullptr, Qt::WindowFlags flags = {});
    SizedProgressDialog(const QString &message, const QString &cancelText, int minimum, int maximum,
                        QWidget *parent = nullptr, Qt::WindowFlags flags = {});

    // Returns when the dialog is on the screen, for work that handles no events.
    void showAtOnce();

    QSize sizeHint() const override;
    bool eventFilter(QObject *window, QEvent *event) override;

protected:
    bool event(QEvent *event) override;
    void showEvent(QShowEvent *event) override;

private:
    void installMessageLabel(const QString &message);
    void updateSize();
};

// For work that the dialog must not interrupt: Escape does nothing, while Cancel and closing it
// only emit canceled(). Some window managers add a close button to any dialog. Whoever starts the
// work when shown() is emitted hides the dialog too.
class BProgressDialog : public SizedProgressDialog
{
    Q_OBJECT

public:
    explicit BProgressDialog(QWidget *parent = nullptr, Qt::WindowFlags flags = {});
    BProgressDialog(const QString &message, const QString &cancelText, int minimum, int maximum,
                    QWidget *parent = nullptr, Qt::WindowFlags flags = {});

signals:
    void shown(); // each time

protected:
    bool event(QEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void closeEvent(QCloseEvent *event) override;

private:
    void keepOpenWhenCanceled();
};
