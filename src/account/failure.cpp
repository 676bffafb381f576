/*
 * Logs the code of a refusal, without its message, and wraps the details for the caller to return.
 */
#include "account/failure.h"

#include "account/account_log.h"

namespace zxaccount {

tl::unexpected<Failure> refuse(const QString &code, const QString &message, int httpStatus,
                               int retryAfter)
{
    logRejectedResponse(code, 0, 0);
    return failed(Failure{code, message, httpStatus, retryAfter});
}

} // namespace zxaccount
