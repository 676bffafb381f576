/*
 * Decides whether the pipeline may run a preset, and names the first thing found wrong. The tests
 * build on one another: links must lie inside the store before lists are walked, and lists and
 * chains must be free of rings before the routes through virtual ports are searched. The lists
 * share one set of followed pipes, so a stretch where chains run together is walked once.
 */
#include "engine/midi_pipeline.h"

#include "engine/virtual_routing.h"

namespace {

using Slots = std::bitset<MidiPipes::maxSlots>;

MidiPipeline::Status checkLinks(const MidiPipes &pipes)
{
    // Free and unlisted records are tested too. The walks index the slots by these links without a
    // bounds test of their own.
    for (const pipe_t &pipe : pipes.data()) {
        if (pipe.next() >= pipes.capacity() || pipe_get_list_next(pipe) >= pipes.capacity())
            return MidiPipeline::OutOfBounds;
        if (pipe.kind() == kind::output && pipe.next() != 0)
            return MidiPipeline::OutputInvalid;
    }
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        if (pipes.getPortHead(list) >= pipes.capacity())
            return MidiPipeline::OutOfBounds;
    }
    return MidiPipeline::Ok;
}

// Chains may run together: what an earlier one went through is not followed again.
bool isRing(const MidiPipes &pipes, pipe_id_t first, Slots &followed)
{
    Slots chain;
    for (const pipe_id_t id : pipes.chain(first)) {
        if (chain[id])
            return true;
        // An earlier walk went on from here and met no ring, or the check would have ended there.
        if (followed[id])
            break;
        chain.set(id);
    }
    followed |= chain;
    return false;
}

// Slot 0 ends a list, so with a capacity of 8 at most 7 different pipes can be in one.
MidiPipeline::Status checkList(const MidiPipes &pipes, int list, Slots &followed)
{
    // Only a ring gives as many pipes as there are slots.
    if (std::ranges::distance(pipes.portList(list)) == pipes.capacity())
        return MidiPipeline::ListLoop;

    const pipe_id_t head = pipes.getPortHead(list);
    // Follows the raw links, because portList would quietly stop at a pipe that cannot be listed.
    // The ring test above makes sure that this ends.
    for (pipe_id_t id = head; id != 0; id = pipe_get_list_next(pipes.pipe(id))) {
        const pipe_t &pipe = pipes.pipe(id);
        const bool isAstray =
            pipe.kind() == kind::input && pipe_get_port(pipe) != list && id != head;
        if (!pipe_is_listed(pipe) || isAstray)
            return MidiPipeline::InputInvalid;
        if (isRing(pipes, id, followed))
            return MidiPipeline::ChainLoop;
    }
    return MidiPipeline::Ok;
}

} // namespace

MidiPipeline::Status MidiPipeline::check(const MidiPipes &pipes)
{
    if (pipes.capacity() == 0)
        return NoStorage;
    // In links and heads 0 means no pipe, so its slot must be empty.
    if (pipes.pipe(0).kind() != 0)
        return NullPipeInvalid;

    Status status = checkLinks(pipes);
    Slots followed;
    for (int list = 0; list < MidiPipes::listCount && status == Ok; ++list)
        status = checkList(pipes, list, followed);
    if (status == Ok && VirtualRouting(pipes).hasLoop())
        return CyclicRouting;
    return status;
}

const char *pipeline_status_text(std::uint32_t status)
{
    // In the order of Status: 9 gives the last text, 10 and above the general one.
    constexpr const char *texts[] = {
        "ok",
        "uninitialized pipeline",
        "pipeline storage too small",
        "pipe data is out of bounds",
        "null pipe layout is invalid",
        "input pipe is invalid",
        "output pipe is invalid",
        "pipeline loop detected",
        "pipe loop detected",
        "cyclic routing detected",
    };
    return status < std::size(texts) ? texts[status] : "verification failed";
}
