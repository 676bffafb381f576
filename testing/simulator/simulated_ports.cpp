// Lets the serial port library take pseudo-terminals for USB ports. ZX_SIM_PORTS names a folder of
// symbolic links: the name of each is the serial number of a device, and it leads to the terminal.
// Tests have this file among their sources; the editor gets it as a preloaded library.

#include <libserialport.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <string>
#include <sys/ioctl.h>
#include <vector>

namespace {

// The library looks names up below /dev and below /sys/class/tty. From both, this leads to the
// root.
constexpr char toRoot[] = "/dev/../../..";

template <typename Function> Function original(const char *name, Function)
{
    return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

const char *simulatedSerial(const sp_port *port)
{
    const char *const name = sp_get_port_name(port), *const folder = getenv("ZX_SIM_PORTS");
    const char *const found = name && folder ? strstr(name, folder) : nullptr;
    return found ? found + strlen(folder) + 1 : nullptr;
}

} // namespace

extern "C" {

sp_return sp_list_ports(sp_port ***list)
{
    std::vector<sp_port *> ports;
    const char *const folder = getenv("ZX_SIM_PORTS");
    std::error_code error;
    for (const auto &entry : std::filesystem::directory_iterator(folder ? folder : "", error)) {
        sp_port *port = nullptr;
        if (sp_get_port_by_name((toRoot + entry.path().string()).c_str(), &port) == SP_OK)
            ports.push_back(port);
    }
    *list = static_cast<sp_port **>(calloc(ports.size() + 1, sizeof(sp_port *)));
    std::ranges::copy(ports, *list);
    return SP_OK;
}

sp_transport sp_get_port_transport(const sp_port *port)
{
    return simulatedSerial(port) ? SP_TRANSPORT_USB
                                 : original("sp_get_port_transport", &sp_get_port_transport)(port);
}

char *sp_get_port_usb_serial(const sp_port *port)
{
    const char *const serial = simulatedSerial(port);
    return serial ? const_cast<char *>(serial)
                  : original("sp_get_port_usb_serial", &sp_get_port_usb_serial)(port);
}

// Newer versions of the library resolve the names first.
char *__realpath_chk(const char *path, char *resolved, size_t size) noexcept
{
    if (strncmp(path, toRoot, strlen(toRoot)) == 0)
        return strcpy(resolved, path);
    using Realpath = char *(*)(const char *, char *, size_t);
    return original("__realpath_chk", Realpath())(path, resolved, size);
}

// Pseudo-terminals have no modem lines: none is set, and setting them does nothing.
int ioctl(int file, unsigned long request, ...) noexcept
{
    va_list arguments;
    va_start(arguments, request);
    void *const argument = va_arg(arguments, void *);
    va_end(arguments);
    using Ioctl = int (*)(int, unsigned long, void *);
    const int result = original("ioctl", Ioctl())(file, request, argument);
    const bool isOfModem =
        request == TIOCMGET || request == TIOCMSET || request == TIOCMBIS || request == TIOCMBIC;
    if (result >= 0 || errno != ENOTTY || !isOfModem)
        return result;
    if (request == TIOCMGET)
        *static_cast<int *>(argument) = 0;
    return 0;
}

} // extern "C"
