#pragma once

#include "core/result.h"

#include <QJsonObject>

// The check of the access and identity tokens that the sign-in service issues.
namespace zxaccount {

struct ExpectedToken {
    QString issuer;
    QString audience;
    QString type = {}; // empty: an identity token if the audience is the editor, else access
};

// The claims of a token that a key of the set has signed and that is good at `now` (seconds).
// Fails with the code "token_expired" or "invalid_token".
Result<QJsonObject> verifyToken(const QString &token, const QJsonObject &keySet,
                                const ExpectedToken &expected, qint64 now);

} // namespace zxaccount
