#pragma once

#include <QJsonObject>

// What the program tells an AI client by itself, without the editor. The texts are in catalog/:
// models read them and act on them, so their wording is part of the interface.

QJsonObject buildInitializeResult(const QString &protocolVersion);
QJsonObject buildToolDescriptor(const QString &tool);

QJsonObject buildEmptyPreset();
QJsonObject buildPresetPatchExamples();
QJsonObject buildProbeFilterMaskGuide();
