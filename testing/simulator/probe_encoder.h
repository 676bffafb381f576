#pragma once

#include "device/probe_stream.h"
#include "engine/pipe_observer.h"

#include <QByteArray>

#include <optional>

// Writes what passes the probes of a device as the byte stream that ProbeDecoder reads.
class ProbeEncoder final : public IPipeObserver
{
public:
    explicit ProbeEncoder(QByteArray &stream) : m_stream(stream) {}

    void start(const ProbeSlots &probes, bool isExtended);
    // Of the events that follow. It is to be told also while there are none, for the stream holds
    // only its low bits.
    void setTime(quint32 ticks);
    void onActivity(int slot, const PipeActivity &activity) override;

private:
    bool hasRoom();
    void chooseSlot(int slot);
    void putTime();
    void putNumber(quint32 number);
    void putCount(quint32 count);
    void putEvent(const midi_event_t &event);
    void put(std::initializer_list<int> bytes);

    QByteArray &m_stream;
    ProbeSlots m_probes;
    bool m_isRunning = false, m_isExtended = false;
    int m_slot = 0;
    quint32 m_ticks = 0, m_ticksInStream = 0;

    struct Lost {
        quint32 received = 0, sent = 0;
    };
    std::optional<Lost> m_lost; // since there was no more room
};
