// Runs a program that finds a simulated Zentrix on USB, and plays on it until the program ends.

#include "testing/linked_device.h"
#include "testing/simulator/demonstration.h"

#include <QCommandLineParser>
#include <QCoreApplication>
#include <QVersionNumber>

#include <csignal>
#include <spawn.h>
#include <sys/wait.h>

namespace {

// The time and the program's end are waited for together, in place of a signal handler.
sigset_t blockSignals()
{
    sigset_t awaited;
    sigemptyset(&awaited);
    // sigtimedwait() needs these blocked. Otherwise the last three would end the simulator at
    // once, without telling the program.
    for (const int signal : {SIGCHLD, SIGHUP, SIGINT, SIGTERM})
        sigaddset(&awaited, signal);
    pthread_sigmask(SIG_BLOCK, &awaited, nullptr); // threads inherit it
    return awaited;
}

bool fillMemory(LinkedDevice &zentrix)
{
    std::set<int> failedPresets, failedMicrotunings;
    // Each step needs the one before, and the first failure skips the rest. The ports are released
    // in either case, so that the program can take them.
    const bool isFilled =
        zentrix.connect() &&
        zentrix.sync.importDump(failedPresets, failedMicrotunings, demonstrationMemory()) == 0 &&
        zentrix.sync.loadDevice(0);
    zentrix.sync.disconnectPorts();
    return isFilled;
}

void becomeAsAsked(SimulatedDevice &device, const QCommandLineParser &options)
{
    // The device is away while its identity changes, so nobody finds it with half of the new
    // values.
    device.unplug();
    device.with([&options](SimulatedMemory &memory) {
        const auto firmware = QVersionNumber::fromString(options.value("firmware"));
        memory.serial = options.value("serial").toLatin1();
        memory.firmware = {static_cast<quint8>(firmware.majorVersion()),
                           static_cast<quint8>(firmware.minorVersion()),
                           static_cast<quint8>(firmware.microVersion())};
        // At least 1.17.0: an asked 1.9.2 gives 1.17.0 here, while 1.20.0 stays.
        memory.flashedFirmware = std::max(memory.firmware, {1, 17, 0});
        memory.values[BoxComValue::Model] = options.value("model").toUInt();
    });
    device.plug();
}

// LD_PRELOAD takes a blank for the end of a name, so that the folder stands elsewhere.
void preloadPorts()
{
    QByteArrayList folders{QCoreApplication::applicationDirPath().toLocal8Bit()};
    // A path that was set before is kept behind the own folder. An empty one is left out, as the
    // loader takes an empty entry for the current folder.
    if (!qEnvironmentVariableIsEmpty("LD_LIBRARY_PATH"))
        folders << qgetenv("LD_LIBRARY_PATH");
    qputenv("LD_LIBRARY_PATH", folders.join(':'));
    qputenv("LD_PRELOAD", "libsimulated-ports.so");
}

std::optional<pid_t> start(const QStringList &command)
{
    // This changes the simulator's own environment, which is handed on below. The simulator itself
    // is already loaded and does not get the library.
    preloadPorts();
    // The words own the characters that the arguments point to, so they have to last until the
    // program is started.
    QList<QByteArray> words;
    for (const QString &word : command)
        words << word.toLocal8Bit();
    std::vector<char *> arguments;
    for (QByteArray &word : words)
        arguments.push_back(word.data());
    arguments.push_back(nullptr);

    posix_spawnattr_t attributes;
    sigset_t none;
    // The program would inherit the blocked signals and not end on SIGTERM, so it starts with none
    // blocked.
    sigemptyset(&none);
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK);
    pid_t program = 0;
    // The name is searched for in PATH. An error comes as the result, not in errno.
    const int error =
        posix_spawnp(&program, arguments.front(), nullptr, &attributes, arguments.data(), environ);
    posix_spawnattr_destroy(&attributes);
    return error == 0 ? std::optional(program) : std::nullopt;
}

// Plays on the device meanwhile. Gives the program's exit status.
int waitForEnd(pid_t program, SimulatedDevice &device, const sigset_t &awaited)
{
    const std::vector<PlayedEvent> phrase = demonstrationPhrase();
    for (std::size_t next = 0;; next = (next + 1) % phrase.size()) {
        // Milliseconds are split into seconds and nanoseconds: 1500 gives 1 and 500000000.
        const timespec pause{phrase[next].pause / 1000, phrase[next].pause % 1000 * 1000000};
        // Gives -1 when the pause is over without a signal, which is the usual case.
        const int signal = sigtimedwait(&awaited, nullptr, &pause);
        int status = 0;
        // SIGCHLD also comes when a program is merely stopped; waitpid() then gives 0 and playing
        // goes on. A program ended by a signal gives 128 and its number, as in a shell: 143 for
        // SIGTERM.
        if (signal == SIGCHLD && waitpid(program, &status, WNOHANG) == program)
            return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
        // A request to end is passed on to the program. The loop goes on until the program has
        // ended, so that its status can be returned.
        if (signal > 0 && signal != SIGCHLD)
            kill(program, SIGTERM);
        device.with([&](SimulatedMemory &memory) { memory.receive(phrase[next].event); });
        device.takeRequests(); // Nobody else does, and it notes all of them.
    }
}

} // namespace

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    QCommandLineParser options;
    options.setApplicationDescription("Runs a program with a simulated Zentrix at hand.");
    // Options behind the program's name belong to the program, even if they are spelled like those
    // of the simulator.
    options.setOptionsAfterPositionalArgumentsMode(QCommandLineParser::ParseAsPositionalArguments);
    options.addHelpOption();
    options.addOptions({
        {"serial",   "Serial number.",               "text",   "ZX-0000001"},
        {"firmware", "Firmware version.",            "number", "1.17.0"    },
        {"model",    "1: Zentrix, 2: Zentrix Mini.", "number", "1"         },
    });
    options.addPositionalArgument("program", "The program and its arguments.", "program ...");
    options.process(application);
    // showHelp() ends the process, so there is a first argument from here on.
    if (options.positionalArguments().isEmpty())
        options.showHelp(1);

    // This comes before the device is made, since a thread started earlier would not have the
    // signals blocked.
    const sigset_t awaited = blockSignals();
    LinkedDevice zentrix;
    if (!fillMemory(zentrix)) {
        qWarning("The simulated Zentrix does not take its presets.");
        return 1;
    }
    // The memory is filled first, under the default identity, and only then becomes the device
    // that was asked for.
    becomeAsAsked(zentrix.device, options);
    const std::optional<pid_t> program = start(options.positionalArguments());
    if (!program) {
        qWarning("%s cannot be started.", qPrintable(options.positionalArguments().first()));
        return 1;
    }
    return waitForEnd(*program, zentrix.device, awaited);
}
