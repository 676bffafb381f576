#pragma once

#include "engine/pipe_kind.h"

// The object of each kind, defined beside the kind's rules.
namespace midilib::kinds {

// The object of a class that describes one kind.
template <typename Pipe> inline constexpr Pipe instance{};

// io_pipes.cpp
const IPipe &input();
const IPipe &output();
// filter_pipes.cpp
const IPipe &filterType();
const IPipe &filterChannel();
const IPipe &filterRangeNotes();
const IPipe &filterRangeCC();
const IPipe &filterRangeChannels();
// dispatcher_pipe.cpp
const IPipe &dispatcher();
// sustain_pipe.cpp
const IPipe &sustain();
// remap_pipes.cpp
const IPipe &noteRemap();
const IPipe &channelRemap();
const IPipe &ccRemap();
// value_pipes.cpp
const IPipe &transpose();
const IPipe &velocityAmp();
const IPipe &rescale();
const IPipe &limiter();
// transform_pipe.cpp
const IPipe &transform();
// harmony_pipes.cpp
const IPipe &equalizer();
const IPipe &harmonizer();
// tempo_pipes.cpp
const IPipe &tempoDivider();
const IPipe &tempoDelay();
const IPipe &syncShift();
// clock_pipe.cpp
const IPipe &clock();
// scale_pipes.cpp
const IPipe &noteTable(); // the Scale Remap too
// micro_scale_pipe.cpp
const IPipe &microScale();
// chance_pipe.cpp
const IPipe &chance();
// randomizer_pipe.cpp
const IPipe &randomizer();
// delay_pipe.cpp
const IPipe &delay();
// note_length_pipe.cpp
const IPipe &noteLength();
// note_repeater_pipes.cpp
const IPipe &noteRepeater();
const IPipe &arpeggiator();
// lfo_pipes.cpp
const IPipe &lfoSource();
const IPipe &lfoModifier();
// cc_bank_pipe.cpp
const IPipe &ccBank();
// cc_pipes.cpp
const IPipe &cc();
// cc_nrpn_pipes.cpp
const IPipe &ccRpn();
const IPipe &ccNrpn();

} // namespace midilib::kinds
