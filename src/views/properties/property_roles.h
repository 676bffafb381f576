#pragma once

#include <Qt>

// What the properties model answers and takes beside Qt's own roles. Its delegates write a preview
// while an editor is open, and the final value once when it closes.
namespace property {

enum Column { NameColumn, ValueColumn, MapColumn };

enum Role {
    PressedRole = Qt::CheckStateRole, // a button cell under a pressed mouse button
    MappingOpRole = Qt::UserRole,
    PreviewEditRole,
    PipeRecordRole, // set: the record that the next final edit starts from
    MappingInfoRole,
    MappingModeRole,
    MappingAvailableRole,
    LiveOnlyRole,
    ParamFlagsRole,
    DependenciesRole,
    ParamIdRole,
    InactiveReasonRole,
    SelectButtonRole,
    ValueEnumRole,
    ControllerNumberRole,
    RevertEditRole // set, after PipeRecordRole: the first value, when an edit is cancelled
};

// What the buttons of the map column start.
enum MappingOp { NoMappingOp = -1, LearnMapping, RemoveMapping, AddMapping, EditMapping };

} // namespace property
