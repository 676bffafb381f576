/*
 * Asks for a port in a modal dialog with a combo box, OK and Cancel. The rows of the box stand for
 * the port numbers from 0 on, so the chosen row is returned as the port without any mapping. The
 * call blocks until the dialog is closed.
 */
#include "views/grid/port_selection.h"

#include <QComboBox>
#include <QCoreApplication>
#include <QDialog>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QStandardItemModel>
#include <QVBoxLayout>

namespace {

QString tr(const char *text) { return QCoreApplication::translate("PortSelection", text); }

QPushButton *addButton(QHBoxLayout &layout, const char *name, const QString &text)
{
    auto *const button = new QPushButton(text);
    button->setObjectName(name);
    layout.addWidget(button);
    return button;
}

} // namespace

std::optional<int> choosePort(const PortChoice &choice, QWidget *parent)
{
    QDialog dialog(parent, Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint |
                               Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint);
    dialog.setObjectName("PortSelection");
    dialog.setWindowTitle(tr("Port Selection"));

    // The widgets are made without a parent. They get the dialog as their parent when their
    // layouts are put into its layout, and are deleted with it at the end of the function.
    auto *const selection = new QComboBox;
    selection->setObjectName("selection");
    auto *const ports = new QStandardItemModel(selection);
    for (std::size_t port = 0; port < choice.labels.size(); ++port) {
        ports->appendRow(new QStandardItem(choice.labels[port]));
        // A port that is not free keeps its row, greyed out. Leaving it out would shift the rows
        // below, and the index returned at the end would no longer be the port.
        if (!choice.isFree[port])
            ports->item(port)->setFlags(Qt::NoItemFlags);
    }
    selection->setModel(ports);
    // This has to follow setModel(), which resets the current row.
    selection->setCurrentIndex(choice.current);

    auto *const buttons = new QHBoxLayout;
    QPushButton *const ok = addButton(*buttons, "okButton", tr("OK"));
    QPushButton *const cancel = addButton(*buttons, "cancelButton", tr("Cancel"));
    auto *const form = new QFormLayout;
    form->addRow(tr("Port:"), selection);
    form->labelForField(selection)->setObjectName("label");
    form->addRow(buttons);
    auto *const layout = new QVBoxLayout(&dialog);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addLayout(form);
    auto *const hint = new QLabel(tr("* Virtual ports may be greyed out to avoid loops."));
    hint->setObjectName("label_2");
    layout->addWidget(hint);

    QObject::connect(ok, &QPushButton::clicked, &dialog, &QDialog::accept);
    QObject::connect(cancel, &QPushButton::clicked, &dialog, &QDialog::reject);
    if (dialog.exec() != QDialog::Accepted)
        return {};
    return selection->currentIndex();
}
