#pragma once

#include <QAbstractSpinBox>
#include <QLineEdit>
#include <QStyle>
#include <QStyleOptionSpinBox>
#include <QToolButton>

// A spin box (`Base`) with a button at the right end of its text field.
template <typename Base> class PickerSpinBox : public Base
{
public:
    template <typename... Arguments>
    explicit PickerSpinBox(Arguments &&...arguments) : Base(std::forward<Arguments>(arguments)...)
    {
        m_button.setFocusPolicy(Qt::NoFocus);
        m_button.setCursor(Qt::ArrowCursor);
    }

    QToolButton &pickerButton() { return m_button; }

    // Shares the field between text and button; once more after the button was shown or hidden.
    void layOutField()
    {
        QStyleOptionSpinBox option;
        this->initStyleOption(&option);
        const QRect field = this->style()->subControlRect(QStyle::CC_SpinBox, &option,
                                                          QStyle::SC_SpinBoxEditField, this);
        m_button.setGeometry(field.adjusted(field.width() - buttonWidth(), 0, 0, 0));
        this->lineEdit()->setGeometry(field.adjusted(0, 0, -buttonWidth(), 0));
    }

    QSize sizeHint() const override { return Base::sizeHint() + QSize(buttonWidth(), 0); }
    QSize minimumSizeHint() const override
    {
        return Base::minimumSizeHint() + QSize(buttonWidth(), 0);
    }

protected:
    void resizeEvent(QResizeEvent *event) override
    {
        Base::resizeEvent(event);
        layOutField();
    }

private:
    int buttonWidth() const { return m_button.isHidden() ? 0 : m_button.sizeHint().width(); }

    QToolButton m_button{this};
};

// Its button, "chooseCC", stands for the choice of a controller in the parameter browser. Whoever
// makes the box connects it.
template <typename Base> class CCPickerSpinBoxBase : public PickerSpinBox<Base>
{
public:
    template <typename... Arguments>
    explicit CCPickerSpinBoxBase(Arguments &&...arguments)
        : PickerSpinBox<Base>(std::forward<Arguments>(arguments)...)
    {
        QToolButton &button = this->pickerButton();
        button.setObjectName("chooseCC");
        button.setText("...");
        button.setToolTip(Base::tr("Choose CC"));
        button.setAccessibleName(button.toolTip());
    }
};
