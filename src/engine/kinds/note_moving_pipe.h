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
        if (!context.isLive() || *context.pipe == before)
            return;
        if (param == bypassParam ? movesNotes(before) : before.isActive())
            context.releaseHeldNotes();
        else if (param == bypassParam)
            forgetDroppedNotes(context);
    }

protected:
    ~NoteReleasingPipe() = default;

    // Both when it is not bypassed. A pipe that moves none may still drop some.
    virtual bool movesNotes(const pipe_t &pipe) const = 0;
    virtual bool dropsNote(const pipe_t &, int /*note*/, int /*channel*/) const { return false; }

private:
    // They are silent when bypass begins. Those that sound when it ends would miss their Note Offs.
    void forgetDroppedNotes(const PipeContext &context) const
    {
        auto &notes = context.stateAs<HeldNotes>();
        for (const auto &[note, channel] : notes) {
            if (!dropsNote(*context.pipe, note, channel))
                continue;
            if (context.pipe->isActive())
                context.send(midi_event_t::noteOff(channel, note));
            notes.set(note, channel, false);
        }
    }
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
