/*
 * Declares the Fletcher-16 checksum, with the plain sum in its low byte.
 */
#pragma once

#include <QByteArray>

quint16 fletcher16(const QByteArray &bytes);
