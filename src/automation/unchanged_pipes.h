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

// JSON rounds some values of a pipe and leaves out those that do not apply at the moment. So the
// pipes that the patch has left as they were, or has only moved, get back their records from the
// document. `patched` is what was read from the new rows.
PresetContent withUnchangedPipes(PresetContent patched, const PipelineModel &document,
                                 const RowsPatch &patch);
