#include "model/pipes/kinds/descriptors.h"
#include "model/pipes/table_pipe.h"

namespace descriptors {

std::unique_ptr<IModelPipe> scaleRemap(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context);
}

std::unique_ptr<IModelPipe> noteToDegree(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context);
}

std::unique_ptr<IModelPipe> degreeToNote(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context);
}

} // namespace descriptors
