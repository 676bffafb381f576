#include "device/zentrix_sync.h"

quint32 ZentrixSync::monitor() { return 0; }
quint32 ZentrixSync::blockMidiControl() { return 0; }
void ZentrixSync::unblockMidiControl() {}
