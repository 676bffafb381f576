#include "device/zentrix_sync.h"

std::shared_ptr<HeapPipes> ZentrixSync::download(int &error, int)
{
    error = -1;
    return {};
}
