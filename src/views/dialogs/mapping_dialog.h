#pragma once

#include "engine/midi_mappings.h"
#include "views/properties/property_roles.h"

class PipeModel;
class QWidget;

// Asks for the mapping that the user wants to add or to edit, as PipeModel::mappingStarted tells,
// and hands it to the model. A new one starts as `latest`, which becomes what was entered.
void runMappingDialog(PipeModel &model, property::MappingOp operation,
                      MidiMappings::param_info_t &latest, QWidget *parent);
