#pragma once

#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

#include <csignal>
#include <functional>

// A real, unlocked keyring on a session bus of its own. From now on this program and those that it
// starts use that bus: make one for the whole test program, before anything has talked D-Bus.
class PrivateKeyring
{
public:
    PrivateKeyring()
    {
        m_bus.start("dbus-daemon", {"--session", "--nofork", "--print-address"});
        if (!m_bus.waitForReadyRead())
            qFatal("No session bus");
        qputenv("DBUS_SESSION_BUS_ADDRESS", m_bus.readLine().trimmed());

        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        for (const char *const name : {"HOME", "XDG_DATA_HOME", "XDG_RUNTIME_DIR"})
            environment.insert(name, m_home.path());
        m_keyring.setProcessEnvironment(environment);
        start();
    }

    ~PrivateKeyring()
    {
        stop();
        m_bus.terminate(); // it removes its socket then
        m_bus.waitForFinished();
    }

    void setHanging(bool hangs) { kill(pid_t(m_keyring.processId()), hangs ? SIGSTOP : SIGCONT); }

    // Locked, it is as after a login without a password.
    void restart(bool isLocked = false)
    {
        stop();
        if (!QTest::qWaitFor(std::not_fn(isServing), 60'000))
            qFatal("The keyring stays on the bus");
        start(isLocked);
    }

private:
    void start(bool isLocked = false)
    {
        m_keyring.start("gnome-keyring-daemon", {isLocked ? "--start" : "--unlock",
                                                 "--components=secrets", "--foreground"});
        m_keyring.write("test");
        m_keyring.closeWriteChannel();
        if (!QTest::qWaitFor(isServing, 60'000))
            qFatal("No keyring: %s", m_keyring.readAllStandardError().constData());
    }

    void stop()
    {
        m_keyring.kill();
        m_keyring.waitForFinished();
    }

    // Asking the keyring itself too early would make the bus start a second, locked one.
    static bool isServing()
    {
        QProcess question;
        question.start("dbus-send",
                       {"--session", "--print-reply", "--dest=org.freedesktop.DBus", "/",
                        "org.freedesktop.DBus.GetNameOwner", "string:org.freedesktop.secrets"});
        return question.waitForFinished() && question.exitCode() == 0;
    }

    const QTemporaryDir m_home;
    QProcess m_bus, m_keyring;
};
