#pragma once

#include "core/result.h"
#include "device/zentrix_finder.h"
#include "device/zentrix_sync.h"

#include <chrono>

// Upgrades the firmware of a device that runs its regular one, and keeps what the device stores:
// a backup before, a restore after. Good for one upgrade, on the GUI thread. It shows nothing.
class ZentrixFlasher : public QObject
{
    Q_OBJECT

public:
    struct Outcome {
        int code = 0; // 0: success. The low byte tells the step, the others a detail.
        QString text = {};
        QString backupPath = {}; // empty: none was written
    };

    // `searchTime` is how long the device may stay away when it restarts.
    ZentrixFlasher(ZentrixSync &sync, ICommAPI &ports, ZentrixFinder::Zentrix device,
                   std::chrono::seconds searchTime = std::chrono::seconds(60));

    static QString backupFolder();

    // Handles events while it waits. A backup that was written stays, whatever follows.
    Outcome flash(const QByteArray &firmware);

    const ZentrixFinder::Zentrix &device() const { return m_device; } // as it was found last
    bool hasWrittenMemory() const { return m_hasWrittenMemory; }

signals:
    void progressChanged(int progress);
    void maximumChanged(int maximum);
    void statusTextChanged(const QString &text);

private:
    using StepResult = Result<void, Outcome>;
    using Purpose = ZentrixSync::ConnectPurpose;

    StepResult checkFirmware();
    StepResult connectDevice();
    StepResult backUp();
    StepResult convertBackup();
    StepResult enterBootloader();
    StepResult connectBootloader();
    StepResult erase();
    StepResult write();
    StepResult connectNewFirmware();
    StepResult restore();

    int connectPorts(Purpose purpose, const ZentrixFinder::Zentrix &device);
    bool findDevice(BoxComMode mode);
    void showProgress(int progress, int maximum);

    ZentrixSync &m_sync;
    ICommAPI &m_ports;
    ZentrixFinder::Zentrix m_device;
    const std::chrono::seconds m_searchTime;
    QByteArray m_firmware;
    ZentrixDump m_backup;
    QString m_backupPath;
    int m_syncMaximum = 0; // of what the link does now
    int m_erased = 0;      // how far erasing has moved the progress
    bool m_hasWrittenMemory = false;
};
