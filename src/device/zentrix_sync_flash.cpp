/*
 * Sends a firmware image to a device that runs its bootloader, or asks that device to erase its
 * firmware. A flash announces the size, sends the lead block and then the pages, and restarts the
 * device. Each block goes out as pairs of a chunk index and a chunk, closed by an end request. The
 * stage and the reconnects left are kept in m_flash, because connectPorts() resets m_device in the
 * middle of a flash.
 */
#include "device/firmware_file.h"
#include "device/zentrix_sync_scopes.h"

#include <QScopedValueRollback>

namespace {

constexpr int maxReconnects = 4; // from one page to the next

// What a flash is doing; people see the number when it fails. The lead block and the pages each
// take three stages: the index of a chunk, the chunk, the end.
enum Stage { Begin = 1, Lead = 2, Page = 5, Restart = 8 };

} // namespace

// Writes a firmware to the device, which takes it in chunks.
class ZentrixSync::FirmwareWriter
{
public:
    // Copies the ports and sizes, since reconnect() makes connectPorts() reset m_device while the
    // writer is in use. It has to be created while the values read from the bootloader are still
    // there.
    FirmwareWriter(ZentrixSync &sync, const QByteArray &file, const FirmwareHeader &header)
        : m_sync(sync), m_input(sync.m_transport.input()), m_output(sync.m_transport.output()),
          m_hasLongRequests(sync.m_device.firmwareVersion > firstBootloader),
          m_chunkSize(sync.m_device.flashChunkSize),
          m_pageSize(static_cast<int>(sync.m_device.flashPageSize)),
          m_lead(file.mid(header.size, header.leadLength)), m_image(file.mid(header.imageStart()))
    {}

    // Whole chunks make a page, and each goes with one request.
    bool fits() const
    {
        // Both sizes are tested for zero first, as later terms divide by them. The trial chunk
        // shows whether a full one can be encoded, and the page count must stay below
        // flashPageCount, not just reach it.
        return m_chunkSize > 0 && m_pageSize > 0 && m_pageSize % m_chunkSize == 0 &&
               !encodeMessage(chunk({}, 0), false, 0).isEmpty() && m_lead.size() <= 0xFFFF &&
               static_cast<quint32>(pageCount()) < m_sync.m_device.flashPageCount;
    }

    bool write()
    {
        if (!ask(Begin, request::firmwareBegin(static_cast<quint32>(pageCount()) * m_pageSize)))
            return false;
        const ScopedAnimateLeds animation(m_sync, BoxComAnimation::Flashing);
        emit m_sync.maximumChanged(pageCount() + 1);
        return writeBlock(Lead, m_lead, m_lead.size(), request::writeFirmwarePage(m_lead.size())) &&
               writePages();
    }

private:
    // Rounds up: with pages of 1024 bytes, an image of 2049 gives 2048 / 1024 + 1 = 3, so write()
    // announces 3072 bytes.
    int pageCount() const { return (m_image.size() - 1) / m_pageSize + 1; }

    bool writePages()
    {
        // The page number moves on only after the end request has succeeded, so a reconnect
        // repeats the whole page from chunk 0. A lead block that fails is not repeated.
        for (int page = 0; page < pageCount();) {
            const QByteArray bytes = m_image.mid(page * m_pageSize, m_pageSize);
            if (writeBlock(Page, bytes, m_pageSize, request::writePage(page)))
                ++page;
            else if (!reconnect())
                return false;
        }
        return true;
    }

    bool writeBlock(int stage, const QByteArray &bytes, int size, const BoxComMessage &end)
    {
        // A page passes its full size even if bytes is shorter. With chunks of 16, a lead block of
        // 40 bytes gives the indexes 0, 1 and 2, the last chunk being half filling.
        for (int offset = 0; offset < size; offset += m_chunkSize) {
            const int index = offset / m_chunkSize;
            if (!ask(stage, request::writeValue(BoxComValue::FlashChunkIndex, index)) ||
                !ask(stage + 1, chunk(bytes, offset)))
                return false;
        }
        if (!ask(stage + 2, end))
            return false;
        // Each finished block renews the allowance, and the lead block does so before the first
        // page can need it.
        m_sync.m_flash.reconnectsLeft = maxReconnects;
        emit m_sync.progressChanged(++m_progress);
        return true;
    }

