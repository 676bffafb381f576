#pragma once

#include "model/pipes/port_names.h"

class PipelineModel;

// Names a port as the preset does, else as the device does, else by its built-in name. The document
// must outlive the provider.
class SyncedPipeNameProvider final : public BasePipeNameProvider
{
public:
    explicit SyncedPipeNameProvider(const PipelineModel &document) : m_document(document) {}

    QString portName(int *origin, PortDir direction, port_t port, int mode) const override;

private:
    QString nameFrom(Origin origin, PortDir direction, port_t port) const;

    const PipelineModel &m_document;
};
