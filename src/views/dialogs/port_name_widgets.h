#pragma once

#include "model/text_limits.h"

#include <QLabel>
#include <QLineEdit>

#include <optional>

class QDialog;
class QLayout;

// Edits the name of a port. The text in grey is the name that the port has while there is no other.
class PortNameEdit final : public QLineEdit
{
    Q_OBJECT

public:
    explicit PortNameEdit(QWidget *parent = nullptr);

    QString name() const { return text().trimmed(); }
    QString shownName() const { return name().isEmpty() ? placeholderText() : name(); }
    void highlight(const QColor &color); // an invalid one: not at all

    QSize sizeHint() const override;

private:
    const PortNameValidator m_validator;
};

// A port as it looks in the grid with a name.
class PortPreview final : public QLabel
{
    Q_OBJECT

public:
    explicit PortPreview(QWidget *parent = nullptr);

    void showPort(int port, const QString &name);
};

// The last line of a dialog: what to know at the left, OK and Cancel at the right.
QLayout *layOutEnd(QDialog &dialog, QLabel *status, const char *okName);

inline constexpr QColor conflictColor{255, 174, 201};

// Whether Ctrl is down at a key or mouse event; nothing for other events.
std::optional<bool> isCtrlHeld(const QEvent &event);
