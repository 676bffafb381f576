#pragma once

#include "automation/api_values.h"

struct ApiEditor;
struct Cell;

// The open preset as the grid shows it, whole or a pipe of it.

ApiReply apiDocumentSnapshot(ApiEditor &editor);
// Inputs and outputs also tell which ports they may use.
ApiReply apiDocumentSnapshotWithPortOptions(ApiEditor &editor);
ApiReply apiPipePortOptions(ApiEditor &editor, Cell cell);
ApiReply apiPipeMappings(ApiEditor &editor, Cell cell);

// The reply of an edit with the snapshot after it. The edit stands, so a snapshot that cannot be
// made is only a warning.
ApiReply withDocumentSnapshot(ApiEditor &editor, const ApiReply &reply);
// The reply to an edit of one pipe.
ApiReply apiEditedPipe(ApiEditor &editor, Cell cell);
