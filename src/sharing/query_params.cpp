/*
 * Converts query parameters to request text and back, driven by one table. Each row pairs a key
 * with a pointer to the member that holds its value, and std::visit picks the format() or parse()
 * overload for the type of that member. The index of a row is the id that callers use, and the
 * order of the rows is the order in a request. patchListPath() writes what is set; setFromText()
 * reads a single value.
 */
#include "sharing/query_params.h"

#include <variant>

namespace presetgarden {

namespace {

constexpr char patchesPath[] = "/api/alpha/patches/";
constexpr quint64 defaultPerPage = 10;

// One alternative for each value type, so that a row of the table finds its alternative by the
// type of its member. A member of a new type needs an entry in Key and an overload of both
// format() and parse().
template <typename... Value> using MemberOf = std::variant<std::optional<Value> QueryParams::*...>;

// The type of the member decides how its value is written and read.
struct Key {
    const char *name;
    MemberOf<quint64, QString, Timestamp, IdList, Order, SortKey, QStringList> member;
};

// The row is the id.
constexpr Key keys[] = {
    {"per_page",           &QueryParams::perPage          },
    {"search",             &QueryParams::search           },
    {"before",             &QueryParams::before           },
    {"after",              &QueryParams::after            },
    {"include",            &QueryParams::include          },
    {"exclude",            &QueryParams::exclude          },
    {"offset",             &QueryParams::offset           },
    {"order",              &QueryParams::order            },
    {"orderby",            &QueryParams::orderBy          },
    {"slug",               &QueryParams::slug             },
    {"author",             &QueryParams::author           },
    {"author_exclude",     &QueryParams::authorExclude    },
    {"categories",         &QueryParams::categories       },
    {"categories_exclude", &QueryParams::categoriesExclude},
    {"platforms",          &QueryParams::platforms        },
    {"platforms_exclude",  &QueryParams::platformsExclude },
    {"states",             &QueryParams::states           },
    {"states_exclude",     &QueryParams::statesExclude    },
    {"tags",               &QueryParams::tags             },
    {"tags_exclude",       &QueryParams::tagsExclude      },
};
constexpr int keyCount = std::size(keys);
// Relies on the two tag keys being the last rows. A key added below them would itself be hidden
// from keyId(), and "tags" would be found.
constexpr int keysFoundByName = keyCount - 2; // all but "tags" and "tags_exclude"

bool isKey(int id) { return id >= 0 && id < keyCount; }

QByteArray format(quint64 number) { return QByteArray::number(number); }
// Encoded so that the text cannot end its own value: "a&b" becomes "a%26b" and starts no new key.
QByteArray format(const QString &text) { return percentEncode(text.toUtf8()); }
QByteArray format(Timestamp time) { return formatTimestamp(time); }
QByteArray format(const IdList &ids) { return formatIdList(ids); }
QByteArray format(Order order) { return orderName(order); }
QByteArray format(SortKey key) { return orderByName(key); }
QByteArray format(const QStringList &slugs) { return formatSlugList(slugs); }

using Text = const QByteArray &;
// These overloads leave the optional empty when the text cannot be read, which setFromText()
// reports as false. Search words accept any text.
void parse(Text text, std::optional<quint64> &number) { number = parseUnsigned(text); }
void parse(Text text, std::optional<QString> &words) { words = QString(percentDecode(text)); }
void parse(Text text, std::optional<Timestamp> &time) { time = parseTimestamp(text); }
void parse(Text text, std::optional<IdList> &ids) { ids = parseIdList(text); }
void parse(Text text, std::optional<Order> &order) { order = parseOrder(text); }
void parse(Text text, std::optional<SortKey> &key) { key = parseOrderBy(text); }
void parse(Text text, std::optional<QStringList> &slugs) { slugs = parseSlugList(text); }

// Nothing is returned for a member that is not set, but an empty text for one that is set to an
// empty value. The request therefore leaves out the first and has "search=" for the second.
std::optional<QByteArray> textOf(const QueryParams &params, const Key &key)
{
    const auto text = [&params](auto member) {
        return params.*member ? std::optional(format(*(params.*member))) : std::nullopt;
    };
    return std::visit(text, key.member);
}

} // namespace

QByteArray QueryParams::keyName(int id) { return isKey(id) ? keys[id].name : ""; }

int QueryParams::keyId(const QByteArray &name)
{
    for (int id = 0; id < keysFoundByName; ++id) {
        if (name == keys[id].name)
            return id;
    }
    return -1;
}

QByteArray QueryParams::valueText(int id) const
{
    return isKey(id) ? textOf(*this, keys[id]).value_or("") : "";
}

bool QueryParams::setFromText(int id, const QByteArray &text)
{
    const auto set = [this, &text](auto member) {
        // Read into a scratch object first, so that unreadable text leaves the present value
        // alone: 20 presets per page stay 20 after "abc".
        QueryParams read;
        parse(text, read.*member);
        if (read.*member)
            this->*member = read.*member;
        return (read.*member).has_value();
    };
    return isKey(id) && std::visit(set, keys[id].member);
}

// Takes a copy, so that the default and the cleared limits below do not reach the caller.
QByteArray patchListPath(QueryParams params)
{
    // With this the query string has at least one item, and Query::fetchNext() can append
    // "&page=1" to the path.
    params.perPage = params.perPage.value_or(defaultPerPage);
    for (std::optional<Timestamp> *const limit : {&params.before, &params.after}) {
        // A limit that is not set does not equal 0 and is left as it is.
        if (*limit == 0)
            limit->reset();
    }
    QByteArrayList items;
    // With 5 per page and the search "pad", the items join to "per_page=5&search=pad".
    for (const Key &key : keys) {
        if (const std::optional<QByteArray> text = textOf(params, key))
            items += key.name + ('=' + *text);
    }
    return patchesPath + ('?' + items.join('&'));
}

QByteArray patchPath(qint32 id) { return patchesPath + QByteArray::number(id); }

} // namespace presetgarden
