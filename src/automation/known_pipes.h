#pragma once

#include "model/preset/preset_content.h"

#include <QJsonArray>
#include <QJsonObject>

class PipelineModel;

// The operations that made these rows from the preset in JSON.
struct RowsPatch {
    const QJsonObject &preset;
    const QJsonArray &operations, &rows;
};

// The patched preset, in which a pipe that stays has the number that it has in the document. JSON
// rounds some values and leaves out those that do not apply at the moment. So the pipes that the
// patch has left as they were, or has only moved, also get back their records. `patched` is what
// was read from the new rows.
PresetContent withKnownPipes(PresetContent patched, const PipelineModel &document,
                             const RowsPatch &patch);
