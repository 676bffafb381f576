#pragma once

#include "automation/api_probe_slots.h"
#include "model/document/document_context.h"
#include "workbench/workbench.h"

// The editor as the handlers of the local API see it, on the GUI thread.
struct ApiEditor {
    Workbench &bench;
    std::function<QModelIndex()> selectedCell;
    std::function<void()> announceChange; // to the MCP sessions that wait for changes
    ApiProbeSlots probes{bench};

    PipelineModel &document() const { return bench.document(); }
    DocumentContext pipeContext() const { return DocumentContext(document(), &bench.deviceInfo()); }
};
