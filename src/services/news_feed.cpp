#include "services/news_feed.h"

#include "core/json_schema.h"
#include "product.h"

#include <QFile>

#include <jsoncons/json.hpp>

// Resources of a static library have to be asked for, outside of any namespace.
static void registerResources() { Q_INIT_RESOURCE(services); }

namespace {

using Json = jsoncons::ojson; // keeps the entries in their order

// A feed begins with `{"signature": "`, 344 characters of Base64 and `", `. Signed is the object
// without that member, and without the last byte of the text.
constexpr int signatureStart = 15, signatureLength = 344, membersStart = 362;
constexpr int shortestFeed = 365;

bool isSigned(const QByteArray &text, const PublicKey &key)
{
    if (text.size() < shortestFeed)
        return false;
    return key.verifies(text.left(1) + text.mid(membersStart).chopped(1),
                        QByteArray::fromBase64(text.mid(signatureStart, signatureLength)));
}

QByteArray schemaText()
{
    registerResources();
    QFile file(":/services/news-schema.json");
    file.open(QFile::ReadOnly);
    return file.readAll();
}

bool matchesSchema(const QByteArray &json)
{
    static const JsonSchema schema(schemaText());
    return schema.check(json).has_value();
}

// Null where the member is missing, or the value is no object.
const Json &member(const Json &object, const char *name)
{
    return object.is_object() ? object.at_or_null(name) : Json::null();
}

QString text(const Json &object, const char *name)
{
    const Json &value = member(object, name);
    return value.is_string() ? QString::fromStdString(value.as_string()) : QString();
}

online_version_t parseRelease(const Json &release, const Json &download)
{
    const Json &important = member(release, "important");
    return {text(release, "version"), important.is_bool() && important.as_bool(),
            text(download, "url"), text(download, "sha256")};
}

FeedVersionInfo parseVersionInfo(const Json &feed)
{
    const Json &editor = member(member(feed, "latest"), "editor");
    const Json &firmware = member(member(feed, "latest"), "firmware");
    return {feed.get_value_or<quint32>("wversion", 0u),
            parseRelease(editor, member(member(editor, "platforms"), product::platform)),
            parseRelease(firmware, firmware)};
}

NewsMessage parseNewsMessage(const Json &message)
{
    const Json &version = member(message, "version");
    const QDateTime start = QDateTime::fromString(text(message, "start"), Qt::ISODate);
    const QDateTime end = QDateTime::fromString(text(message, "end"), Qt::ISODate);
    if (!version.is<int>() || !start.isValid() || !end.isValid())
        return {};
    return {version.as<int>(), start, end, text(message, "contents"), text(message, "title")};
}

void addMessage(NewsEntry &entry, const Json &message)
{
    NewsEntry::Release *about = nullptr; // the editor, where a message is about both
    for (const Json &tag : message.at("tags").array_range()) {
        if (text(tag, "name") == "editor") {
            entry.editor.version = text(tag, "version");
            about = &entry.editor;
        } else if (text(tag, "name") == "firmware") {
            entry.firmware.version = text(tag, "version");
            about = about ? about : &entry.firmware;
        }
    }
    if (about) {
        about->text = text(message, "text");
        about->discussionUrl = text(message, "discussion_url");
    }
}

std::vector<NewsEntry> parseEntries(const Json &days)
{
    std::vector<NewsEntry> entries;
    for (const auto &day : days.object_range()) {
        NewsEntry &entry = entries.emplace_back();
        entry.date = QString::fromStdString(day.key());
        for (const Json &message : day.value().at("messages").array_range())
            addMessage(entry, message);
    }
    return entries;
}

} // namespace

bool online_version_t::isUpdateFor(const QString &installed) const
{
    return !version.isEmpty() &&
           (isVersionOlder(installed, version) || (important && installed != version));
}

bool NewsMessage::isActive() const
{
    const QDateTime now = QDateTime::currentDateTimeUtc();
    return version > 0 && !contents.isEmpty() && start <= now && now <= end;
}

std::optional<NewsFeed> parseSignedNewsFeed(const QByteArray &text, const PublicKey &key,
                                            FeedCheck check)
{
    const QByteArray json = text.constData(); // up to a zero byte
    if (!isSigned(text, key) || (check == FeedCheck::SignatureAndSchema && !matchesSchema(json)))
        return {};
    try {
        const Json feed =
            Json::parse(json.toStdString(), jsoncons::json_options().allow_comments(false));
        if (feed.get_value_or<int>("version", 1) != 1)
            return {};
        return NewsFeed{parseVersionInfo(feed), parseNewsMessage(member(feed, "message")),
                        parseEntries(feed.at("entries"))};
    } catch (const std::exception &) {
        return {};
    }
}

bool isVersionOlder(const QString &a, const QString &b)
{
    const QStringList first = a.split('.'), second = b.split('.');
    for (int part = 0; part < std::max(first.size(), second.size()); ++part) {
        const int x = first.value(part).toInt(), y = second.value(part).toInt();
        if (x != y)
            return x < y;
    }
    return false;
}
