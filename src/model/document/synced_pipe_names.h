#pragma once

#include "model/pipes/port_names.h"

class PipelineModel;

// The port names of a document, which must outlive it: its own, then those of the device, then the
// built-in ones.
class SyncedPipeNameProvider final : public BasePipeNameProvider
{
public:
    explicit SyncedPipeNameProvider(const PipelineModel &document) : m_document(document) {}

    QString portName(int *origin, PortDir direction, port_t port, int mode) const override;

private:
    QString nameFrom(Origin origin, PortDir direction, port_t port) const;

    const PipelineModel &m_document;
};
