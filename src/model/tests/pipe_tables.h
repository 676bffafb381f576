#pragma once

#include "engine/pipe_kind.h"
#include "model/tests/described_pipe.h"

#include <QtTest>

Q_DECLARE_METATYPE(pipe_t)

// The tables that show what a kind of pipe does. Each function for a table is called first in
// a test's _data slot and returns what adds a row; the check of the same name is the test.
namespace pipe_tables {

inline pipe_t after(pipe_t pipe, ParamIndex param, std::uint32_t value)
{
    pipe_set_param(pipe, param, value);
    return pipe;
}

// What a record holds: name, pipe, bytes in hexadecimal.
inline auto records()
{
    QTest::addColumn<pipe_t>("pipe");
    QTest::addColumn<QString>("bytes");
    return [](const char *name, const pipe_t &pipe, const char *bytes) {
        QTest::newRow(name) << pipe << bytes;
    };
}
inline void checkRecord()
{
    QFETCH(pipe_t, pipe);
    const QByteArray bytes(reinterpret_cast<const char *>(pipe.bytes.data()), sizeof(pipe));
    QTEST(QString(bytes.toHex(' ')), "bytes");
}

// What a parameter keeps of a value: name, pipe, parameter, value, what it reads afterwards.
inline auto values()
{
    QTest::addColumn<pipe_t>("pipe");
    QTest::addColumn<int>("param");
    QTest::addColumn<int>("value");
    QTest::addColumn<int>("kept");
    return [](const char *name, const pipe_t &pipe, ParamIndex param, int value, int kept) {
        QTest::newRow(name) << pipe << param << value << kept;
    };
}
inline void checkValue()
{
    QFETCH(pipe_t, pipe);
    QFETCH(int, param);
    QFETCH(int, value);
    QTEST(static_cast<int>(pipe_get_param(after(pipe, param, value), param)), "kept");
}

// How a parameter reads: pipe, line of DescribedPipe.
inline auto lines()
{
    QTest::addColumn<pipe_t>("pipe");
    QTest::addColumn<QString>("line");
    return [](const pipe_t &pipe, const char *line) { QTest::newRow(line) << pipe << line; };
}
inline void checkLine()
{
    QFETCH(pipe_t, pipe);
    QFETCH(QString, line);
    QCOMPARE(DescribedPipe(pipe).line(line.section(' ', 0, 0).toInt()), line);
}

// What an edit changes: name, pipe, parameter, what is entered, changes of DescribedPipe.
inline auto edits()
{
    QTest::addColumn<pipe_t>("pipe");
    QTest::addColumn<int>("param");
    QTest::addColumn<QVariant>("entered");
    QTest::addColumn<QString>("changes");
    return [](const char *name, const pipe_t &pipe, ParamIndex param, const QVariant &entered,
              const char *changes) { QTest::newRow(name) << pipe << param << entered << changes; };
}
inline void checkEdit()
{
    QFETCH(pipe_t, pipe);
    QFETCH(int, param);
    QFETCH(QVariant, entered);
    QTEST(DescribedPipe(pipe).edit(param, entered), "changes");
}

} // namespace pipe_tables
