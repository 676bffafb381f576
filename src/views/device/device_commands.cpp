#include "views/device/device_commands.h"

#include "views/device/zentrix_select_dialog.h"

std::optional<ZentrixFinder::Zentrix> selectDevice(ICommAPI &ports, QWidget *parent)
{
    ZentrixSelectDialog dialog(ports, {}, true, parent);
    if (!dialog.getSelectedDevice())
        dialog.exec();
    return dialog.getSelectedDevice();
}
