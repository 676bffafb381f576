#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Edits JSON as text, so that a file that its user keeps by hand stays as it is around the edit.
// This is a scanner, not a parser: it steps over comments and stray commas, does not decode \u in
// names, and leaves a text that it cannot follow unchanged. Check what comes out.

// Names of members, outermost first. Of two members with one name the first is meant.
using KeyPath = std::vector<std::string>;

struct MemberSpan {
    size_t key, begin, end; // the name's opening quote; the value's first byte and its end
};
std::optional<MemberSpan> findMemberValue(std::string_view text, const KeyPath &path);

// Adds a last member, on a line of its own, to the object at `path`.
std::string insertMember(std::string text, const KeyPath &path, const std::string &name,
                         const std::string &value);
// Takes the member out with its comma and its line break.
std::string removeMember(std::string text, const KeyPath &path);

// One level of the text's indentation.
std::string detectIndent(std::string_view text);
// In double quotes, with the escapes that JSON and TOML share.
std::string quotedString(std::string_view text);
