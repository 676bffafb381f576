#pragma once

#include "core/result.h"

#include <QJsonArray>
#include <QJsonObject>

struct PatchFailure {
    QString code, text;
    int operation = -1; // the one that has failed; -1: none in particular
};

// The preset after the operations of RFC 6902, all of which are objects.
Result<QJsonObject, PatchFailure> applyJsonPatch(const QJsonObject &preset,
                                                 const QJsonArray &operations);
