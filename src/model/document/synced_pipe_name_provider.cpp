/*
 * Finds the name of a port for a given mode. portName goes through the places that placesToLook
 * lists, reads each with nameFrom and stops at the first name that is not empty.
 */
#include "model/document/synced_pipe_name_provider.h"

#include "model/document/pipeline_model.h"

namespace {

using Origin = IPipeNameProvider::Origin;

// The places that a mode looks in for a name, in order. The first name that is not empty counts.
std::vector<Origin> placesToLook(int mode)
{
    switch (mode) {
    case IPipeNameProvider::DeviceName:
        return {Origin::Device};
    case IPipeNameProvider::PresetName:
        return {Origin::Preset};
    case IPipeNameProvider::AnyName:
        return {Origin::Preset, Origin::Device, Origin::BuiltIn};
    case IPipeNameProvider::DeviceOrBuiltInName:
        return {Origin::Device, Origin::BuiltIn};
    // Any mode not listed above falls back to the built-in name alone.
    default:
        return {Origin::BuiltIn};
    }
}

} // namespace

QString SyncedPipeNameProvider::nameFrom(Origin origin, PortDir direction, port_t port) const
{
    // The base class is asked with AnyName whatever mode the caller gave, and without an origin,
    // as portName reports that itself.
    if (origin == BuiltIn)
        return BasePipeNameProvider::portName(nullptr, direction, port, AnyName);
    return m_document.getPortName(origin == Device ? DeviceNames : PresetNames, direction, port);
}

QString SyncedPipeNameProvider::portName(int *origin, PortDir direction, port_t port,
                                         int mode) const
{
    if (mode == NoOrigin)
        return {};
    Origin found = NoOrigin;
    QString name;
    for (const Origin place : placesToLook(mode)) {
        name = nameFrom(place, direction, port);
        if (name.isEmpty())
            continue;
        found = place;
        break;
    }
    // Callers that do not need the origin pass null. If no place has a name, it is NoOrigin.
    if (origin)
        *origin = found;
    return name;
}
