#pragma once

class PipeModel;
class PipelineModel;
class QWidget;

// Lets the user choose a synthesizer's parameter in the parameter browser.

// What the shown CC, CC RPN or CC NRPN pipe sends.
void chooseParameter(const PipeModel &model, QWidget *parent);
// The number of a controller, or -1.
int pickControllerNumber(PipelineModel *document, QWidget *parent);
