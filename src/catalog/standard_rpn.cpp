#include "catalog/standard_rpn.h"

#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>

// Resources of a static library have to be asked for, outside of any namespace.
static void registerResources() { Q_INIT_RESOURCE(catalog); }

QJsonArray standardRpnBindings()
{
    static const bool registered = (registerResources(), true);
    Q_UNUSED(registered)
    QFile file(":/zentrix_editor/Resources/standard-rpn.json");
    file.open(QFile::ReadOnly);
    return QJsonDocument::fromJson(file.readAll()).object()["bindings"].toArray();
}
