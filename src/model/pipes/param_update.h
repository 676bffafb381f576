#pragma once

#include "engine/pipe.h"

#include <functional>
#include <utility>
#include <vector>

// Steps that need the user or a view; the properties pane does them.
class IPipeModelActions
{
public:
    virtual void editPortName(std::uint16_t port) = 0; // outputs from 16 on
    virtual void resetPreview() = 0;
    // The preset keeps the value that the device has now, which may be a new one.
    virtual void keepLiveValue(ParamIndex param) = 0;

protected:
    ~IPipeModelActions() = default;
};

// What an edit does to a pipe.
struct ParamUpdate {
    using Change = std::pair<ParamIndex, std::uint32_t>;

    ParamUpdate() = default; // no change
    ParamUpdate(ParamIndex param, std::uint32_t value)
        : changes{
              {param, value}
    }
    {}

    bool isNoChange() const { return changes.empty() || changes.front().first == -1; }

    std::vector<Change> changes; // applied in order
    bool live = false;           // acts on the running pipe only, and makes no undo step
    bool relayout = false;       // the list of parameters may differ afterwards
    pipe_t pipe{}; // the record the edit started from; whoever applies the update sets it
    std::function<void(IPipeModelActions &)> action; // runs after the changes; may open a dialog
};
