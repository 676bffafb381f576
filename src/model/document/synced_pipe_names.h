#pragma once

#include "model/pipes/port_names.h"

class ISync;
class PipelineModel;

// The port names of a document: its own, then those of the device, then the built-in ones. Both
// must outlive it.
class SyncedPipeNameProvider final : public BasePipeNameProvider
{
public:
    SyncedPipeNameProvider(const ISync &sync, const PipelineModel &document)
        : m_sync(sync), m_document(document)
    {}

    QString portName(int *origin, PortDir direction, port_t port, int mode) const override;

private:
    QString nameFrom(Origin origin, PortDir direction, port_t port) const;

    const ISync &m_sync;
    const PipelineModel &m_document;
};
