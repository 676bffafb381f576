/*
 * Rebuilds a preset from JSON text. The text passes through the parser and the schema check, and
 * only then does PresetReader fill its preset: description, port names, then rows in order. Each
 * pipe is completed as a local value, inserted into the graph, and given its mappings under the id
 * it got there. Steps return a Verdict and the first refusal ends the reading, while texts that
 * are too long and unknown synthesizers only leave warnings. Some refusals also carry details for
 * programs: a code, a JSON pointer and a message.
 */
#include "model/files/preset_json_import.h"

#include "core/utf8.h"
#include "engine/kinds/cc_pipes.h"
#include "engine/pipe_graph.h"
#include "model/files/mapping_json.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/param_metadata.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"
#include "model/text_limits.h"

#include <QJsonDocument>

namespace {

// A pipe in the document. Messages count from 1, paths from 0.
struct Place {
    int row, column;

    QString name() const { return QStringLiteral("Row %1 pipe %2").arg(row + 1).arg(column + 1); }
    QString path(const QString &member) const
    {
        // For row 0, column 1 and "type" this gives "/rows/0/pipes/1/type", while name() calls the
        // same pipe "Row 1 pipe 2".
        return QStringLiteral("/rows/%1/pipes/%2/").arg(row).arg(column) + member;
    }
};

// The parameter that a message quotes, as the end of a JSON pointer.
QString pathOfQuotedKey(const QJsonObject &parameters, const QString &message)
{
    for (QString key : parameters.keys()) {
        // The quotes keep a key from matching inside a longer one. "~" has to be escaped before
        // "/": "a/b" becomes "a~1b", but in the other order the new "~" would be escaped again, to
        // "a~01b".
        if (message.contains('"' + key + '"'))
            return '/' + key.replace('~', "~0").replace('/', "~1");
    }
    // With no key found, the path ends at the parameters object itself.
    return {};
}

using Verdict = Result<void, PresetJsonError>;

// Leaves the details empty, for problems that are reported as text alone.
Verdict refuse(const QString &text) { return failed(PresetJsonError{text, {}}); }

// `text` is for people; `message` says the same without the place, which `path` gives.
Verdict refuseAt(const QString &path, const QString &code, const QString &text,
                 const QString &message)
{
    const QJsonObject details{
        {"code",    code   },
        {"path",    path   },
        {"message", message}
    };
    return failed(PresetJsonError{text, details});
}

// Fills a preset from a document that matches the schema, up to the first problem.
class PresetReader
{
public:
    // Members are initialised in the order of their declaration, so `preset` must stay declared
    // before m_graph, which is built on its store.
    PresetReader(const IPipeContext &context, const PresetCapacity &capacity)
        : preset(capacity.pipes, capacity.mappings), m_context(context),
          m_commentCapacity(capacity.commentBytes), m_graph(preset.store)
    {}

    Verdict read(const QByteArray &text)
    {
        QJsonParseError problem;
        const QJsonDocument document = QJsonDocument::fromJson(text, &problem);
        if (problem.error != QJsonParseError::NoError)
            return refuse(problem.errorString());
        if (!document.isObject())
            return refuse("Preset JSON root must be an object.");
        const QJsonObject json = document.object();
        // The schema has to be checked first: the readers below convert values without testing
        // their types, and a wrong type would silently become an empty string, array or object.
        return checkPresetSchema(json).and_then([&] { return readPreset(json); });
    }

    PresetContent preset;
    QStringList warnings;

private:
    Verdict readPreset(const QJsonObject &json)
    {
        preset.description =
            cutText("Description", json["description"].toString(), descriptionByteLimit);
        const QJsonValue names = json["portNames"];
        // and_then runs the next step only if the one before succeeded. Members that are missing
        // turn into empty objects, over which the loops do nothing.
        return readPortNames(names["inputs"].toObject(), PortDir::Input)
            .and_then([&] { return readPortNames(names["outputs"].toObject(), PortDir::Output); })
            .and_then([&] { return readRows(json["rows"].toArray()); });
    }

    Verdict readPortNames(const QJsonObject &names, PortDir direction)
    {
        for (auto name = names.begin(); name != names.end(); ++name) {
            const int port = portByDefaultName(name.key());
            if (port == -1)
                return refuse(
                    QStringLiteral("Unknown canonical port name \"%1\".").arg(name.key()));
            preset.portNames[PresetNames].of(direction, port) =
                cutText("Port name for \"" + name.key() + '"', name->toString(), nameByteLimit);
        }
        return {};
    }

    // As much of the text as the device keeps, and a warning if that is not all.
    QString cutText(const QString &name, const QString &text, int bytes)
    {
        // The warning quotes the length of the uncut text, so the user sees how much was over the
        // limit.
        if (!fitsInUtf8Bytes(text, bytes))
            warnings << QStringLiteral(
                            "%1 exceeds the UTF-8 byte limit of %2 bytes (%3 used) and was cut.")
                            .arg(name, QString::number(bytes), QString::number(utf8Length(text)));
        return truncateUtf8(text, bytes);
    }

