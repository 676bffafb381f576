#pragma once

#include "engine/midi_event.h"

#include <QString>

// How monitored events read, in the monitor and in files. None of these texts is translated.

QString eventTimeText(quint32 ticks);             // "02:03.456"
QString eventTypeText(int type);                  // of a ProbeDecoder::event_t; null: unknown
QString midiEventText(const midi_event_t &event); // "Ch. 1 Note On C4 100"
QString midiBytesText(const midi_event_t &event); // "90 3c 64"
