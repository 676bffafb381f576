#pragma once

#include "model/i_parameter_catalog.h"
#include "model/i_pipe_name_provider.h"

#include <QIcon>

#include <functional>
#include <optional>

// What documents need of the program around them. The start-up fills it in; without a window, say
// in a test, an entry may stay empty: then nobody is told, and nothing is chosen.
struct DocumentServices {
    // A choice of port for all inputs or outputs; `isFree` is false where it would close a loop.
    struct PortChoice {
        std::array<QString, 16> labels;
        std::array<bool, 16> isFree;
        int current;
    };

    std::function<void(const QString &title, const QString &text)> warn;
    std::function<void(const QString &title, const QString &text)> reportError;
    std::function<std::optional<int>(const PortChoice &choice)> choosePort;
    std::function<QIcon(const pipe_t &pipe, const IPipeNameProvider *names)> pipeIcon;
    std::function<const IParameterCatalog *()> catalog;
};

DocumentServices &documentServices();
