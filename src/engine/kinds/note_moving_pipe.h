#pragma once

#include "engine/kind_params.h"
#include "engine/pipe_kind.h"

namespace midilib {

// A kind that sends notes on as other notes, or to other channels. After a change of its
// parameters the Note Offs would miss the sounding notes, so it releases those. Its state begins
// with a HeldNotes.
class NoteReleasingPipe : public BasePipe
{
public:
    using BasePipe::BasePipe;

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        const pipe_t before = *context.pipe;
        BasePipe::setParam(context, param, value);
        const bool isHeard = param == bypassParam ? movesNotes(before) : before.isActive();
        if (context.isLive() && isHeard && *context.pipe != before)
            context.releaseHeldNotes();
    }

protected:
    ~NoteReleasingPipe() = default;

    virtual bool movesNotes(const pipe_t &pipe) const = 0; // when it is not bypassed
};

// A NoteReleasingPipe that changes only note numbers, not channels.
class NoteMovingPipe : public NoteReleasingPipe
{
public:
    using NoteReleasingPipe::NoteReleasingPipe;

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

    // A Note On, a Note Off or the pressure on a key.
    virtual void processNote(const PipeContext &context, const midi_event_t &event) const = 0;
};

} // namespace midilib
