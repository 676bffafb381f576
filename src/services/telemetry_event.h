#pragma once

#include <QDateTime>
#include <QUuid>
#include <QVariantMap>

// A usage event with what tells it apart from all others.
struct TelemetryEvent {
    QString name;
    QVariantMap properties;
    QUuid installationId, launchId;
    QUuid id = QUuid::createUuid();
    QDateTime time = QDateTime::currentDateTimeUtc();
};

// The compact JSON that the collector reads.
QByteArray serializeEvent(const TelemetryEvent &event);
