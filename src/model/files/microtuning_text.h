#pragma once

#include "model/i_live_device_info.h"

#include <optional>

// Microtunings as text: pitches in cents for device data files, and whole tunings in Scala's form.

// The number of pitches, then a line for each.
QString microtuningToText(const QVector<double> &cents);
QVector<double> microtuningFromText(const QString &text); // empty when anything is wrong

QString scalaText(const Microtuning &tuning);
std::optional<Microtuning> readScala(const QByteArray &file);
