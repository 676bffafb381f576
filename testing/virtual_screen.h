#pragma once

#include <QProcess>

// An X server of the test's own, for programs that need a real window.
class VirtualScreen
{
public:
    VirtualScreen()
    {
        m_server.start("Xvfb", {"-displayfd", "1", "-noreset"});
        while (!m_server.canReadLine() && m_server.waitForReadyRead(60'000)) {
        }
        if (m_server.canReadLine())
            m_display = ':' + m_server.readLine().trimmed();
    }
    ~VirtualScreen()
    {
        m_server.terminate();
        m_server.waitForFinished();
    }

    QByteArray display() const { return m_display; } // empty if the server did not start

private:
    QProcess m_server;
    QByteArray m_display;
};