    Verdict readRows(const QJsonArray &rows)
    {
        for (int row = 0; row < rows.size(); ++row) {
            const QJsonObject json = rows[row].toObject();
            const Verdict read = json["rowType"] == "comment"
                                     ? readComment(row, json["comment"].toString())
                                     : readPipeline(row, json["pipes"].toArray());
            if (!read)
                return read;
        }
        // Can only be checked after the last row, as comments may stand before the first pipeline.
        // A used count of 1 is how a store without inserted pipes is recognised.
        if (!preset.comments.isEmpty() && preset.store.usedCount() == 1)
            return refuse("Cannot import comment rows without at least one pipeline row.");
        return {};
    }

    Verdict readComment(int row, const QString &text)
    {
        // Comments take consecutive keys from 0 until a pipeline moves the counter on. Two
        // comments at the top get 0 and 1; if the pipeline after them has key 10, the next comment
        // gets 11 and so stays below it.
        preset.comments.insert(m_nextCommentKey++, text);
        // The size is that of all comments so far, so the refusal names the row whose comment went
        // over the capacity. Exactly filling it is allowed.
        const int required = annotationsByteSize(preset.comments);
        if (required <= m_commentCapacity)
            return {};
        const QString message =
            QStringLiteral("Imported preset comments exceed the annotation capacity of the current "
                           "device or profile (%1 of %2 bytes required).")
                .arg(required)
                .arg(m_commentCapacity);
        return refuseAt(QStringLiteral("/rows/%1/comment").arg(row), "comment-storage-capacity",
                        message, message);
    }

    Verdict readPipeline(int row, const QJsonArray &pipes)
    {
        // With 0 as predecessor, the first insertion starts a new chain; later ones go behind the
        // pipe inserted before.
        pipe_id_t last = 0;
        for (int column = 0; column < pipes.size(); ++column) {
            const QJsonObject json = pipes[column].toObject();
            const Place place{row, column};
            // Dereferenced without a test, which relies on the schema admitting only known type
            // names.
            pipe_t pipe = *pipeFromTypeName(json["type"].toString());
            // These steps change only the local pipe, so all of them must be done before
            // insertPipe hands it to the graph. The place comes first because parameters are read
            // according to the column.
            const Verdict read =
                checkPlace(pipe, place, column == pipes.size() - 1)
                    .and_then([&] { return readParameters(pipe, place, json["parameters"]); })
                    .and_then([&] { return readProduct(pipe, place, json["product"]); });
            if (!read)
                return read;
            last = m_graph.insertPipe(last, pipe);
            if (last == 0)
                return refuse("Failed to rebuild pipeline during JSON import.");
            // Mappings are stored under the pipe's id, which exists only after the insertion.
            if (const Verdict mapped = readMappings(last, place, json["mappings"].toArray());
                !mapped)
                return mapped;
        }
        // The order is read from the stored generator of the chain, not from the JSON row number,
        // since comment rows count there too.
        const pipe_t first = preset.store.pipe(m_graph.generatorOf(last));
        m_nextCommentKey = pipelineKey(generator_get_order(first)) + 1;
        return {};
    }

    Verdict checkPlace(const pipe_t &pipe, Place place, bool isLast)
    {
        constexpr char code[] = "invalid-pipe-position";
        if (place.column == 0 && !pipe_is_generator(pipe))
            return refuseAt(
                place.path("type"), code,
                QStringLiteral("Row %1 pipeline must start with an input or generator pipe.")
                    .arg(place.row + 1),
                "Pipeline must start with an input or generator pipe.");
        // A generator that also has a modifier mode may stand in a later column; one without may
        // only start a row.
        const bool onlyStarts = pipe_is_generator(pipe) && !pipe_has_modifier_mode(pipe);
        // An output must be the last pipe: in a row of three, one at index 1 is refused with
        // "cannot occupy column 2".
        if ((place.column == 0 || !onlyStarts) && (pipe.kind() != kind::output || isLast))
            return {};
        const QString message = QStringLiteral("Pipe \"%1\" cannot occupy column %2 in row %3.")
                                    .arg(getPipeDisplayName(pipe))
                                    .arg(place.column + 1)
                                    .arg(place.row + 1);
        return refuseAt(place.path("type"), code, message, message);
    }

    Verdict readParameters(pipe_t &pipe, Place place, const QJsonValue &json)
    {
        const QJsonObject parameters = json.toObject();
        // Column 0 tells the importer that the pipe starts the chain. The local pipe is replaced
        // only on success, so after a failure it still serves to look up the defaults.
        const Result<pipe_t> imported =
            importPipeParametersJson(pipe, parameters, place.column == 0, m_context);
        if (imported) {
            pipe = *imported;
            return {};
        }
        const QString &problem = imported.error();
        // A message that quotes a parameter extends the path to that parameter, for example
        // "/rows/0/pipes/1/parameters/" followed by its key.
        Verdict refusal = refuseAt(
            place.path("parameters") + pathOfQuotedKey(parameters, problem),
            "active-parameter-constraint",
            QStringLiteral("Row %1, pipe %2: %3")
                .arg(QString::number(place.row + 1), QString::number(place.column + 1), problem),
            problem);
        refusal.error().details["controllers"] = withDefaults(parameters, pipe);
        return refusal;
    }

