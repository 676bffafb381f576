#pragma once

#include "core/result.h"

#include <QProcess>

#include <functional>

// Runs zentrix-mcp-config beside the GUI thread, one run at a time. A run that outlives this
// object is ended, and nobody is told.
class ConfiguratorProcess
{
public:
    using Report = Result<QByteArray>;

    ConfiguratorProcess();
    ~ConfiguratorProcess();

    // `done` is called once, at once if the program is missing. It may start the next run.
    void run(const QStringList &arguments, std::function<void(const Report &)> done);

private:
    void finish(const Report &report);

    QProcess m_process;
    std::function<void(const Report &)> m_done;
};
