#pragma once

#include "engine/pipe_kind.h"

namespace midilib {

// A kind that sends notes on as other notes. Those that sound have to end when it starts to do so
// in another way. Its state begins with the notes that came in.
class NoteMovingPipe : public BasePipe
{
public:
    using BasePipe::BasePipe;

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        const pipe_t before = *context.pipe;
        BasePipe::setParam(context, param, value);
        const bool isHeard = param == 0 ? movesNotes(before) : before.isActive();
        if (context.isLive() && isHeard && *context.pipe != before)
            context.releaseHeldNotes();
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        context.stateAs<HeldNotes>().track(event);
        if (context.pipe->isActive() && event.isOfNote())
            processNote(context, event);
        else
            context.send(event);
    }

protected:
    ~NoteMovingPipe() = default;

    virtual bool movesNotes(const pipe_t &pipe) const = 0; // when it is not bypassed
    // A Note On, a Note Off or the pressure on a key.
    virtual void processNote(const PipeContext &context, const midi_event_t &event) const = 0;
};

} // namespace midilib
