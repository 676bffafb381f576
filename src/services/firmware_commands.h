#pragma once

#include "services/service_host.h"
#include "services/zentrix_flasher.h"

class FirmwareProgress;
struct online_version_t;

// The ways in which the user puts a firmware on the workbench's device. Each is modal from its
// beginning to its end, and tells of a failure in one message.
class FirmwareCommands : public QObject
{
    Q_OBJECT

public:
    explicit FirmwareCommands(const ServiceHost &host); // adds its menu entry

    // Asks for a file. A device in its bootloader gets no backup.
    void flashFirmwareEx();
    // Also for a device that was refused for its old firmware.
    void performAutomaticFirmwareUpdate(const online_version_t &release);

private:
    enum Kind { Automatic, FileWithBackup, FileInBootloader }; // as usage events tell it
    struct Update;

    Update downloadAndFlash(const online_version_t &release);
    ZentrixFlasher::Outcome runFlasher(const QByteArray &firmware, FirmwareProgress &progress);
    Result<> returnToEditing(const ZentrixFlasher &flasher);

    // In the bootloader
    void flashFirmware();
    void flashFirmwareFile(const QString &path);
    Result<> eraseAndWrite(const QByteArray &firmware);

    QString askFirmwareFile() const;
    QByteArray loadFirmwareFile(const QString &path) const; // empty after a message
    void recordStart(Kind kind, const QString &offeredVersion, const QString &source) const;
    void recordDone(Kind kind, int stage, int error, const ZentrixFlasher::Outcome &outcome) const;

    const ServiceHost m_host;
    ZentrixSync &m_sync;
};
