#pragma once

#include "device/zentrix_finder.h"

class PipeModel;
class QWidget;
class ZentrixSync;

// The commands about the device that have a dialog of their own. They run it and return when the
// user is done.

// Asks only when several devices are found, or none yet. It talks to all ports, so there must be no
// open link; the chosen device's ports stay open.
std::optional<ZentrixFinder::Zentrix> selectDevice(ICommAPI &ports, QWidget *parent);
// True when settings were written: the device may have another name now.
bool configureTheButton(ZentrixSync &sync, QWidget *parent);
// The device takes over an imported tuning at once.
void manageMicrotunings(ZentrixSync &sync, QWidget *parent);
// Maps the parameter that is in mapping mode to the next control that the device hears.
void learnMapping(PipeModel &properties, ZentrixSync &sync, QWidget *parent);
