#pragma once

#include "views/dialogs/progress_dialog.h"

// Keeps the user from everything else while a firmware is on its way to the device. It is on the
// screen as long as it lives.
class FirmwareProgress : public BProgressDialog
{
    Q_OBJECT

public:
    FirmwareProgress(const QString &text, QWidget &window, const QString &cancelText = {});

    void showStatus(const QString &text); // at once: the next step may handle no events
};
