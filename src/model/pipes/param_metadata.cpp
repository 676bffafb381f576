/*
 * Describes a pipe's parameters as JSON objects in two passes. The first collects the parameters
 * to describe, with their labels, keys and dependencies; the second describes each one. They are
 * separate because a dependency is given as an index and looked up among all collected entries,
 * including later ones. For each entry, the type of its edit value selects a describe overload,
 * and its prerequisites are added last. The first failure ends the export and is returned in place
 * of the array.
 */
#include "model/pipes/param_metadata.h"

#include "engine/kind_params.h"
#include "engine/kinds/scale_pipes.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/param_expressions.h"
#include "model/pipes/param_json.h"
#include "model/pipes/port_names.h"

#include <QJsonObject>

#include <algorithm>

namespace {

// Reads only the bounds of `value`; callers add or replace the members that are particular to
// their type.
template <typename Value>
QJsonObject describeBounds(const char *valueKind, const char *jsonType, const Value &value)
{
    return {
        {"valueKind", valueKind    },
        {"jsonType",  jsonType     },
        {"minimum",   value.minimum},
        {"maximum",   value.maximum},
    };
}

QJsonObject describe(const IntegerValue &integer)
{
    return describeBounds("integer", "integer", integer);
}

QJsonObject describe(const RealValue &real)
{
    QJsonObject members = describeBounds("number", "number", real);
    members["decimals"] = real.decimals;
    members["step"] = real.step;
    return members;
}

QJsonObject describe(const NoteValue &note)
{
    QJsonObject members = describeBounds("note", "integer", note);
    members["displayShift"] = note.offset;
    return members;
}

QJsonObject describe(const OptionalNoteValue &note)
{
    // The cast selects the overload for NoteValue; without it this function would call itself
    // without end.
    QJsonObject members = describe(static_cast<const NoteValue &>(note));
    members["valueKind"] = "optional_note";
    return members;
}

QJsonObject describe(const RangeValue &ranges)
{
    QJsonObject members = describeBounds("range", "array", ranges);
    // The same capacity that import compares with the packed size of a list.
    members["maxValues"] = static_cast<int>(ranges.capacity);
    members["allowNotes"] = ranges.showNotes;
    return members;
}

// Does not look at the value, as the choice is the same for every port parameter. The names are
// those that export writes and import looks up.
QJsonObject describe(const PortValue &)
{
    QJsonArray ports;
    for (int port = 0; port < portCount; ++port) {
        const QString name = defaultPortName(port);
        ports << QJsonObject{
            {"value", name},
            {"label", name}
        };
    }
    return {
        {"valueKind", "port"  },
        {"jsonType",  "string"},
        {"options",   ports   }
    };
}

QJsonObject describe(const BoolValue &flag)
{
    return {
        {"valueKind",  "boolean"      },
        {"jsonType",   "boolean"      },
        {"trueLabel",  flag.trueLabel },
        {"falseLabel", flag.falseLabel}
    };
}

QJsonObject describe(const ButtonValue &button)
{
    return {
        {"valueKind",      "button"      },
        {"jsonExportable", false         },
        {"caption",        button.caption}
    };
}

QJsonObject describe(const ComboValue &choice)
{
    // Extra options are left out unless every option is one, which would leave an empty list. With
    // 10 tokens, 2 extras give 8 options, but 10 extras give all 10.
    const bool listsAll = choice.extraOptions.size() == choice.tokens.size();
    QJsonArray tokens, enabledTokens, options;
    for (int i = 0; i < choice.tokens.size(); ++i) {
        if (!listsAll && choice.extraOptions.contains(i))
            continue;
        // A disabled option stays in "enum" and "options", so that a value already set to it can
        // still be shown by its label.
        const bool isEnabled = !choice.disabledOptions.contains(i);
        tokens << choice.tokens[i];
        if (isEnabled)
            enabledTokens << choice.tokens[i];
        options << QJsonObject{
            {"value",   choice.tokens[i]},
            {"label",   choice.labels[i]},
            {"enabled", isEnabled       }
        };
    }
    QJsonObject members{
        {"valueKind", "enum"  },
        {"jsonType",  "string"},
        {"enum",      tokens  },
        {"options",   options }
    };
    // Present only if some listed option is disabled; without it, all of "enum" can be chosen.
    if (enabledTokens.size() < tokens.size())
        members["enabledEnum"] = enabledTokens;
    return members;
}

// Adds what the value can be, and what it is now.
Result<> describeParameterValue(const QVariant &value, const pipe_t &pipe, const IParam &param,
                                QJsonObject &members)
{
    const QString pipeName = pipeTypeDisplayName(pipe), name = param.getName(pipe);
    const bool isExportable = !(param.getFlags() & IParam::NotJsonExportable);
    // Stays null if the parameter is not exportable, and then no default is written.
    QJsonValue present;
    if (isExportable) {
        const Result<QJsonValue> json = paramValueToJson(value, pipe, param);
        if (!json)
            return failed(QStringLiteral("%1 [pipe=\"%2\", parameter=\"%3\"]")
                              .arg(json.error(), pipeName, name));
        present = *json;
    } else if (const auto choice = editedAs<ComboValue>(value)) {
        // No JSON value is made in this branch, so the tokens have not been checked yet, but
        // describe is about to read them.
        if (const Result<> tokens = choice->checkTokens(false); !tokens)
            return failed(QStringLiteral("%1 [pipe=%2, parameter=%3]")
                              .arg(tokens.error(), pipeName, param.getKey(pipe)));
    }
    const auto describeTyped = [&members](const auto &typed) {
        const QJsonObject described = describe(typed);
        // Adds to what describeEntry has set already; a member of the same name is replaced.
        for (auto member = described.begin(); member != described.end(); ++member)
            members[member.key()] = member.value();
    };
    if (!visitEditValue(value, describeTyped))
        return failed(QStringLiteral("Unsupported metadata type for parameter \"%1\": %2")
                          .arg(name, editValueTypeName(value)));
    // Only describe for PortValue gives this kind, so it serves as a test of the type. The
    // direction depends on the pipe and is not known there.
    if (members["valueKind"] == "port")
        members["portDirection"] = pipe.kind() == kind::output ? "output" : "input";
    // A live-only parameter gets no default even though it has a value now.
    if (!present.isNull() && !param.isLiveOnly())
        members["default"] = present;
    return {};
}

// What the second pass needs to know of a parameter. `param` owns nothing, so the descriptor that
// gave it has to stay alive as long as the entries.
struct Entry {
    const IParam *param;
    QString name, key;
    PipeParamDependencies dependencies;
};
using Entries = std::vector<Entry>;

// The result points into `entries` and holds only while that vector is unchanged, which is so
// throughout the second pass. Null if the parameter was not collected.
const Entry *findEntry(const Entries &entries, ParamIndex index)
{
    const auto found = std::ranges::find(
        entries, index, [](const Entry &entry) { return entry.param->getParamIndex(); });
    return found == entries.end() ? nullptr : &*found;
}

Result<> describeDependencies(const Entries &entries, const Entry &entry, const pipe_t &pipe,
                              QJsonObject &members)
{
    QJsonArray indexes, names, keys;
    for (const int index : entry.dependencies.prerequisites) {
        const Entry *const prerequisite = findEntry(entries, index);
        // A prerequisite that was not collected, for instance because it is not available, fails
        // the export and is not dropped silently.
        if (!prerequisite)
            return failed(QStringLiteral("Unresolved metadata dependency for pipe \"%1\", "
                                         "parameter \"%2\": index %3.")
                              .arg(pipeTypeDisplayName(pipe), entry.key, QString::number(index)));
        indexes << index;
        names << prerequisite->name;
        keys << prerequisite->key;
    }
    // The three arrays run in parallel: the same position in each stands for the same
    // prerequisite.
    members["dependencies"] = QJsonObject{
        {"invalidatesLayout",   entry.dependencies.all},
        {"prerequisiteIndexes", indexes               },
        {"prerequisites",       names                 },
        {"prerequisiteKeys",    keys                  },
    };
    return {};
}

// The 6th and 7th of a minor scale are described even where they do not apply.
bool isRaisedDegree(const pipe_t &pipe, const IParam &param)
{
    // The test of the pipe's kind comes first, so that note_table_get_kind is called for note
    // tables only.
    return pipe.kind() == kind::noteTable &&
           note_table_get_kind(pipe) == note_table::degreeToNote &&
           (param.getParamIndex() == note_table_param::natural6th ||
            param.getParamIndex() == note_table_param::natural7th);
}

// Leaves `members` empty for a parameter that has no value at present.
Result<> describeEntry(const Entries &entries, const Entry &entry, const pipe_t &pipe,
                       QJsonObject &members)
{
    const IParam &param = *entry.param;
    QVariant value = param.getEditValue(pipe);
    if (!value.isValid()) {
        // A missing value is no error if a prerequisite can change the list of parameters, because
        // another setting of it may bring the value about. An unknown prerequisite does not count
        // here.
        const bool mayGetOne =
            std::ranges::any_of(entry.dependencies.prerequisites, [&entries](int index) {
                const Entry *const prerequisite = findEntry(entries, index);
                return prerequisite && prerequisite->dependencies.all;
            });
        if (mayGetOne)
            return {};
        // Otherwise only a button may lack an edit value, and its display value is described in
        // its place.
        value = param.getDisplayValue(pipe);
        if (!editedAs<ButtonValue>(value))
            return failed(QStringLiteral("Missing metadata value for pipe \"%1\" parameter \"%2\".")
                              .arg(pipeTypeDisplayName(pipe), entry.name));
    }

    // This assignment replaces the whole object, so it has to come before the steps that add to
    // it.
    members = {
        {"name",       entry.name           },
        {"key",        entry.key            },
        {"paramIndex", param.getParamIndex()},
        {"mappable",   param.isMappable()   },
        {"liveOnly",   param.isLiveOnly()   },
    };
    if (param.getFlags() & IParam::NotJsonExportable)
        members["jsonExportable"] = false;
    // These two are exported whether or not they apply now, so the reader needs the condition to
    // tell.
    if (isRaisedDegree(pipe, param))
        members["availableWhen"] = noteDegreeParamConditions();
    const Result<> described = describeParameterValue(value, pipe, param, members);
    // After a failure `members` may be partly filled; the caller returns the error and discards
    // it.
    return described ? describeDependencies(entries, entry, pipe, members) : described;
}

} // namespace

Result<QJsonArray> exportPipeParameterMetadata(const pipe_t &pipe, const IPipeContext &context)
{
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
    Entries entries;
    for (const IParam &param : descriptor->getParams()) {
        if (!param.isAvailable(pipe) && !isRaisedDegree(pipe, param))
            continue;
        entries.push_back({&param, param.getName(pipe), param.getKey(pipe),
                           descriptor->getParamDependencies(pipe, param)});
        // Other metadata refers to parameters by key, and the resolver refuses a definition
        // without one.
        if (entries.back().key.isEmpty())
            return failed(
                QStringLiteral("Missing machine parameter key [pipe=%1, paramIndex=%2]")
                    .arg(pipeTypeDisplayName(pipe), QString::number(param.getParamIndex())));
    }

    QJsonArray described;
    for (const Entry &entry : entries) {
        QJsonObject members;
        if (const Result<> filled = describeEntry(entries, entry, pipe, members); !filled)
            return failed(filled.error());
        // Empty means that describeEntry found no value at present, so the parameter is left out.
        if (!members.isEmpty())
            described << members;
    }
    return described;
}
