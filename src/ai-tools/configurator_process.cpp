/*
 * Runs the configurator as a child process and brings the ways a run can end together in finish,
 * which hands the report to the stored callback.
 */
#include "ai-tools/configurator_process.h"

#include "mcp-common/configurator.h"

ConfiguratorProcess::ConfiguratorProcess()
{
    QObject::connect(&m_process, qOverload<int, QProcess::ExitStatus>(&QProcess::finished),
                     &m_process, [this] { finish(configuratorOutput(m_process)); });
    // After every other error the program still runs, or `finished` follows.
    QObject::connect(&m_process, &QProcess::errorOccurred, &m_process,
                     [this](QProcess::ProcessError error) {
                         if (error == QProcess::FailedToStart)
                             finish(failed(m_process.errorString()));
                     });
}

ConfiguratorProcess::~ConfiguratorProcess()
{
    // Disconnected first: otherwise the end forced by kill() would call back into an owner that is
    // going away.
    m_process.disconnect();
    m_process.kill();
    m_process.waitForFinished();
}

void ConfiguratorProcess::run(const QStringList &arguments,
                              std::function<void(const Report &)> done)
{
    m_done = std::move(done);
    if (const auto found = startConfigurator(m_process, arguments); !found)
        finish(failed(found.error()));
}

// The callback is moved out before the call, because it may call run, which stores the next one in
// m_done.
void ConfiguratorProcess::finish(const Report &report) { std::exchange(m_done, {})(report); }
