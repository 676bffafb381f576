#pragma once

#include <QJsonDocument>
#include <QJsonObject>

// No white space, members in the order of their names: equal objects give equal bytes.
inline QByteArray compactJson(const QJsonObject &object)
{
    return QJsonDocument(object).toJson(QJsonDocument::Compact);
}
