#pragma once

#include <QTest>

// Runs the event loop until the condition holds. The limit leaves room for a busy machine.
#define EVENTUALLY(condition) QVERIFY(QTest::qWaitFor([&] { return bool(condition); }, 60'000))
