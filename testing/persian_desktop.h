#pragma once

#include <QByteArray>

// Tests that include this run as on a Persian desktop, which writes other digits than files do. Qt
// looks at the desktop's language before a test begins.
inline const bool isPersianDesktop = qputenv("LC_ALL", "fa_IR.UTF-8");
