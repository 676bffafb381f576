/*
 * Turns the command line into a simulated device, which works on its own thread while the main
 * thread sleeps until SIGINT or SIGTERM arrives.
 */
#include "testing/simulated_device.h"

#include <QCommandLineParser>
#include <QCoreApplication>
#include <QVersionNumber>

#include <csignal>

// Runs a simulated Zentrix until it is told to stop.
int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    QCommandLineParser options;
    options.setApplicationDescription("A Zentrix without the hardware");
    options.addHelpOption();
    options.addOptions({
        {"ports",                         "Folder that lists the ports of simulated devices.", "folder"    },
        { "serial",               "Serial number.",                                              "text", "ZX-0000001"},
        { "firmware",            "Firmware version.",                                            "number",     "1.16.9"},
        { "model", "1: Zentrix, 2: Zentrix Mini.",                                            "number",          "1"},
    });
    // Ends the program itself for --help and for unknown options.
    options.process(application);
    // showHelp() does not return, so the device below is given a folder that the caller has
    // chosen.
    if (!options.isSet("ports"))
        options.showHelp(1);

    // The device's thread inherits this: only the wait below sees the signals.
    sigset_t stopSignals;
    sigemptyset(&stopSignals);
    sigaddset(&stopSignals, SIGINT);
    sigaddset(&stopSignals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &stopSignals, nullptr);

    SimulatedDevice device(options.value("serial").toLatin1(), options.value("ports"));
    device.with([&options](SimulatedMemory &memory) {
        // "1.16.9" becomes {1, 16, 9}. A part that is left out counts as 0, and each must fit into
        // a byte.
        const auto firmware = QVersionNumber::fromString(options.value("firmware"));
        memory.firmware = {static_cast<quint8>(firmware.majorVersion()),
                           static_cast<quint8>(firmware.minorVersion()),
                           static_cast<quint8>(firmware.microVersion())};
        // Text that is no number gives 0.
        memory.values[BoxComValue::Model] = options.value("model").toUInt();
    });
    int signal = 0;
    // Takes the blocked signal without a handler, so main returns normally and the device's
    // destructor runs.
    sigwait(&stopSignals, &signal);
    return 0;
}