    // The given parameters and the defaults of the others: together they decided which values were
    // allowed.
    QJsonObject withDefaults(const QJsonObject &parameters, const pipe_t &pipe) const
    {
        // If the metadata cannot be had, the result is just the given parameters; the refusal
        // itself is not affected.
        const QJsonArray metadata =
            exportPipeParameterMetadata(pipe, m_context).value_or(QJsonArray());
        QJsonObject values;
        for (const QJsonValue param : metadata) {
            if (param.toObject().contains("default"))
                values[param["key"].toString()] = param["default"];
        }
        // Goes last so that given values replace the defaults.
        for (auto parameter = parameters.begin(); parameter != parameters.end(); ++parameter)
            values[parameter.key()] = parameter.value();
        return values;
    }

    // A CC pipe can be for one synthesizer of the catalog.
    Verdict readProduct(pipe_t &pipe, Place place, const QJsonValue &json)
    {
        if (!pipe_is_cc(pipe))
            return {};
        // Cleared before anything can return, so a pipe without a product, or with one that is not
        // found, ends up with id 0, which export treats as no synthesizer.
        cc_set_catalog_id(pipe, 0);
        if (json.isUndefined())
            return {};
        const IParameterCatalog::Product product{json["manufacturer"].toString(),
                                                 json["name"].toString()};
        // Trimming serves only this test; the catalog is asked for the names exactly as written.
        if (product.manufacturer.trimmed().isEmpty() || product.name.trimmed().isEmpty())
            return refuse(place.name() + ": invalid product identity.");

        const IParameterCatalog *const catalog = m_context.catalog();
        // A product that is not found does not stop the import: the pipe is kept and the user gets
        // a warning, with the catalog's own error if there is a catalog.
        if (const auto id = catalog ? catalog->productIdByName(product) : std::nullopt)
            cc_set_catalog_id(pipe, *id);
        else
            warnings << QStringLiteral(
                            "%1: unknown or ambiguous product %2 / %3; imported as custom. %4")
                            .arg(place.name(), product.manufacturer, product.name,
                                 catalog ? catalog->errorString() : QString());
        return {};
    }

    Verdict readMappings(pipe_id_t pipe, Place place, const QJsonArray &mappings)
    {
        if (mappings.isEmpty())
            return {};
        // Built once for the pipe and shared by its mappings. It is taken from the stored pipe,
        // whose parameters have been read by now.
        const QHash<QString, ParamIndex> parameters =
            paramKeyIndex(preset.store.pipe(pipe), m_context);
        for (const QJsonValue mapping : mappings) {
            if (const Verdict read = readMapping(pipe, place, mapping.toObject(), parameters);
                !read)
                return read;
        }
        return {};
    }

    Verdict readMapping(pipe_id_t pipe, Place place, const QJsonObject &json,
                        const QHash<QString, ParamIndex> &parameters)
    {
        if (json.contains("mappingId")) // the schema allows it for replies of the local API
            return refuse(place.name() + " mapping contains unsupported key \"mappingId\".");
        const QString key = json["parameter"].toString();
        if (!parameters.contains(key)) {
            QStringList valid = parameters.keys();
            // QHash gives its keys in no fixed order, so they are sorted to keep the message
            // stable.
            valid.sort();
            return refuse(
                QStringLiteral("Unknown mapped parameter \"%1\" in row %2. Valid are: %3.")
                    .arg(key, QString::number(place.row + 1), valid.join(", ")));
        }
        const auto read = importMappingJson(json, parameters[key], m_context.names());
        if (!read)
            return refuse(read.error());

        // A slot that is already taken for this parameter does not make insertMapping return 0; it
        // shows only in a count that stays the same. The first mapping on slot 3 raises the count
        // from 0 to 1, a second one on slot 3 leaves it at 1 and is refused.
        const int before = preset.store.countMappings();
        if (preset.store.insertMapping(pipe, read->slot, read->mapping) == 0)
            return refuse("Failed to restore mapping for imported preset.");
        if (preset.store.countMappings() == before)
            return refuse(QStringLiteral("Mapping slot %1 is assigned more than once to the same "
                                         "parameter on the same pipe.")
                              .arg(read->slot));
        return {};
    }

    const IPipeContext &m_context;
    // In bytes, compared with annotationsByteSize of all comments together.
    const int m_commentCapacity;
    PipeGraph m_graph;
    // Key for the next comment row; it must stay above the key of the last pipeline read, or the
    // comment would move up.
    quint16 m_nextCommentKey = 0;
};

} // namespace

Result<LoadedPreset, PresetJsonError>
readPresetJson(const QByteArray &text, const IPipeContext &context, const PresetCapacity &capacity)
{
    // The reader lives only for this call. On success its preset and warnings go into the result;
    // on a refusal the partly filled preset is discarded with it.
    PresetReader reader(context, capacity);
    return reader.read(text).map([&reader] {
        return LoadedPreset{reader.preset, reader.warnings};
    });
}
