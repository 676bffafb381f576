#include "model/preset/broken_pipes.h"

#include "engine/virtual_routing.h"

namespace {

void setBroken(MidiPipes &pipes, pipe_id_t id, bool isBroken)
{
    pipe_t record = pipes.pipe(id);
    if (record.isBroken() == isBroken)
        return;
    record.setBroken(isBroken);
    pipes.setPipe(id, record);
}

} // namespace

std::vector<pipe_id_t> brokenPipes(const MidiPipes &pipes)
{
    std::vector<pipe_id_t> broken;
    for (int id = 1; id < pipes.capacity(); ++id) {
        if (pipes.pipe(id).isBroken())
            broken.push_back(static_cast<pipe_id_t>(id));
    }
    return broken;
}

void breakLoopsAt(MidiPipes &pipes, const std::vector<pipe_id_t> &broken)
{
    // Tried on a copy: the store's listener may be the device.
    MidiPipes trial(pipes);
    for (const pipe_id_t id : brokenPipes(trial))
        setBroken(trial, id, false);
    for (const pipe_id_t id : broken)
        setBroken(trial, id, true);
    if (VirtualRouting(trial).hasLoop())
        return;
    for (const pipe_id_t id : broken) {
        setBroken(trial, id, false);
        setBroken(trial, id, VirtualRouting(trial).hasLoop());
    }

    // Breaking comes before mending, so that the loop is closed at no time.
    for (const pipe_id_t id : brokenPipes(trial))
        setBroken(pipes, id, true);
    for (const pipe_id_t id : brokenPipes(pipes))
        setBroken(pipes, id, trial.pipe(id).isBroken());
}
