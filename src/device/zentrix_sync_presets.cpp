#include "device/zentrix_sync.h"

std::shared_ptr<HeapPipes> ZentrixSync::download(int &error, int)
{
    error = -1;
    return {};
}

bool ZentrixSync::holdsPreset(int slot)
{
    const auto reply = transact(request::readValue(BoxComValue::IsPresetStored, slot));
    return reply && std::get<1>(reply->read<BoxComValue, quint32>()) != 0;
}
