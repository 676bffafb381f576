#pragma once

#include "device/device_value.h"
#include "device/i_comm_api.h"
#include "device/serial_number.h"
#include "model/version_info.h"

#include <optional>

// Finds the Zentrix devices among the ports of an API. A scan blocks its thread until each port has
// answered, or kept silent long enough.
class ZentrixFinder final : private ICommAPI::IListener
{
public:
    struct Zentrix {
        QString label; // "Zentrix v1.16.9 ZX-0000001"; tells devices apart
        serial_number_t serial;
        CommHandle input, output; // one port, as a rule
        version_info_t hardwareVersion, firmwareVersion;
        quint32 model = 0;
        BoxComMode mode = BoxComMode::None;
    };

    class IListener
    {
    public:
        virtual void devicesChanged(const std::vector<Zentrix> &added,
                                    const std::vector<Zentrix> &removed) = 0;

    protected:
        ~IListener() = default;
    };

    // Takes the place of the API's listener for as long as the finder exists.
    explicit ZentrixFinder(ICommAPI &api);
    ~ZentrixFinder();
    Q_DISABLE_COPY_MOVE(ZentrixFinder)

    IListener *listener() const { return m_listener; }
    void setListener(IListener *listener) { m_listener = listener; }

    const std::vector<Zentrix> &devices() const { return m_devices; }
    std::optional<Zentrix> findBySerial(const serial_number_t &serial) const;
    std::optional<Zentrix> findByLabel(const QString &label) const;

    // Tells the listener after each scan, also of no change. The two-way port of a listed device
    // stays open. The skipped ports belong to the open link and are left alone.
    void refresh(bool looksForPorts, const CommHandle &skippedInput = {},
                 const CommHandle &skippedOutput = {});

private:
    void portsChanged(const std::vector<CommHandle> &, const std::vector<CommHandle> &) override {}
    std::vector<Zentrix> scan(const std::vector<CommHandle> &ports) const;
    std::optional<Zentrix> probe(const CommHandle &input, const CommHandle &output) const;

    ICommAPI &m_api;
    ICommAPI::IListener *const m_previousListener;
    IListener *m_listener = nullptr;
    std::vector<Zentrix> m_devices;
};
