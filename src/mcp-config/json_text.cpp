#include "mcp-config/json_text.h"

#include <algorithm>

namespace {

using Text = std::string_view;

constexpr Text blanks = " \t", whiteSpace = " \t\r\n";

bool holdsAt(Text text, size_t at, Text piece) { return text.substr(at).starts_with(piece); }

size_t skip(Text text, size_t at, Text bytes)
{
    return std::min(text.find_first_not_of(bytes, at), text.size());
}

// Where the run of `bytes` begins that ends at `at`. Here and below, npos + 1 is the text's start.
size_t skipBack(Text text, size_t at, Text bytes)
{
    return text.substr(0, at).find_last_not_of(bytes) + 1;
}

size_t lineStart(Text text, size_t at) { return text.substr(0, at).rfind('\n') + 1; }

size_t skipLineBreak(Text text, size_t at)
{
    at += holdsAt(text, at, "\r");
    return at + holdsAt(text, at, "\n");
}

size_t skipSpaceAndComments(Text text, size_t at)
{
    for (;;) {
        at = skip(text, at, whiteSpace);
        if (holdsAt(text, at, "//"))
            at = std::min(text.find('\n', at), text.size());
        else if (holdsAt(text, at, "/*"))
            at = std::min(text.find("*/", at + 2), text.size() - 2) + 2;
        else
            return at;
    }
}

// Moves `at` from the opening quote past the closing one.
std::string readJsonString(Text text, size_t &at)
{
    constexpr Text letters = "bfnrt", meanings = "\b\f\n\r\t";
    std::string value;
    for (++at; at < text.size() && text[at] != '"'; ++at) {
        if (text[at] != '\\') {
            value += text[at];
        } else if (++at < text.size()) {
            const size_t letter = letters.find(text[at]);
            value += letter == Text::npos ? text[at] : meanings[letter];
        }
    }
    at = std::min(at + 1, text.size());
    return value;
}

size_t skipJsonValue(Text text, size_t at)
{
    if (text.substr(at, 1).find_first_of("\"[{") == Text::npos)
        return std::min(text.find_first_of(" \t\r\n,}]/", at), text.size());
    int depth = 0;
    do {
        const char byte = text[at];
        depth += (byte == '[' || byte == '{') - (byte == ']' || byte == '}');
        if (byte == '"')
            readJsonString(text, at);
        else
            ++at;
    } while (depth > 0 && (at = skipSpaceAndComments(text, at)) < text.size());
    return at;
}

struct Member {
    std::string name;
    MemberSpan span;
};

// The members of the object that opens at `open`, up to the first thing that is no member.
std::vector<Member> membersOf(Text text, size_t open)
{
    std::vector<Member> members;
    for (size_t at = open + 1;; at = members.back().span.end) {
        while (holdsAt(text, at = skipSpaceAndComments(text, at), ","))
            ++at;
        const size_t key = at;
        if (!holdsAt(text, key, "\""))
            return members;
        const std::string name = readJsonString(text, at);
        if (!holdsAt(text, at = skipSpaceAndComments(text, at), ":"))
            return members;
        const size_t begin = skipSpaceAndComments(text, at + 1);
        const MemberSpan span{key, begin, skipJsonValue(text, begin)};
        members.push_back({name, span});
    }
}

struct Braces {
    size_t open, close;
};

std::optional<Braces> findObject(Text text, const KeyPath &path)
{
    Braces braces{text.find('{'), text.rfind('}')};
    if (!path.empty()) {
        const auto member = findMemberValue(text, path);
        if (!member)
            return std::nullopt;
        braces = {member->begin, member->end - 1};
    }
    const bool found = braces.open < braces.close && braces.close != Text::npos;
    return found ? std::optional(braces) : std::nullopt;
}

// Where a last member begins if the comma before it goes too; none without such a comma.
std::optional<size_t> startWithCommaBefore(Text text, size_t key)
{
    const size_t afterComma = skipBack(text, key, whiteSpace);
    if (!text.substr(0, afterComma).ends_with(','))
        return std::nullopt;
    const size_t comma = afterComma - 1, line = lineStart(text, comma);
    const size_t firstOnLine = skip(text, line, blanks);
    if (holdsAt(text, firstOnLine, "//"))
        return std::nullopt;
    if (firstOnLine != comma || line == 0)
        return comma;
    // The comma opens its line: the line break before it goes too.
    return line - (text.substr(0, line).ends_with("\r\n") ? 2 : 1);
}

} // namespace

std::optional<MemberSpan> findMemberValue(Text text, const KeyPath &path)
{
    std::optional<MemberSpan> found;
    for (const std::string &name : path) {
        const size_t open = found ? found->begin : skipSpaceAndComments(text, 0);
        if (!holdsAt(text, open, "{"))
            return std::nullopt;
        const std::vector<Member> members = membersOf(text, open);
        const auto member = std::ranges::find(members, name, &Member::name);
        if (member == members.end())
            return std::nullopt;
        found = member->span;
    }
    return found;
}

std::string insertMember(std::string text, const KeyPath &path, const std::string &name,
                         const std::string &value)
{
    const auto braces = findObject(text, path);
    if (!braces)
        return text;
    const auto [open, close] = *braces;
    const size_t line = lineStart(text, close);
    const std::string newLine = '\n' + text.substr(line, skip(text, line, blanks) - line);
    const std::string member = newLine + detectIndent(text) + '"' + name + "\": " + value + newLine;

    const size_t contentEnd = skipBack(text, close, whiteSpace);
    const std::vector<Member> members = membersOf(Text(text).substr(0, contentEnd), open);
    text.replace(contentEnd, close - contentEnd, member);
    if (members.empty())
        return text;
    const size_t lastEnd = members.back().span.end;
    if (!holdsAt(text, skipSpaceAndComments(text, lastEnd), ","))
        text.insert(lastEnd, 1, ',');
    return text;
}

std::string removeMember(std::string text, const KeyPath &path)
{
    const auto member = findMemberValue(text, path);
    if (!member)
        return text;
    size_t from = skipBack(text, member->key, blanks), to = member->end;
    if (const size_t next = skip(text, to, whiteSpace); holdsAt(text, next, ","))
        to = next + 1;
    else
        from = startWithCommaBefore(text, member->key).value_or(from);
    return text.erase(from, skipLineBreak(text, to) - from);
}

std::string detectIndent(Text text)
{
    const size_t lineBreak = std::min(text.find("\n\t"), text.find("\n  "));
    if (lineBreak == Text::npos)
        return "  ";
    const size_t line = lineBreak + 1;
    return text[line] == '\t' ? "\t" : std::string(skip(text, line, " ") - line, ' ');
}

std::string quotedString(Text text)
{
    constexpr Text special = "\t\n\r\"\\", letters = "tnr\"\\";
    std::string quoted = "\"";
    for (const char byte : text) {
        if (const size_t which = special.find(byte); which != Text::npos)
            quoted += {'\\', letters[which]};
        else
            quoted += byte;
    }
    return quoted + '"';
}
