#pragma once

#include "model/document/pipeline_model.h"
#include "model/document/synced_pipe_name_provider.h"
#include "model/pipes/pipe_descriptor.h"

// The surroundings of a document's pipes for labels and JSON: the document's port names and its
// catalog, which is not opened before a pipe asks for it. The document must outlive the context.
class DocumentContext final : public IPipeContext
{
public:
    explicit DocumentContext(const PipelineModel &document, const ILiveDeviceInfo *device = nullptr)
        : m_document(document), m_names(document), m_device(device)
    {}

    const IPipeNameProvider &names() const override { return m_names; }
    const IParameterCatalog *catalog() const override { return m_document.getParameterCatalog(); }
    const ILiveDeviceInfo *device() const override { return m_device; }
    bool hasView() const override { return false; }
    std::uint32_t liveValue(ParamIndex) const override { return 0; }

private:
    const PipelineModel &m_document;
    const SyncedPipeNameProvider m_names;
    const ILiveDeviceInfo *const m_device;
};
