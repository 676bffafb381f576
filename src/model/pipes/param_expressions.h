#pragma once

#include <QJsonObject>

// The expressions that both the editor and the parameter metadata use (see expression.h). They name
// parameters by their JSON keys.

// The bounds "minimum" and "maximum" of a value of a CC, RPN or NRPN pipe, wrapped for
// resolveValue. `part`: 0 the upper 7 bits, 1 the lower 7, 2 all 14.
QJsonObject ccnrpnValueExpressions(int part);
// The highest degree that an entry of a Note to Degree table can give.
QJsonObject degreeMaximumExpression();
// Whether a Degree to Note table is natural minor, so that its 6th and 7th can be raised.
QJsonObject noteDegreeParamConditions();
