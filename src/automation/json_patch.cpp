/*
 * Applies a JSON Patch to a Qt JSON object by way of a jsoncons document. The preset is converted
 * once into a working copy, and each operation is then checked for form, charged to an Allowance
 * that the whole patch shares, and applied as a patch of its own, so that a failure can name its
 * index. The first failure ends the run; the caller's object is untouched, since only the copy
 * changes. At the end the copy goes back through text into a Qt object.
 */
#include "automation/json_patch.h"

#include "core/compact_json.h"

#include <jsoncons/json.hpp>
#include <jsoncons_ext/jsonpatch/jsonpatch.hpp>

namespace {

using Json = jsoncons::json;
using PatchError = jsoncons::jsonpatch::jsonpatch_errc;

constexpr std::pair<PatchError, const char *> errorCodes[] = {
    {PatchError::invalid_patch,  "invalid_patch" },
    {PatchError::test_failed,    "test_failed"   },
    {PatchError::add_failed,     "add_failed"    },
    {PatchError::remove_failed,  "remove_failed" },
    {PatchError::replace_failed, "replace_failed"},
    {PatchError::move_failed,    "move_failed"   },
    {PatchError::copy_failed,    "copy_failed"   },
};
constexpr char otherFailure[] = "json_patch_failed";

// Parsing throws on failure, so both callers keep this inside a try block.
Json toJson(const QJsonObject &object) { return Json::parse(compactJson(object).toStdString()); }

PatchFailure operationFailed(int index, const char *code, const std::string &reason)
{
    return {code, QString("Patch operation %1 failed: %2.").arg(index).arg(reason.c_str()), index};
}

PatchFailure operationFailed(int index, std::error_code error, const std::string &detail = {})
{
    for (const auto &[known, code] : errorCodes) {
        if (error == known)
            return operationFailed(index, code, error.message() + detail);
    }
    return operationFailed(index, otherFailure, error.message() + detail);
}

// The library passes over an operation that it does not know.
bool isWellFormed(const QJsonObject &operation)
{
    static const QStringList known{"add", "remove", "replace", "move", "copy", "test"};
    // An entry that was no object arrives here empty and fails. Allowance later reads the path as
    // a string, so its type must be settled here.
    return known.contains(operation["op"].toString()) && operation["path"].isString();
}

// The library takes the empty path for a member without a name.
bool replacesAll(const QJsonObject &operation)
{
    return operation["path"] == "" && operation.contains("value") &&
           (operation["op"] == "add" || operation["op"] == "replace");
}

// What the operations of one patch may put into the preset. Each "copy" can double its size and
// depth, so that a few dozen would fill the memory or the stack. And each item that comes or goes
// moves those behind it: in a long list, many of them would hold the window for minutes.
class Allowance
{
public:
    bool admits(const Json &operation, const Json &preset)
    {
        const auto path = operation["path"].as_string_view();
        // The level at which the value lands: 4 for "/rows/0/pipes/1".
        const auto depth = std::count(path.begin(), path.end(), '/');
        if (!moveItems(preset, path))
            return false;
        if (!operation.contains("from"))
            return take(operation.at_or_null("value"), depth);
        std::error_code missing; // The operation itself will tell.
        const std::string from = operation["from"].as_string();
        if (!moveItems(preset, from))
            return false;
        const Json &source = jsoncons::jsonpointer::get(preset, from, missing);
        // A "move" is charged like a "copy". A source that is not there costs nothing.
        return take(operation.at_or_null("value"), depth) && (missing || take(source, depth));
    }

private:
    bool moveItems(const Json &preset, std::string_view path)
    {
        std::error_code missing;
        // Cuts off the last step: "/rows/3" gives "/rows", and with 200 rows there the operation
        // costs 200, whatever it does. A missing list costs nothing.
        const std::string list(path.substr(0, path.rfind('/')));
        const Json &items = jsoncons::jsonpointer::get(preset, list, missing);
        m_moved += missing ? 0 : items.size();
        return m_moved <= maxMoved;
    }

    // Charges a value with all that is in it and stops at the first excess. The depth is tested
    // before going further down, which also bounds this recursion. The sum is never lowered, so
    // removing things earns nothing back.
    bool take(const Json &value, std::ptrdiff_t depth)
    {
        m_used += sizeof(Json) + (value.is_string() ? value.as_string_view().size() : 0);
        if (m_used > maxBytes || depth > maxDepth)
            return false;
        if (value.is_array())
            return std::ranges::all_of(value.array_range(),
                                       [&](const Json &item) { return take(item, depth + 1); });
        return !value.is_object() ||
               std::ranges::all_of(value.object_range(), [&](const auto &member) {
                   m_used += member.key().size();
                   return take(member.value(), depth + 1);
               });
    }

