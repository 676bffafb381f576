#pragma once

#include "engine/pipe.h"

#include <QString>

#include <optional>

// The address of one parameter of one product. Its keys are numbers that maps can look up.
struct Binding {
    enum Protocol { CC, NRPN, RPN };

    int product; // 0: the standard RPNs
    int protocol;
    int msb, lsb;
    int resolution; // as in cc_value_settings_t

    // Equal for bindings of the same parameter. A CC of 7 bits uses one controller, so the number
    // of its other half does not count.
    std::uint32_t key() const;
    // Equal for bindings of the same parameter in the same resolution.
    std::uint32_t exactKey() const;

    // What a CC, CC RPN or CC NRPN pipe addresses; none for other pipes.
    static std::optional<Binding> ofPipe(const pipe_t &pipe);
    static int protocolFromText(const QString &text);
    static int resolutionFromText(const QString &text);
};
