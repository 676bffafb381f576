/*
 * Makes a default name for the computer from its host name, and lets the user type another while
 * holding it to the account's limit, which counts UTF-8 bytes and not characters.
 */
#include "account-ui/computer_name_dialog.h"

#include "account/account_guards.h"
#include "core/utf8.h"

#include <QDialogButtonBox>
#include <QPushButton>
#include <QRegularExpression>

using namespace zxaccount;

QString defaultComputerName(const QString &hostName)
{
    const QString suffix = " · Linux";
    QString host = hostName.trimmed();
    host.remove(QRegularExpression("\\p{Cc}"));
    // The suffix takes 9 bytes, as its dot alone needs two, and the host gets the rest.
    host = truncateUtf8(host, maxInstallationNameBytes - suffix.toUtf8().size());
    return host.isEmpty() ? "Linux computer" : host + suffix;
}

ComputerNameDialog::ComputerNameDialog(const QString &currentName, QWidget *parent)
    : QInputDialog(parent), m_currentName(currentName)
{
    constexpr QSize smallest(440, 0);
    setWindowTitle(tr("Rename..."));
    setLabelText(tr("Computer name"));
    setOkButtonText(tr("Save"));
    setTextValue(currentName);
    ensurePolished();
    resize(sizeHint().expandedTo(smallest));
    connect(this, &QInputDialog::textValueChanged, this, &ComputerNameDialog::validate);
    // The text was set before the connection, so the first check is made by hand. It disables
    // Save, as the name is still the current one.
    validate(currentName);
}

void ComputerNameDialog::validate(const QString &text)
{
    if (const QString fitting = truncateUtf8(text, maxInstallationNameBytes); fitting != text)
        return setTextValue(fitting); // which comes here again
    QPushButton *const save = findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok);
    // Control characters are looked for in the raw text, because trimming would hide a tab at the
    // end.
    save->setEnabled(!name().isEmpty() && name() != m_currentName && !hasControlCharacter(text));
}
