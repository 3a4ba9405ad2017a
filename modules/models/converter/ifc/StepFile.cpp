#include "StepFile.h"

#include "Keep.h"
#include "Letters.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstring>

namespace
{

std::string_view Trim(std::string_view text)
{
    constexpr const char* BLANKS = " \t\r\n";
    const size_t start = std::min(text.find_first_not_of(BLANKS), text.size());
    return text.substr(start, text.find_last_not_of(BLANKS) + 1 - start);
}

// The last letter of the text that starts here. Two marks stand for one, and "\S\'" is a letter.
// Some programs write single ones in names, so a text ends only where its value does.
size_t SkipText(std::string_view text, size_t at)
{
    for (size_t mark = at, next; (mark = text.find('\'', mark + 1)) != text.npos; mark = next - 1) {
        next = std::min(text.find_first_not_of('\'', mark), text.size());
        const std::string_view rest =
            text.substr(std::min(text.find_first_not_of(" \t\r\n", next), text.size()));
        const bool isLetter = text.substr(at, mark - at).ends_with("\\S\\");
        const bool isOdd = (next - mark - isLetter) % 2 == 1;
        if (rest.starts_with(",$") || (isOdd && (rest.empty() || strchr(",)/", rest[0]))))
            return next - 1;
    }
    return text.size();
}

// The last letter of the text or comment that starts here, else this place itself.
size_t Skip(std::string_view text, size_t at)
{
    if (text[at] == '\'')
        return SkipText(text, at);
    if (text.compare(at, 2, "/*") == 0)
        return std::min(text.find("*/", at + 2), text.size() - 1) + 1;
    return at;
}

// Where the letter stands outside of texts, comments and brackets, or the end. A semicolon ends an
// entity though a bracket is missing, so that only this one is lost.
size_t Find(std::string_view text, char letter, size_t start)
{
    int depth = 0;
    for (size_t i = start; i < text.size(); ++i) {
        const char next = text[i];
        if (next == letter && (depth <= 0 || letter == ';'))
            return i;
        if (next == '\'' || next == '/')
            i = Skip(text, i);
        else if (next == '(')
            ++depth;
        else if (next == ')')
            --depth;
    }
    return text.size();
}

std::string RemoveComments(std::string_view text)
{
    std::string rest;
    for (size_t i = 0, end; i < text.size(); i = end) {
        end = std::min(Skip(text, i) + 1, text.size());
        if (text.compare(i, 2, "/*") != 0)
            rest += text.substr(i, end - i);
    }
    return rest;
}

STEPENTITY ReadEntity(std::string_view statement)
{
    if (statement.find("/*") != statement.npos)
        statement = Trim(Keep(RemoveComments(statement)));
    const size_t equals = statement.find('='), open = statement.find('(');
    STEPENTITY entity;
    if (!statement.starts_with('#') || equals > open || !statement.ends_with(')'))
        return entity;
    std::from_chars(statement.data() + 1, statement.data() + equals, entity.number);
    entity.kind = Trim(statement.substr(equals + 1, open - equals - 1));
    entity.text = statement.substr(open + 1, statement.size() - open - 2);
    if (std::ranges::any_of(entity.kind, [](uint8_t letter) { return std::islower(letter); })) {
        std::string kind(entity.kind);
        std::ranges::transform(kind, kind.begin(), [](uint8_t letter) { return toupper(letter); });
        entity.kind = Keep(std::move(kind));
    }
    return entity;
}

} // namespace

STEPVALUES::STEPVALUES(std::string_view list)
{
    for (size_t start = 0, end; start < list.size(); start = end + 1) {
        end = Find(list, ',', start);
        push_back(Trim(list.substr(start, end - start)));
    }
}

STEPVALUES SplitStepList(std::string_view list)
{
    const bool isList = list.starts_with('(') && list.ends_with(')');
    return STEPVALUES(isList ? list.substr(1, list.size() - 2) : "");
}

STEPFILE::STEPFILE(std::string_view text)
{
    isCut = text.find("END-ISO-10303-21", text.size() - std::min<size_t>(text.size(), 1000)) ==
            text.npos;
    for (size_t start = 0, end; start < text.size(); start = end + 1) {
        end = Find(text, ';', start);
        const std::string_view statement = Trim(text.substr(start, end - start));
        if (const STEPENTITY entity = ReadEntity(statement); entity.number)
            entities.push_back(entity);
        else
            isDamaged |= statement.starts_with('#');
    }
    std::ranges::stable_sort(entities, {}, &STEPENTITY::number);
}

const STEPENTITY& STEPFILE::Get(std::string_view reference) const
{
    static const STEPENTITY NONE;
    uint64_t number = 0;
    if (reference.starts_with('#'))
        std::from_chars(reference.data() + 1, reference.data() + reference.size(), number);
    const auto found = std::ranges::lower_bound(entities, number, {}, &STEPENTITY::number);
    return found != entities.end() && found->number == number ? *found : NONE;
}

std::vector<const STEPENTITY*> STEPFILE::GetAll(std::string_view references) const
{
    std::vector<const STEPENTITY*> all;
    for (size_t at = 0; (at = references.find('#', at)) != references.npos; ++at)
        if (const STEPENTITY& entity = Get(references.substr(at)); !entity.kind.empty())
            all.push_back(&entity);
    return all;
}

double GetStepNumber(std::string_view value, double otherwise)
{
    const size_t start = value.find_first_of("0123456789.-");
    double number = otherwise;
    if (start != value.npos)
        std::from_chars(value.data() + start, value.data() + value.size(), number);
    return std::isfinite(number) ? number : otherwise;
}

// Letters beyond ASCII have codes: \X\E4, \X2\00E400F6\X0\, \X4\0001F600\X0\, or \S\d, which is 128
// more, in the alphabet that \PA\ to \PI\ choose. Some programs write them as they are, in UTF-8 or
// Latin 1.
std::string GetStepText(std::string_view value)
{
    std::string text, alphabet = "ISO-8859-1";
    if (value.size() < 2 || value[0] != '\'')
        return text;
    value = value.substr(1, value.size() - 2);
    const auto take = [&](size_t count) {
        const std::string_view taken = value.substr(0, count);
        value.remove_prefix(taken.size());
        return taken;
    };
    const auto takeCode = [&] {
        uint8_t code = 0;
        const std::string_view hex = take(2);
        std::from_chars(hex.data(), hex.data() + hex.size(), code, 16);
        return char(code);
    };
    const auto add = [&](const std::string& letters, const std::string& encoding) {
        text += ToUtf8(letters, encoding).value_or("?");
    };
    while (!value.empty()) {
        const bool isWide = value.starts_with("\\X2\\");
        if (isWide || value.starts_with("\\X4\\")) {
            take(4);
            std::string letters;
            while (!value.empty() && value[0] != '\\')
                letters += takeCode();
            take(4);
            add(letters, isWide ? "UTF-16BE" : "UTF-32BE");
        } else if (value.starts_with("\\X\\")) {
            take(3);
            add({takeCode()}, "ISO-8859-1");
        } else if (value.starts_with("\\S\\") && value.size() > 3) {
            add({char(take(value.starts_with("\\S\\''") ? 5 : 4)[3] | 0x80)}, alphabet);
        } else if (value.starts_with("\\P") && value.size() > 3 && value[3] == '\\') {
            alphabet.back() = char(take(4)[2] - 'A' + '1');
        } else {
            text += take(value.starts_with("''") || value.starts_with("\\\\") ? 2 : 1)[0];
        }
    }
    return text;
}
