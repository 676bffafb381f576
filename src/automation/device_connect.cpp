#include "automation/device_connect.h"

#include "automation/api_editor.h"
#include "automation/device_scan.h"
#include "automation/document_snapshot.h"
#include "automation/edit_request.h"
#include "automation/status_json.h"
#include "base/finish_editing.h"
#include "model/files/preset_json_equivalence.h"
#include "model/files/preset_json_export.h"
#include "workbench/device_texts.h"

namespace {

using Zentrix = ZentrixFinder::Zentrix;
using ConnectResult = ZentrixSync::ConnectResult;

namespace state {
constexpr char ready[] = "ready", busy[] = "busy", alreadyConnected[] = "already_connected",
               disconnectRequired[] = "disconnect_required",
               confirmationRequired[] = "confirmation_required", applied[] = "applied",
               equivalentApplied[] = "equivalent_applied", connectError[] = "connect_error",
               downloadError[] = "download_error";
}

// A connect that is asked for, and the unsaved work that it would destroy.
struct Attempt {
    Workbench &bench;
    Zentrix target;
    UnsavedWork endangered;

    ApiReply result(const QString &name) const
    {
        const bool isConnected = bench.sync().isSynced();
        const QJsonValue current =
            isConnected ? apiDeviceInfo(bench.currentDevice(), true) : QJsonValue();
        return apiOk()
            .with("connected", isConnected)
            .with("connectInProgress", name == state::busy && bench.connectInProgress())
            .with("device", apiDeviceInfo(target, false))
            .with("currentDevice", current)
            .with("unsavedChanges", apiModificationFlags(endangered))
            .with("state", name)
            .with("requiresConfirmation", name == state::confirmationRequired)
            .with("applied", name == state::applied || name == state::equivalentApplied)
            .with("equivalent", name == state::equivalentApplied);
    }

    ApiReply failure(const QString &name, const QString &code, const QString &text,
                     HttpStatus status = HttpStatus::BadGateway) const
    {
        ApiReply reply = result(name).with(apiError(status, text).body).with("errorCode", code);
        reply.status = status;
        return reply;
    }

    ApiReply giveUp(const QString &name, const QString &code, const QString &text) const
    {
        bench.disconnectDevice();
        return failure(name, code, text);
    }
};

Attempt attemptAt(Workbench &bench, const Zentrix &target)
{
    refreshDeviceModified(bench);
    const ZentrixSync &sync = bench.sync();
    return {bench, target,
            sync.isSynced() ? UnsavedWork{.onDevice = sync.device().modified}
                            : bench.connectConfirmations(EditorAction::Connect)};
}

bool isConnectedTo(const Workbench &bench, const Zentrix &target)
{
    return bench.sync().isSynced() && target.serial.isValid() &&
           target.serial == bench.currentDevice().serial;
}

const char *errorCodeOf(ConnectResult::Code code)
{
    if (code == ConnectResult::FirmwareIncompatible)
        return "incompatible_api_level";
    return code == ConnectResult::HardwareIncompatible ? "incompatible_hw_version"
                                                       : state::connectError;
}

ApiReply refuseLink(const Attempt &attempt, const ConnectResult &link)
{
    const int lastCode = attempt.bench.lastSyncErrorCode();
    return attempt
        .giveUp(state::connectError, errorCodeOf(link.code), connectErrorText(link.code, lastCode))
        .with("lastCode", lastCode)
        .with(apiVersionsAndMode(link.hardware, link.firmware, link.mode));
}

// JSON serves the comparison only: it would give pipes and mappings other numbers than the
// device has for them.
ApiReply takeDevicePreset(ApiEditor &editor, const Attempt &attempt, bool mayReplace)
{
    const auto exportJson = [&editor](const PresetContent &preset) {
        return exportPresetJson(preset, editor.pipeContext());
    };
    const Result<PresetContent> preset = editor.bench.downloadDevicePreset();
    const Result<ExportedPreset> played = preset.and_then(exportJson);
    if (!played)
        return attempt.giveUp(state::downloadError, "download_failed", played.error());
    const Result<ExportedPreset> open = exportJson(editor.document().content());
    if (!open)
        return attempt.giveUp(state::downloadError, "equivalence_check_failed", open.error());
    const bool isEquivalent = areEquivalentPresets(open->json, played->json);
    if (!isEquivalent && !mayReplace) {
        editor.bench.disconnectDevice();
        return attempt.result(state::confirmationRequired);
    }

    editor.bench.adoptDevicePreset(*preset, isEquivalent);
    const ApiReply reply = attempt.result(isEquivalent ? state::equivalentApplied : state::applied)
                               .with("revision", apiRevision(editor.document()));
    return withDocumentSnapshot(editor, reply.withWarnings(played->warnings));
}

ApiReply connectTo(ApiEditor &editor, const Zentrix &target, const QJsonObject &body)
{
    Workbench &bench = editor.bench;
    if (isConnectedTo(bench, target))
        return Attempt{bench, target, {}}.result(state::alreadyConnected);
    if (bench.sync().isSynced() && !body["confirmDisconnect"].toBool())
        return attemptAt(bench, target).result(state::disconnectRequired);
    takeOverTyping(); // From here on the preset may be replaced.
    if (bench.sync().isSynced())
        bench.leaveDevice();
    const Attempt attempt = attemptAt(bench, target);
    // While this lives, a lost link is told to the client and not to the user.
    const auto connecting = bench.beginConnecting();
    const ConnectResult link = bench.connectToDevice(target);
    if (link.code != ConnectResult::Connected)
        return refuseLink(attempt, link);
    return takeDevicePreset(editor, attempt, body["confirmReplace"].toBool());
}

} // namespace

ApiReply apiConnectAssessment(ApiEditor &editor, const QJsonObject &body)
{
    Workbench &bench = editor.bench;
    if (bench.isBusy())
        return Attempt{bench, {}, {}}.result(state::busy);
    const auto target = DeviceScan(bench).selectTargetDevice(body);
    if (!target)
        return target.error();
    if (isConnectedTo(bench, *target))
        return Attempt{bench, *target, {}}.result(state::alreadyConnected);
    const Attempt attempt = attemptAt(bench, *target);
    if (bench.sync().isSynced())
        return attempt.result(state::disconnectRequired);
    return attempt.result(attempt.endangered.inWindow ? state::confirmationRequired : state::ready);
}

ApiReply apiConnect(ApiEditor &editor, const QJsonObject &body)
{
    for (const QString key : {"confirmReplace", "confirmDisconnect"}) {
        if (body.contains(key) && !body[key].isBool())
            return badRequest(key + " must be a boolean when provided.");
    }
    if (editor.bench.isBusy()) {
        const ApiReply busy =
            attemptAt(editor.bench, {})
                .failure(state::busy, state::busy, "A connect operation is already in progress.",
                         HttpStatus::Conflict);
        return editor.bench.connectInProgress() ? busy : busy.with(busyWithDevice().body);
    }
    const DeviceScan scan(editor.bench);
    const auto target = scan.selectTargetDevice(body);
    return target ? connectTo(editor, *target, body) : target.error();
}
