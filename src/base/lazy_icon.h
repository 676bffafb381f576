#pragma once

#include <QIcon>

#include <functional>

// An icon that is made when it is first painted. To a layout it has any size that is asked for.
QIcon lazyIcon(const std::function<QIcon()> &make);