    // Filled up like erased memory.
    BoxComMessage chunk(const QByteArray &bytes, int offset) const
    {
        const auto request = m_hasLongRequests ? request::writeBytesLong : request::writeBytes;
        return request(BoxComValue::FlashChunk,
                       bytes.mid(offset, m_chunkSize).leftJustified(m_chunkSize, '\xFF'));
    }

    bool ask(int stage, const BoxComMessage &request)
    {
        // Set before sending, so that it still names the step that failed: 6 for a chunk of a
        // page.
        m_sync.m_flash.stage = stage;
        return !m_sync.m_isCancelled && m_sync.transact(request, usualWait, Manner::HandlesEvents);
    }

    bool reconnect()
    {
        int &left = m_sync.m_flash.reconnectsLeft;
        if (m_sync.m_isCancelled || left == 0)
            return false;
        qWarning("Trying to reconnect... %d %d/%d", m_sync.m_flash.stage, maxReconnects - left,
                 maxReconnects);
        --left;
        // The status decides, not the result: a device that comes back in its application also
        // connects, but ends the flash. So does a failed attempt, even when others are left.
        m_sync.connectPorts(ConnectPurpose::Flasher, m_input, m_output);
        return m_sync.m_status == Status::FirmwareUpgrade;
    }

    ZentrixSync &m_sync;
    const CommHandle m_input, m_output;
    const bool m_hasLongRequests;
    const int m_chunkSize, m_pageSize;
    const QByteArray m_lead, m_image;
    int m_progress = 0;
};

bool ZentrixSync::hasRoomForFirmware(const QByteArray &file)
{
    const std::optional<FirmwareHeader> header = parseFirmwareHeader(file);
    return header && FirmwareWriter(*this, file, *header).fits();
}

bool ZentrixSync::eraseFirmware()
{
    constexpr int waits = 20, waitTime = 500;
    if (m_status != Status::FirmwareUpgrade || isBusy())
        return false;
    const QScopedValueRollback transfer(m_transfers, m_transfers + 1);
    const ScopedAnimateLeds animation(*this, BoxComAnimation::Erasing);
    m_isCancelled = false;
    emit maximumChanged(waits);

    // Asking again would start it anew.
    const quint8 sequence = m_protocol.send(request::firmwareErase());
    // Progress counts the waits, not the erased memory. Cancelling only ends the waiting, as no
    // request tells the device to stop.
    for (int waited = 1; waited <= waits && !m_isCancelled && m_transport.isAlive(); ++waited) {
        if (const auto reply = waitForReply(sequence, waitTime, Manner::HandlesEvents))
            return !reply->isError();
        emit progressChanged(waited);
    }
    return false;
}

bool ZentrixSync::flashFirmware(const QByteArray &file)
{
    // Tested before m_flash is reset, so that a call refused here leaves the record of a running
    // flash alone.
    if (isBusy())
        return false;
    const QScopedValueRollback transfer(m_transfers, m_transfers + 1);
    m_flash = {};
    if (m_status != Status::FirmwareUpgrade || !firmwareRefusal(file).isEmpty())
        return false;
    FirmwareWriter writer(*this, file, *parseFirmwareHeader(file));
    if (!writer.fits())
        return false;

    const QScopedValueRollback running(m_flash.isRunning, true);
    m_isCancelled = false;
    if (!writer.write()) {
        disconnectPorts();
        return false;
    }
    m_flash.stage = Restart;
    return restartDevice(RestartInto::NewFirmware);
}
