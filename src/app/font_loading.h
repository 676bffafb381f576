#pragma once

#include <thread>

// Reads the system's font configuration, many small files, on a thread of its own. Meanwhile the
// caller can connect to the display. Join it before the first use of a font, and leave the
// environment alone until then.
std::jthread loadFontConfiguration();
