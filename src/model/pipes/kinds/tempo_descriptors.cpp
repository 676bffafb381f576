#include "model/pipes/kinds/descriptors.h"
#include "model/pipes/table_pipe.h"

namespace descriptors {

std::unique_ptr<IModelPipe> tempoDivider(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context);
}

std::unique_ptr<IModelPipe> tempoDelay(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context);
}

std::unique_ptr<IModelPipe> clock(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context);
}

std::unique_ptr<IModelPipe> syncShift(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context);
}

} // namespace descriptors
