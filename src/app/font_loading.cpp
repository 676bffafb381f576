#include "app/font_loading.h"

#include <fontconfig/fontconfig.h>

#include <clocale>

std::jthread loadFontConfiguration()
{
    std::setlocale(LC_ALL, ""); // Qt would change it while the thread reads numbers
    return std::jthread(FcInit);
}
