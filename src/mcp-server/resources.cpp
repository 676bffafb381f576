/*
 * Answers which resources exist, which URIs may be read or subscribed to, and what a read yields.
 * Two constant tables drive all of it: one of fixed URIs, matched as whole strings, and one of
 * pipe resources, matched by host with the address of the pipe in the path. The checks and the
 * readers look a URI up in these tables anew, so no state passes between them. A read runs the
 * function named in the entry, and readResourceResult wraps its JSON as text.
 */
#include "mcp-server/resources.h"

#include "mcp-server/catalog.h"
#include "mcp-server/json_rpc.h"
#include "mcp-server/resource_reader.h"

#include <QJsonArray>
#include <QUrl>

namespace {

constexpr char mimeType[] = "application/json";

enum Nature { Constant, Changing }; // only what changes can be subscribed to

// The list, the checks and the reading all take what they need from the entry, so a new fixed
// resource is one more row in the table below.
struct Resource {
    const char *uri;
    Nature nature;
    QJsonObject (*read)();
    const char *name, *description;
};

// clang-format off
constexpr Resource resources[] = {
    {statusUri, Changing, readStatus,
     "Zentrix status",
     "Current connectivity and editor status."},
    {snapshotUri, Changing, readDocumentSnapshot,
     "Zentrix document snapshot",
     "Current editor document snapshot with revision and reusable raw nested-array pipe "
     "addresses for tools and resource templates."},
    {snapshotWithPortOptionsUri, Changing, readSnapshotWithPortOptions,
     "Zentrix document snapshot with port options",
     "Current editor document snapshot enriched with live input/output port option data and "
     "the same reusable raw nested-array pipe addresses. Read this for the latest connected "
     "device-backed document state."},
    {currentPresetUri, Changing, readCurrentPreset,
     "Zentrix current preset",
     "Current preset exported from the active Zentrix Editor instance, with the matching "
     "top-level revision."},
    {portNamesUri, Changing, readPortNames,
     "Zentrix port names",
     "Current preset, default, and effective port-name views, plus precedence metadata, a "
     "portSummaryTable for DIN-5, USB, and virtual ports, and the UTF-8 byte limit."},
    {availableDevicesUri, Changing, readAvailableDevices,
     "Zentrix available devices",
     "Detected Zentrix devices available for connection, including the current device when "
     "connected. Each read triggers a fresh device scan. This resource supports subscriptions, "
     "and the proxy emits updates after connect-assessment/connect-triggered rescans when the "
     "scanned contents change."},
    {"zentrix-mcp://empty-preset", Constant, buildEmptyPreset,
     "Zentrix empty preset",
     "Minimal preset JSON example showing the smallest valid preset shape."},
    {"zentrix-mcp://apply-preset-patch-examples", Constant, buildPresetPatchExamples,
     "Zentrix  preset patch examples",
     "Task-oriented RFC6902 patch snippets for comment rows, pipes, parameters, mappings, "
     "description, port-name overrides, row moves, pipe moves, and test operations. These "
     "examples contain patch arrays only, not full tool-call argument objects."},
    {"zentrix-mcp://probe-filter-mask-guide", Constant, buildProbeFilterMaskGuide,
     "Zentrix probe filter mask guide",
     "Documentation for incoming/outgoing probe filter masks and channel masks used when "
     "setting probe slots."},
};
// clang-format on

// Read as zentrix-mcp://host/address.
struct PipeResource {
    // Serves both as the host that a URI is matched by and as part of the prefix and template
    // shown to clients.
    const char *host;
    QJsonObject (*read)(const PipeAddress &address);
    const char *subject, *summary;
};

constexpr PipeResource pipeResources[] = {
    {"pipe-port-options", readPipePortOptions, "Pipe port options", "Live port option data"},
    {"pipe-mappings",     readPipeMappings,    "Pipe mappings",     "Live mapping data"    },
};

const Resource *findResource(const QString &uri)
{
    // Compared character by character, so a trailing slash or another letter case makes the URI
    // unknown.
    for (const Resource &resource : resources) {
        if (uri == resource.uri)
            return &resource;
    }
    return nullptr;
}

// Looks at scheme and host but not at the path, so a URI with a malformed address is still found
// and can be refused with a precise message.
const PipeResource *findPipeResource(const QUrl &url)
{
    for (const PipeResource &resource : pipeResources) {
        if (url.isValid() && url.scheme() == "zentrix-mcp" && url.host() == resource.host)
            return &resource;
    }
    return nullptr;
}

QString uriPrefix(const PipeResource &resource)
{
    return QString("zentrix-mcp://%1/").arg(resource.host);
}

// For the path /%5B%5B0%2C0%5D%5D, path() gives /[[0,0]], mid(1) cuts the slash off, and [[0,0]]
// goes on to parsePipeAddress.
Result<PipeAddress> parsePipeResourceUri(const QUrl &url, const PipeResource &resource)
{
    // path() leaves a query out, so without this test it would be ignored silently.
    if (url.hasQuery()) {
        return failed(QString("%1 resource requires the concrete URI form %2<uri-encoded-address>.")
                          .arg(resource.subject, uriPrefix(resource)));
    }
    const QString segment = url.path().mid(1);
    if (segment.isEmpty() || segment.contains('/')) {
        return failed(QString("%1 resource requires exactly one URI-encoded address path segment.")
                          .arg(resource.subject));
    }
    // The path is decoded already, but a client may have encoded an address that was encoded.
    return parsePipeAddress(QUrl::fromPercentEncoding(segment.toUtf8()));
}

QJsonObject buildResourceErrorContent(const QString &uri, const QString &error)
{
    return {
        {"ok",    false},
        {"error", error},
        {"uri",   uri  }
    };
}

} // namespace

