#pragma once

#include "testing/virtual_screen.h"

#include <QDir>
#include <QTemporaryDir>
#include <QTest>
#include <QUrl>

constexpr int patience = 60'000; // ms

inline int portOf(const char *origin) { return QUrl(origin).port(); }

inline bool run(const QString &program, const QStringList &arguments)
{
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process.start(program, arguments);
    return process.waitForFinished(patience) && process.exitCode() == 0;
}

// A new user's home, and a screen. Every program that is started from now on gets both.
class Desktop
{
public:
    Desktop()
    {
        qputenv("HOME", m_home.path().toUtf8());
        for (const char *const name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
            qunsetenv(name);
        qputenv("DISPLAY", m_screen.display());
        qputenv("QT_QPA_PLATFORM", "xcb");
    }

    QString path(const QString &inHome) const { return m_home.filePath(inHome); }
    static bool press(const QString &keys, const QString &windowTitle)
    {
        const auto send = [&] {
            return run("xdotool", {"search", "--sync", "--onlyvisible", "--name", windowTitle,
                                   "windowfocus", "--sync", "key", "--window", "0", keys});
        };
        // The search fails when it meets a window that is just closing; no key is sent then.
        return QTest::qWaitFor(send, patience);
    }

    static int windowCount()
    {
        QProcess search;
        search.start("xdotool", {"search", "--onlyvisible", "--class", "Zentrix"});
        search.waitForFinished(patience);
        return search.readAll().count('\n');
    }

    QString settingsFile() const { return path(".config/Vornik/Zentrix Editor.conf"); }
    QString editorData(const QString &name) const
    {
        return path(".local/share/Vornik/Zentrix Editor/" + name);
    }
    QString discoveryRecord() const { return editorData("mcp/current-editor.json"); }

    // Those that were started from a file in the home
    QStringList runningPrograms() const
    {
        QStringList programs;
        for (const QString &process : QDir("/proc").entryList({"[0-9]*"}))
            programs << QFile::symLinkTarget("/proc/" + process + "/exe");
        return programs.filter(m_home.path());
    }

private:
    const QTemporaryDir m_home;
    VirtualScreen m_screen;
};
