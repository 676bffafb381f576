#include "base/settings.h"

std::shared_ptr<QSettings> createSettings() { return std::make_shared<QSettings>(); }
