/*
 * Builds the JSON objects that describe editor, document and device in API replies. A status
 * request first has the device asked for its modified value, since the answer may change what the
 * link holds, and then reads the rest through a const workbench. The link's state, the scan's
 * record of the device and the document each supply a part. The functions here only turn these
 * into members and keep no state of their own between calls.
 */
#include "automation/status_json.h"

#include "automation/api_editor.h"
#include "automation/edit_request.h"
#include "model/text_limits.h"

namespace {

// The row is the DeviceStatus.
constexpr const char *statusNames[] = {"not_connected", "not_synced", "syncing", "in_sync",
                                       "bootloader"};

// Modes other than these two end as "unknown", so the member is a text whatever value the device
// reports.
const char *modeName(BoxComMode mode)
{
    if (mode == BoxComMode::Bootloader)
        return "bootloader";
    return mode == BoxComMode::Application ? "firmware" : "unknown";
}

const char *modelName(quint32 model)
{
    constexpr const char *names[] = {"unknown", "zentrix", "zentrix_mini"};
    // model is unsigned, so one comparison bounds it: 2 gives "zentrix_mini", while 3 and above
    // fall back to row 0.
    return names[model < std::size(names) ? model : 0];
}

QJsonObject apiResourceUsage(const PipelineModel &document)
{
    const int pipes = document.getPipes().usedCount();
    const MidiMappings &mappings = document.getMappings();
    const int commentBytes = document.getAnnotationCapacity();
    // Goes out unclamped as the raw remainder, so a negative value still tells by how much the
    // room is exceeded. The used bytes are derived from it: with a total of 100 and -10 free, 110
    // count as used.
    const int freeCommentBytes = document.getAnnotationBytesFree();
    const int descriptionBytes = utf8Length(document.getDescription());
    // clang-format off
    return {
        {"usedPipeCount",                   pipes},
        {"maxPipeCount",                    document.pipeCapacity()},
        {"availablePipeCount",              std::max(0, document.freePipeSlots())},
        {"hasMappings",                     mappings.countMappings() != 0},
        {"usedMappingCount",                mappings.countMappings()},
        {"maxMappingCount",                 mappings.maxMappings()},
        {"availableMappingCount",           mappings.freeCount()},
        {"commentCount",                    document.getAnnotations().size()},
        {"commentStorageBytesTotal",        commentBytes},
        {"commentStorageBytesUsed",         std::max(0, commentBytes - freeCommentBytes)},
        {"commentStorageBytesRemainingRaw", freeCommentBytes},
        {"singleCommentUtf8BytesRemaining", document.table().getCommentByteLimit(-1)},
        {"portNameUtf8BytesTotal",          nameByteLimit},
        {"descriptionUtf8BytesTotal",       descriptionByteLimit},
        {"descriptionUtf8BytesUsed",        descriptionBytes},
        {"descriptionUtf8BytesRemaining",   std::max(0, descriptionByteLimit - descriptionBytes)},
    };
    // clang-format on
}

// What the link has read is newer than what the scan saw.
QJsonValue linkedDeviceJson(const Workbench &bench)
{
    // The empty value is JSON null, so currentDevice stays a member of the reply even without a
    // link.
    if (!bench.sync().isSynced())
        return {};
    const DeviceState &state = bench.sync().device();
    // A copy, since the fields below are replaced for this reply only. Mode and model stay as the
    // bench's record has them.
    ZentrixFinder::Zentrix device = bench.currentDevice();
    // An empty name or an invalid serial number must not wipe out what the scan has found.
    if (!state.deviceName.isEmpty())
        device.label = state.deviceName;
    if (state.serialNumber.isValid())
        device.serial = state.serialNumber;
    // Taken without a check, unlike name and serial number: once the link is synced, its versions
    // replace those of the scan.
    device.hardwareVersion = state.hardwareVersion;
    device.firmwareVersion = state.firmwareVersion;
    return apiDeviceInfo(device, true);
}

} // namespace

QJsonObject apiDocumentSummary(const Workbench &bench)
{
    QJsonObject summary = apiResourceUsage(bench.document());
    summary["filename"] = bench.fileName();
    summary["revision"] = apiRevision(bench.document());
    summary["rowCount"] = bench.document().table().getRowCount();
    return summary;
}

QJsonObject apiModificationFlags(const UnsavedWork &work)
{
    // Each reason is told twice, as a state and as the action it calls for. Either of the two is
    // enough to require confirmation.
    return {
        {"windowModified",        work.inWindow                 },
        {"deviceModified",        work.onDevice                 },
        {"saveToFileRequired",    work.inWindow                 },
        {"storeToDeviceRequired", work.onDevice                 },
        {"requiresConfirmation",  work.inWindow || work.onDevice}
    };
}

QJsonObject apiDeviceInfo(const ZentrixFinder::Zentrix &device, bool isConnected)
{
    QJsonObject info =
        apiVersionsAndMode(device.hardwareVersion, device.firmwareVersion, device.mode);
    info["name"] = device.label;
    // Without a valid serial number the member is an empty text rather than missing or null.
    info["serial"] = device.serial.isValid() ? QString::fromLatin1(device.serial.text) : "";
    info["deviceType"] = modelName(device.model);
    info["connected"] = isConnected;
    return info;
}

QJsonObject apiVersionsAndMode(const version_info_t &hardware, const version_info_t &firmware,
                               BoxComMode mode)
{
    return {
        {"hardwareVersion", formatVersionHexMinor(hardware)},
        {"firmwareVersion", formatVersionTriple(firmware)  },
        {"mode",            modeName(mode)                 }
    };
}

void refreshDeviceModified(Workbench &bench)
{
    ZentrixSync &sync = bench.sync();
    // A load of the active slot clears the value, which must not pass unnoticed.
    if (!sync.isConnected() || bench.isBusy() || sync.noticesPresetSwitch())
        return;
    // Must be read before the request, which renews the value in sync.device(). Only the change
    // from true to false, together with a store elsewhere, leads to setting it again.
    const bool wasModified = sync.device().modified;
    sync.requestValue(BoxComValue::Modified);
    // So does a store in another slot, but the active one still lacks the edits.
    if (wasModified && !sync.device().modified && sync.wasStoredElsewhere())
        sync.setModified(true);
}

ApiReply apiStatus(ApiEditor &editor)
{
    // Has to come first, and needs the bench before it becomes const: unsaved and the members
    // below are read from what this call leaves in the link.
    refreshDeviceModified(editor.bench);
    const Workbench &bench = editor.bench;
    const ZentrixSync &sync = bench.sync();
    // Also the index into statusNames, so a new DeviceStatus needs its name at the same position
    // there.
    const int status = static_cast<int>(sync.status());
    // Also when a file holds the preset: the device's slot doesn't.
    const UnsavedWork unsaved{bench.isInStep() && sync.device().modified, bench.isModified()};
    const QJsonObject state{
        {"hasModel",            true                                    },
        {"initialName",         bench.initialName()                     },
        {"documentVersion",     QString::number(bench.documentVersion())},
        {"pipelineModified",    bench.pipelineModified()                },
        {"descriptionModified", bench.descriptionModified()             },
        {"connected",           sync.isSynced()                         },
        {"syncStatus",          status                                  },
        {"syncStatusName",      statusNames[status]                     },
        {"connectInProgress",   bench.connectInProgress()               },
        {"currentPresetIndex",  sync.currentPreset()                    },
        {"unsavedChanges",      apiModificationFlags(unsaved)           },
        {"currentDevice",       linkedDeviceJson(bench)                 }
    };
    return apiOk(state).with(apiDocumentSummary(bench));
}
