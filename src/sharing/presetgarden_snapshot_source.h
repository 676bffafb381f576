#pragma once

#include "core/result.h"

class PresetgardenModel;

// Fills the list from a folder of prepared files, for scenes that are rendered without a network:
// "page.json" is a page as the service lists it; "snapshot.json" names the full record, the artwork
// and the file of each of its presets, and the moment that is "now" from then on.
namespace PresetgardenSnapshotSource {

Result<> load(PresetgardenModel &model, const QString &folder);

} // namespace PresetgardenSnapshotSource