    static constexpr std::size_t maxBytes = 8 << 20; // dozens of full presets
    // A list that stays at 10,000 items allows 1,000 operations on it, or 500 moves within it, as
    // those are charged for both paths.
    static constexpr std::size_t maxMoved = 10'000'000;
    static constexpr int maxDepth = 100;
    std::size_t m_used = 0, m_moved = 0;
};

// The preset leaves out empty lists, and nothing can be added to one that is not there. Names of
// parameters may be guessed.
std::string whatIsMissing(const Json &preset, const std::string &path)
{
    const std::string around = path.substr(0, path.rfind('/'));
    std::error_code missing;
    const Json &object = jsoncons::jsonpointer::get(preset, around, missing);
    if (missing)
        return ", as there is no " + around;
    // The parent is there, so the last step may be what is wrong. If that is found too, or the
    // parent is a list, there is nothing to explain.
    jsoncons::jsonpointer::get(preset, path, missing);
    if (!missing || !object.is_object())
        return {};
    // Members "a" and "b" give ", as there is only a, b", ready to follow the library's message.
    std::string names;
    for (const auto &member : object.object_range())
        names += (names.empty() ? ", as there is only " : ", ") + member.key();
    return names;
}

std::string whatIsMissing(const Json &preset, const Json &operation)
{
    std::string missing;
    if (operation.contains("from"))
        missing = whatIsMissing(preset, operation["from"].as_string());
    // The source comes first; the target is explained only if nothing is missing there.
    return missing.empty() ? whatIsMissing(preset, operation["path"].as_string()) : missing;
}

Result<void, PatchFailure> apply(Json &preset, const QJsonObject &operation, int index,
                                 Allowance &allowance)
{
    if (!isWellFormed(operation))
        return failed(operationFailed(index, PatchError::invalid_patch));
    Json patch(jsoncons::json_array_arg);
    try {
        patch.push_back(toJson(operation));
    } catch (const std::exception &problem) {
        const auto text = QString("Failed to parse patch operation %1: %2").arg(index);
        return failed(PatchFailure{"invalid_patch", text.arg(problem.what()), index});
    }
    // Must come before the change, as a copy that is too large would already have taken the
    // memory.
    if (!allowance.admits(patch[0], preset))
        return failed(operationFailed(index, otherFailure, "The preset would be too large"));
    if (replacesAll(operation)) {
        // Any value is taken here, even a number; whether the outcome is an object shows only in
        // toObject().
        preset = patch[0]["value"];
        return {};
    }
    std::error_code error;
    jsoncons::jsonpatch::apply_patch(preset, patch, error);
    if (error == PatchError::invalid_patch)
        return failed(operationFailed(index, error));
    if (error)
        return failed(operationFailed(index, error, whatIsMissing(preset, patch[0])));
    return {};
}

Result<QJsonObject, PatchFailure> toObject(const Json &preset)
{
    // A top-level value that is no object ends as a failure here, with the operation left at -1.
    const auto document = QJsonDocument::fromJson(QByteArray::fromStdString(preset.to_string()));
    if (!document.isObject())
        return failed(
            PatchFailure{"patched_preset_conversion_failed",
                         "Failed to convert patched preset JSON back to a Qt JSON object."});
    return document.object();
}

} // namespace

Result<QJsonObject, PatchFailure> applyJsonPatch(const QJsonObject &preset,
                                                 const QJsonArray &operations)
{
    Json copy;
    try {
        copy = toJson(preset);
    } catch (const std::exception &problem) {
        const QString text = "Failed to parse current preset document: %1";
        return failed(PatchFailure{"preset_parse_failed", text.arg(problem.what())});
    }
    Allowance allowance;
    // Declared outside the try block so that the handler can name the operation that threw.
    int index = 0;
    try {
        for (; index < operations.size(); ++index) {
            if (const auto done = apply(copy, operations[index].toObject(), index, allowance);
                !done)
                return failed(done.error());
        }
        return toObject(copy);
    } catch (const std::exception &problem) {
        return failed(operationFailed(index, otherFailure, problem.what()));
    }
}
