#pragma once

#include <QJsonObject>
#include <QStringList>
#include <QVector>

#include <memory>

class IParameterCatalog;

// What the parameter browser shows of a catalog, made once and never changed: dialogs share it.

// A parameter of one device.
struct PickerRow {
    QString parameterName, manufacturerName, productName, section;
    int productId;
    bool standard;                      // defined by the MIDI standard, for every device
    QVector<QJsonObject> bindings = {}; // what sets it: CCs first, then NRPNs, then RPNs
    QString protocolLabel = {};         // their addresses
    QString searchText = {};
};

// An entry of the device filter.
struct PickerDevice {
    // Ids that are no products: all devices, and the list of parameters with RPNs.
    static constexpr int All = -1, Registered = 0;

    int productId;
    QString label;
    QString searchText;
};

struct PickerSnapshot {
    QVector<PickerRow> rows;    // with CCs and NRPNs
    QVector<PickerRow> rpnRows; // with RPNs
    QVector<PickerDevice> devices;
    QString errorText; // of the last query that failed
};

struct PickerData {
    std::shared_ptr<const PickerSnapshot> full, ccOnly;
};

PickerData makePickerData(const IParameterCatalog &catalog);

// "CC", "NRPN" and "RPN", as far as the row has bindings of them.
QStringList bindingProtocols(const PickerRow &row);

// Searches find words in any order and case. Each search text went through searchFold.
QStringList searchWords(const QString &text);
bool hasAllWords(const QString &searchText, const QStringList &words);
