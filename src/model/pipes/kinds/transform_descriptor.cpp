#include "model/pipes/kinds/descriptors.h"
#include "model/pipes/table_pipe.h"

namespace descriptors {

std::unique_ptr<IModelPipe> transform(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context);
}

} // namespace descriptors