QJsonObject buildResourceList()
{
    QJsonArray entries;
    for (const Resource &resource : resources) {
        entries << QJsonObject{
            {"uri",         resource.uri        },
            {"name",        resource.name       },
            {"description", resource.description},
            {"mimeType",    mimeType            }
        };
    }
    return {
        {"resources", entries}
    };
}

QJsonObject buildResourceTemplateList()
{
    QJsonArray entries;
    for (const PipeResource &resource : pipeResources) {
        // The example address is [[0,0]] encoded. It is joined with +, as arg would take the %5
        // and %2 in it for place markers.
        const QString description =
            resource.summary +
            QString(" for one pipe. Fill {address} with the URI-encoded compact JSON address from "
                    "the document snapshot, for example ") +
            uriPrefix(resource) + "%5B%5B0%2C0%5D%5D.";
        entries << QJsonObject{
            {"uriTemplate", uriPrefix(resource) + "{address}"               },
            {"name",        "Zentrix " + QString(resource.subject).toLower()},
            {"description", description                                     },
            {"mimeType",    mimeType                                        }
        };
    }
    return {
        {"resourceTemplates", entries}
    };
}

// A pipe URI is known by its host alone; whether its address can be parsed is left to
// checkReadable.
Result<> checkKnown(const QString &uri)
{
    if (!findResource(uri) && !findPipeResource(QUrl(uri)))
        return failed("Unknown resource URI.");
    return {};
}

Result<> checkReadable(const QString &uri)
{
    const QUrl url(uri);
    // map drops the parsed address and keeps the error, so the caller gets success or a reason and
    // nothing else.
    if (const PipeResource *const resource = findPipeResource(url))
        return parsePipeResourceUri(url, *resource).map([](const PipeAddress &) {});
    return checkKnown(uri);
}

// Passes for the fixed entries marked Changing. Pipe resources are known but have no entry in that
// table, so they are refused like the constant ones.
Result<> checkSubscribable(const QString &uri)
{
    if (const auto known = checkKnown(uri); !known)
        return known;
    const Resource *const resource = findResource(uri);
    if (!resource || resource->nature != Changing)
        return failed("Resource URI does not support subscriptions.");
    return {};
}

QJsonObject readResourceContent(const QString &uri)
{
    const QUrl url(uri);
    const PipeResource *const resource = findPipeResource(url);
    // findResource returns null for an unknown URI, so checkKnown has to have passed before this
    // point.
    if (!resource)
        return findResource(uri)->read();
    const Result<PipeAddress> address = parsePipeResourceUri(url, *resource);
    // A malformed address ends here, without a request to the editor.
    return address ? resource->read(*address) : buildResourceErrorContent(uri, address.error());
}

QJsonObject readResourceResult(const QString &uri)
{
    // The content becomes a JSON text inside a JSON string, so a client has to parse it a second
    // time.
    const QString text = compactJson(readResourceContent(uri));
    const QJsonObject entry{
        {"uri",      uri     },
        {"mimeType", mimeType},
        {"text",     text    }
    };
    return {
        {"contents", QJsonArray{entry}}
    };
}
