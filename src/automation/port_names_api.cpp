/*
 * Reads and changes the names of the ports for the local API. Reading asks one name provider in
 * three modes and adds a table of the ports by kind. A change is first made on a copy of the
 * present names, and the document gets that copy only if every entry was good. Only a successful
 * change is announced and answered with a snapshot of the document.
 */
#include "automation/port_names_api.h"

#include "automation/api_editor.h"
#include "automation/document_snapshot.h"
#include "automation/edit_request.h"
#include "automation/status_json.h"
#include "model/pipes/port_names.h"
#include "model/text_limits.h"

namespace {

// `key` is the member that holds a direction in the JSON objects, both in replies and in requests;
// `name` is the word for it in the summary table.
struct Direction {
    PortDir id;
    const char *name, *key;
};
constexpr Direction directions[] = {
    {PortDir::Input,  "input",  "inputs" },
    {PortDir::Output, "output", "outputs"},
};

struct PortType {
    PortKind kind;
    const char *name, *usage;
};
constexpr PortType portTypes[] = {
    {PortKind::Midi,    "physical_din5", "physical_device_io"     },
    {PortKind::Usb,     "usb",           "usb_device_io"          },
    {PortKind::Virtual, "virtual",       "internal_preset_routing"},
};

QJsonObject portNameSetJson(const IPipeNameProvider &names, IPipeNameProvider::Mode source)
{
    QJsonObject set;
    for (const Direction &direction : directions) {
        QJsonObject byLabel;
        for (port_t port = 0; port < portCount; ++port) {
            const QString name = names.portName(nullptr, direction.id, port, source);
            // A port without a name is listed as null rather than left out, so each set has a
            // member for every port.
            byLabel[defaultPortName(port)] = name.isEmpty() ? QJsonValue() : name;
        }
        set[direction.key] = byLabel;
    }
    return set;
}

// Each kind gets one row for each direction, which makes six rows. Both rows of a kind list the
// same labels, since the kind of a port does not depend on the direction.
QJsonArray portSummaryTable()
{
    QJsonArray rows;
    for (const PortType &type : portTypes) {
        QJsonArray labels;
        for (int port = 0; port < portCount; ++port) {
            if (portKind(port) == type.kind)
                labels << defaultPortName(port);
        }
        for (const Direction &direction : directions) {
            rows << QJsonObject{
                {"portType",  type.name     },
                {"direction", direction.name},
                {"count",     labels.size() },
                {"ports",     labels        },
                {"usage",     type.usage    }
            };
        }
    }
    return rows;
}

// Writes into `names` only after the label, the type and the length have passed.
Result<> rename(PortNames &names, const Direction &direction, const QString &label,
                const QJsonValue &name)
{
    const int port = portByDefaultName(label);
    if (port == -1)
        return failed(
            QString("portNames.%1 references unknown port \"%2\".").arg(direction.key, label));
    if (!name.isString() && !name.isNull())
        return failed(
            QString("portNames.%1.\"%2\" must be a string or null.").arg(direction.key, label));
    // The limit counts bytes in UTF-8, not characters: an "é" uses two of them. A null has no text
    // and so always fits.
    if (!fitsInUtf8Bytes(name.toString(), nameByteLimit))
        return failed(
            QString("Port name for \"%1\" exceeds the UTF-8 byte limit of %2 bytes (%3 used).")
                .arg(label)
                .arg(nameByteLimit)
                .arg(utf8Length(name.toString())));
    // Null and "" both end up as an empty name here, which is how a client clears one.
    names.of(direction.id, port) = name.toString();
    return {};
}

// Works on its own copy of the names. When a later entry fails, the earlier ones are lost with the
// copy, so a request takes effect as a whole or not at all.
Result<PortNames> renamed(PortNames names, const QJsonObject &changes)
{
    // Unknown keys are refused before any entry is read. A request with "input" instead of
    // "inputs" thus fails, where it would otherwise be passed over in silence.
    for (const QString &key : changes.keys()) {
        if (std::ranges::find(directions, key, &Direction::key) == std::end(directions))
            return failed(QString("portNames contains unsupported key \"%1\".").arg(key));
    }
    for (const Direction &direction : directions) {
        if (changes.contains(direction.key) && !changes[direction.key].isObject())
            return failed(QString("portNames.%1 must be an object.").arg(direction.key));
        // A direction that the request leaves out gives an empty object, so its names stay as they
        // are.
        const QJsonObject byLabel = changes[direction.key].toObject();
        for (auto change = byLabel.begin(); change != byLabel.end(); ++change) {
            if (const Result<> done = rename(names, direction, change.key(), change.value()); !done)
                return failed(done.error());
        }
    }
    return names;
}

ApiReply applySetPortNames(PipelineModel &document, const QJsonObject &body)
{
    EditRequest request(document, body);
    const QString destination = body["destination"].toString();
    request.require(destination == "preset" || destination == "default",
                    "destination must be \"preset\" or \"default\".");
    const QJsonObject changes = request.object("portNames");
    if (const auto refusal = request.refusal())
        return *refusal;
    // Anything but "preset" means the device here, which holds only because the refusal above has
    // let no third destination through.
    const PortNameSet set = destination == "preset" ? PresetNames : DeviceNames;
    if (set == DeviceNames && !document.isSynced())
        return request.refuse(
            "Default port names can only be changed while a Zentrix device session is active.",
            HttpStatus::Conflict);

    const PortNames present = document.getPortNames(set);
    const Result<PortNames> names = renamed(present, changes);
    if (!names)
        return request.refuse(names.error());
    // Names that equal the present ones still succeed, but without a write to the document or the
    // device.
    if (*names != present) {
        if (const auto refusal = request.refusalAfterTyping(false))
            return *refusal;
        if (!document.setPortNames(set, *names, set == PresetNames))
            return apiError(HttpStatus::BadGateway,
                            "Failed to update default port names on device.");
    }
    // "portNames" repeats the changes as they were asked for, not the whole set that results.
    return request.succeed({
        {"operation",   "set_port_names"},
        {"destination", destination     },
        {"portNames",   changes         }
    });
}

} // namespace

// The three sets have the same shape and differ only in the mode that the provider is asked with,
// so a client can compare them label by label.
ApiReply apiPortNames(ApiEditor &editor)
{
    const IPipeNameProvider &names = editor.bench.names();
    return apiOk()
        .with("revision", apiRevision(editor.document()))
        .with("connected", editor.bench.sync().isSynced())
        .with("presetPortNames", portNameSetJson(names, IPipeNameProvider::PresetName))
        .with("defaultPortNames", portNameSetJson(names, IPipeNameProvider::DeviceName))
        .with("effectivePortNames", portNameSetJson(names, IPipeNameProvider::AnyName))
        .with("portNameOverrideOrder", QJsonArray{"built_in", "default", "preset"})
        .with("portNameUtf8BytesTotal", nameByteLimit)
        .with("portSummaryTable", portSummaryTable());
}

ApiReply apiSetPortNames(ApiEditor &editor, const QJsonObject &body)
{
    if (editor.bench.isBusy())
        return busyWithDevice();
    const ApiReply reply = applySetPortNames(editor.document(), body);
    // A refusal goes back as it is, with no announcement and no snapshot.
    if (reply.status != HttpStatus::Ok)
        return reply;
    editor.announceChange(); // Default names change no revision.
    return withDocumentSnapshot(editor, reply);
}
