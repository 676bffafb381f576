/*
 * Collects what the pipe and mapping stores report as ready-made requests and sends them as one
 * batch when the outermost update ends. Both listeners feed the same queue and the same depth
 * count, so an update of one store inside an update of the other still makes a single batch, in
 * the order of the edits. A batch that ends while the device is out of step is dropped unsent. The
 * first request that fails stops the rest.
 */
#pragma once

#include "device/box_com_message.h"
#include "engine/heap_pipes.h"

class ZentrixSync;

// Takes the edits of the open preset to the device while both are in step: what the preset's stores
// report within one update goes there together.
class ZentrixSynchronizer
{
public:
    explicit ZentrixSynchronizer(ZentrixSync &sync) : m_sync(sync) {}
    // The listeners refer to their owner, so those of a copy would still feed the original.
    Q_DISABLE_COPY_MOVE(ZentrixSynchronizer)

    MidiPipes::IListener &pipesListener() { return m_pipesListener; }
    MidiMappings::IParamListener &mappingsListener() { return m_mappingsListener; }
    // False once the outermost update has ended, even while its batch is being sent, as the depth
    // is 0 by then.
    bool hasUnsentChanges() const { return m_depth > 0 && !m_changes.empty(); }
    void dropChanges() { m_changes.clear(); }

private:
    // The step of a batch that has failed. Its number is the error code in the message.
    enum Step {
        Pipe = 100,
        PortHead = 101,
        ClearPipes = 102,
        EndOfBatch = 104,
        ReadPresetError = 105,
        UnsoundPreset = 106,
        GeneratorOrder = 107,
        ClearMappings = 108,
        ListHead = 109,
        Mapping = 110,
        Param = 111
    };
    struct Change {
        Step step;
        BoxComMessage request;
    };

    struct PipesListener final : MidiPipes::IListener {
        explicit PipesListener(ZentrixSynchronizer &owner) : owner(owner) {}

        void onPipeChanged(pipe_id_t id, const pipe_t &before, const pipe_t &after) override;
        void onParamChanged(pipe_id_t id, ParamIndex param, std::uint32_t value) override;
        void onPortHeadChanged(int list, pipe_id_t head) override;
        void onGeneratorOrderChanged(pipe_id_t id, std::uint8_t order) override;
        void onCleared() override;
        void onBeginUpdate() override { owner.beginUpdate(); }
        void onEndUpdate() override { owner.endUpdate(); }

        ZentrixSynchronizer &owner;
    };
    struct MappingsListener final : MidiMappings::IParamListener {
        explicit MappingsListener(ZentrixSynchronizer &owner) : owner(owner) {}

        void onListHeadChanged(int slot, std::uint16_t before, std::uint16_t after) override;
        void onMappingChanged(std::uint16_t id, const ParamMapping &before,
                              const ParamMapping &after) override;
        void onCleared() override;
        void onBeginUpdate() override { owner.beginUpdate(); }
        void onEndUpdate() override { owner.endUpdate(); }

        ZentrixSynchronizer &owner;
    };

    void add(Step step, const BoxComMessage &request) { m_changes.push_back({step, request}); }
    void beginUpdate() { ++m_depth; }
    // Needs one beginUpdate before it: from depth 2 the inner end only counts down to 1, and the
    // outer one sends.
    void endUpdate();
    void sendChanges();
    // Empty if all requests and the closing checks succeed.
    std::optional<Step> failedStep(const std::vector<Change> &changes);

    ZentrixSync &m_sync;
    PipesListener m_pipesListener{*this};
    MappingsListener m_mappingsListener{*this};
    std::vector<Change> m_changes;
    int m_depth = 0; // of updates within updates
};
