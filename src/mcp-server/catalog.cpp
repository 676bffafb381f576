/*
 * Builds the JSON objects that the server can give out by itself, partly from values in the code
 * and partly from files in the Qt resource mcp_catalog. JSON files come in through catalogObject()
 * and are kept in static locals, so each is parsed once, at its first use. The tool descriptors
 * also have their shared schemas filled in at that point.
 */
#include "mcp-server/catalog.h"

#include "mcp-server/json_rpc.h"
#include "product.h"

#include <QFile>
#include <QJsonArray>

// Outside every namespace, as Qt wants it.
static void registerCatalogFiles() { Q_INIT_RESOURCE(mcp_catalog); }

namespace {

QByteArray catalogFile(const QString &name)
{
    // The resource must be registered before a path under ":/" can be opened. Qt does not do this
    // by itself for a resource in a static library.
    registerCatalogFiles();
    QFile file(":/mcp-catalog/" + name);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

QJsonObject catalogObject(const QString &name)
{
    return parseJsonObject(catalogFile(name)).value();
}

// Puts a schema of shared_schemas.json in the place of each {"$shared": its name}.
QJsonValue withSharedSchemas(const QJsonValue &value)
{
    static const QJsonObject sharedSchemas = catalogObject("shared_schemas.json");
    if (value.isArray()) {
        QJsonArray array = value.toArray();
        // The references write into the local copy, so the value that was passed in stays as it
        // is.
        for (QJsonValueRef element : array)
            element = withSharedSchemas(element);
        return array;
    }
    if (!value.isObject())
        return value;
    // The schema replaces the whole object, including any members beside "$shared". It is taken as
    // it stands: a "$shared" inside it is not resolved.
    if (value["$shared"].isString())
        return sharedSchemas[value["$shared"].toString()];
    QJsonObject object = value.toObject();
    for (QJsonValueRef member : object)
        member = withSharedSchemas(member);
    return object;
}

QJsonObject serverInfo()
{
    const QString logo = QString(product::makerSite) + "/logo_bimi";
    const QJsonObject svg{
        {"src",      logo + ".svg"    },
        {"mimeType", "image/svg+xml"  },
        {"sizes",    QJsonArray{"any"}}
    };
    const QJsonObject png{
        {"src",      logo + ".png"},
        {"mimeType", "image/png"  }
    };
    return {
        {"name",    "zentrix-mcp-proxy" },
        {"title",   "Zentrix MCP Proxy" },
        {"version", "0.1.0"             },
        {"icons",   QJsonArray{svg, png}}
    };
}

} // namespace

QJsonObject buildInitializeResult(const QString &protocolVersion)
{
    const QJsonObject resources{
        {"listChanged", false},
        {"subscribe",   true }
    };
    const QJsonObject tools{
        {"listChanged", false}
    };
    const QJsonObject capabilities{
        {"resources", resources},
        {"tools",     tools    }
    };
    // simplified() turns each run of white space into one space, so the file may be wrapped
    // freely: "a\n  b" becomes "a b".
    const QString oneParagraph = catalogFile("instructions.txt").simplified();
    return {
        {"protocolVersion", protocolVersion},
        {"capabilities",    capabilities   },
        {"serverInfo",      serverInfo()   },
        {"instructions",    oneParagraph   }
    };
}

QJsonObject buildToolDescriptor(const QString &tool)
{
    static const QJsonValue descriptors = withSharedSchemas(catalogObject("tools.json"));
    // A tool that is not in tools.json yields an empty object here, and so a descriptor with
    // nothing but its name.
    QJsonObject descriptor = descriptors[tool].toObject();
    descriptor.insert("name", tool);
    return descriptor;
}

QJsonObject buildEmptyPreset()
{
    return {
        {"$schema",     product::presetSchema},
        {"description", ""                   },
        {"rows",        QJsonArray()         },
        {"version",     1                    }
    };
}

QJsonObject buildPresetPatchExamples()
{
    // The caller gets an implicitly shared copy, so changing it leaves the stored object alone.
    static const QJsonObject examples = catalogObject("preset_patch_examples.json");
    return examples;
}

QJsonObject buildProbeFilterMaskGuide()
{
    static const QJsonObject guide = catalogObject("probe_filter_mask_guide.json");
    return guide;
}
