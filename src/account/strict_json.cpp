/*
 * Reads JSON in two passes: RapidJSON goes through the text only to reject bad syntax, bad UTF-8
 * and repeated names, then Qt builds the object. Two helpers turn JSON numbers into integers
 * within the range that a double holds exactly.
 */
#include "account/strict_json.h"

#include <QJsonDocument>

#include <rapidjson/reader.h>

#include <cmath>
#include <set>
#include <vector>

namespace zxaccount {
namespace {

constexpr double maxExactNumber = 9007199254740991;

// Stops the reader at the first name that its object already has.
class UniqueNames : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, UniqueNames>
{
public:
    bool StartObject()
    {
        // One set for each open object, so {"a":{"a":1}} passes while {"a":1,"a":2} does not.
        m_openObjects.emplace_back();
        return true;
    }
    bool Key(const char *name, rapidjson::SizeType length, bool)
    {
        // False for a name already in the set, which makes the reader stop with an error.
        return m_openObjects.back().emplace(name, length).second;
    }
    bool EndObject(rapidjson::SizeType)
    {
        m_openObjects.pop_back();
        return true;
    }

private:
    std::vector<std::set<std::string>> m_openObjects;
};

bool isStrictJson(const QByteArray &text)
{
    // The iterative parser keeps deep nesting from using up the call stack.
    constexpr unsigned flags =
        rapidjson::kParseIterativeFlag | rapidjson::kParseValidateEncodingFlag;
    rapidjson::MemoryStream stream(text.constData(), text.size());
    UniqueNames names;
    return !rapidjson::Reader().Parse<flags>(stream, names).IsError();
}

} // namespace

std::optional<QJsonObject> parseJsonObject(const QByteArray &text, int maxBytes)
{
    if (text.size() > maxBytes)
        return {};
    // RapidJSON would take the mark for a syntax error here, while Qt skips it by itself.
    const QByteArray byteOrderMark = "\xef\xbb\xbf";
    if (!isStrictJson(text.startsWith(byteOrderMark) ? text.mid(byteOrderMark.size()) : text))
        return {};
    const QJsonDocument document = QJsonDocument::fromJson(text);
    return document.isObject() ? std::optional(document.object()) : std::nullopt;
}

std::optional<qint64> exactCount(const QJsonValue &value)
{
    // Anything but a number becomes -1 and is refused, as is 1.5; 3.0 gives 3.
    const double number = value.toDouble(-1);
    if (number < 0 || number > maxExactNumber || number != std::trunc(number))
        return {};
    return qint64(number);
}

qint64 wholePart(const QJsonValue &value)
{
    // The clamp keeps the cast within qint64: 1e300 gives 9007199254740991, and -2.7 gives -2.
    return qint64(std::clamp(value.toDouble(), -maxExactNumber, maxExactNumber));
}

} // namespace zxaccount
