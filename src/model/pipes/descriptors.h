#pragma once

#include "model/pipes/pipe_descriptor.h"

// Makes the descriptor of each kind. Each is defined in kinds/, beside the rows of its kind.
namespace descriptors {

using Maker = std::unique_ptr<IModelPipe>(const pipe_t &pipe, const IPipeContext &context);

// io_descriptors.cpp
Maker input;
Maker output;
// filter_descriptors.cpp
Maker filterType;
Maker filterChannel;
Maker filterRange;
Maker filterRangeChannels;
// dispatcher_descriptors.cpp
Maker dispatcher;
Maker sustain;
// remap_descriptors.cpp
Maker remap;
// value_descriptors.cpp
Maker transpose;
Maker velocityAmp;
Maker rescale;
Maker limiter;
// transform_descriptor.cpp
Maker transform;
// harmony_descriptors.cpp
Maker equalizer;
Maker harmonizer;
// tempo_descriptors.cpp
Maker tempoDivider;
Maker tempoDelay;
Maker clock;
Maker syncShift;
// scale_descriptors.cpp
Maker scaleRemap;
Maker noteLookup;
// micro_scale_descriptor.cpp
Maker microScale;
// chance_descriptors.cpp
Maker chance;
Maker randomizer;
// delay_descriptors.cpp
Maker delay;
Maker noteLength;
// note_repeater_descriptors.cpp
Maker noteRepeater;
Maker arpeggiator;
// lfo_descriptors.cpp
Maker lfoSource;
Maker lfoModifier;
// cc_bank_descriptor.cpp
Maker ccBank;
// cc_descriptors.cpp
Maker cc;

} // namespace descriptors
