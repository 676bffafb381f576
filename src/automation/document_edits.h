#pragma once

#include "automation/api_values.h"

struct ApiEditor;

// Small edits of the open preset, each guarded by "expectedRevision" and made as a user's would be:
// undoable, and followed by the device. No route leads to them; clients send patches.

// Description, rows and pipes: document_edits.cpp
ApiReply apiSetDescription(ApiEditor &editor, const QJsonObject &body);
ApiReply apiMoveRow(ApiEditor &editor, const QJsonObject &body);
ApiReply apiDuplicatePipeline(ApiEditor &editor, const QJsonObject &body);
ApiReply apiInsertPipe(ApiEditor &editor, const QJsonObject &body);
ApiReply apiSetPipeParameters(ApiEditor &editor, const QJsonObject &body);
ApiReply apiRemovePipe(ApiEditor &editor, const QJsonObject &body); // in column 0 the whole row

// Comments: document_edits_comments.cpp. Only the row of their address counts.
ApiReply apiInsertComment(ApiEditor &editor, const QJsonObject &body);
ApiReply apiUpdateComment(ApiEditor &editor, const QJsonObject &body);
ApiReply apiRemoveComment(ApiEditor &editor, const QJsonObject &body);

// Mappings: document_edits_mappings.cpp. "mappingId" is the number of the record.
ApiReply apiAddMapping(ApiEditor &editor, const QJsonObject &body);
ApiReply apiReplaceMapping(ApiEditor &editor, const QJsonObject &body);
ApiReply apiRemoveMapping(ApiEditor &editor, const QJsonObject &body);
