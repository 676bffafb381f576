#pragma once

#include "model/preset/preset_content.h"

#include <optional>

class PipelineModel;
class QWidget;

// The commands that change port names. They run their dialog and return when the user is done.
// A preset's own names change as one undo step, the default names of the device without one.

// Begins with the name of `port`, as PipeModel::editPortNameRequested counts: outputs from 16 on.
void editPortNames(PipelineModel &document, QWidget *parent, int port = 0,
                   PortNameSet set = PresetNames);
// Edits the names of a preset before it is inserted. False when the user cancels.
bool editInsertedPortNames(PipelineModel &inserted, QWidget *parent, int port);
// Lets the user choose between the present names and those of another preset.
void importPortNames(PipelineModel &document, const PresetContent &from, QWidget *parent,
                     PortNameSet set = PresetNames);

// Which ports of a merge take the incoming name or a typed one; a bit for each.
using PortNameChoices = quint64;
// Lets the user choose the names of a preset before it is inserted: `inserted` gets them.
// Without default names the merge is about what the ports of both presets show. `choices` are those
// of the last merge, if there was one. False when the user cancels or has nothing to choose.
bool mergePortNames(const PipelineModel &document, PipelineModel &inserted, bool withDefaultNames,
                    std::optional<PortNameChoices> &choices, QWidget *parent);
