#pragma once

#include "engine/pipe.h"

#include <QByteArray>

// Keeps how the properties pane looked for each pipe.
class IPipePropertiesStateStore
{
public:
    virtual QByteArray getState(pipe_id_t pipe) const = 0;
    virtual void setState(pipe_id_t pipe, const QByteArray &state) = 0;
    virtual void removeState(pipe_id_t pipe) = 0;

protected:
    ~IPipePropertiesStateStore() = default;
};
