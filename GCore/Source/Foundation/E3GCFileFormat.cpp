/*
 * Finds the registered file type for a name or an open stream. A name is matched against the
 * extension list of each type, content against the signature rules that detTYPE interprets; where
 * both are used, the type found by name is the hint that content confirms or replaces. The walks
 * go through api->fileTypes in order and begin behind query.after, so a caller can pass the last
 * answer to get the next one. The queries are copied and never written to.
 */
#include "Foundation/E3GCFileFormat.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCPlatform.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCPointer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <strings.h>

namespace
{

// Where the walk through the registry begins; -1 when the type to go on behind isn't there.
int FirstIndex(const FTINFO& query)
{
    if (!query.after)
        return 0;
    const int index = api->fileTypes->IndexOf(query.after);
    return index < 0 ? -1 : index + 1;
}

FILETYPE* TypeAt(int index) { return static_cast<FILETYPE*>(api->fileTypes->items[index]); }

} // namespace

bool FTINFO::Ok(const FILETYPE* type) const
{
    // Capabilities are checked only when both flags are set; either one alone lets the type pass.
    // A kind of 0 accepts any.
    constexpr uint32_t CAPABLE = FTINFO_CHECKCAPABILITY | FTINFO_READORWRITE;
    if ((flags & CAPABLE) == CAPABLE && !(type->flags & E3_FORMAT_CAPABILITIES))
        return false;
    return !kind || kind == (type->flags & E3_FORMAT_KIND);
}

// --- By name

bool SplitNameEx(const wchar_t* path, const wchar_t** name, const wchar_t** extension)
{
    if (!path)
        return false;
    *name = path;
    for (const wchar_t* p = path; *p; ++p)
        if (*p == '/' || *p == '\\')
            *name = p + 1;
    // The dot is looked for in the name alone: a.b/c has the name c and no extension, x.tar.gz has
    // the extension gz. Both results point into path and last no longer than it does.
    const wchar_t* const dot = wcsrchr(*name, '.');
    *extension = dot ? dot + 1 : path + wcslen(path);
    return true;
}

bool FILETYPE::IsFileOfThisType(const wchar_t* fileName, const wchar_t* extension) const
{
    return std::any_of(extList.begin(), extList.end(), [&](const std::wstring& entry) {
        // An entry that begins with a wildcard is held against the whole name, any other against
        // the extension without regard to case. When there is no file name, a pattern is compared
        // like an extension.
        const bool isPattern = entry[0] == '*' || entry[0] == '?';
        if (isPattern && fileName)
            return CmpNameExW(entry.c_str(), fileName);
        return extension && !my_wcscasecmp(entry.c_str(), extension);
    });
}

FILETYPE* GetFileTypeByExt(const wchar_t* name, const wchar_t* extension, FTINFO* query)
{
    const FTINFO wanted = query ? *query : FTINFO();
    const int first = FirstIndex(wanted);
    for (int i = first; i >= 0 && i < api->fileTypes->count; ++i) {
        FILETYPE* const type = TypeAt(i);
        if (type->IsEnabled() && wanted.Ok(type) && type->IsFileOfThisType(name, extension))
            return type;
    }
    return nullptr;
}

FILETYPE* GetFileTypeByExt(const char* name, const char* extension, FTINFO* query)
{
    // The wide copies live until the end of this statement, and so for the whole call.
    return GetFileTypeByExt(name ? e3Wide(name).c_str() : nullptr,
                            extension ? e3Wide(extension).c_str() : nullptr, query);
}

FILETYPE* e3GetFileFormat_ByName(const wchar_t* fileName, FTINFO* query)
{
    const wchar_t *name, *extension;
    return SplitNameEx(fileName, &name, &extension) ? GetFileTypeByExt(name, extension, query)
                                                    : nullptr;
}

// --- By content

FILETYPE* e3GetFileFormat(e3_STREAM* stream, FTINFO* query)
{
    const FTINFO wanted = query ? *query : FTINFO();
    const wchar_t* const path = stream->_GetFileName();
    const wchar_t *name = L"", *extension = nullptr;
    if (path && *path)
        SplitNameEx(path, &name, &extension);

    FILETYPE* hint = wanted.hint;
    if (!hint && extension && wanted.flags & FTINFO_TRYNAME)
        hint = e3GetFileFormat_ByName(path, query);

    const int first = FirstIndex(wanted);
    if (first < 0)
        return nullptr;
    // The head is read from where the stream stands and taken for the bytes from 0 on, so the
    // stream must be at its start. The destructor of file puts it back there.
    detTYPE file(stream);
    FILETYPE* candidate = hint;
    bool isHintConfirmed = false;
    for (int i = first; i < api->fileTypes->count; ++i) {
        FILETYPE* const type = TypeAt(i);
        if (!type->IsEnabled() || !wanted.Ok(type))
            continue;
        const bool nameFits = type->IsFileOfThisType(name, extension);
        if (type->flags & E3_FORMAT_NEEDSNAME && !nameFits)
            continue;
        // A type without rules can't be confirmed by content. It is taken by its name, and only
        // while there is no other candidate.
        if (type->signature.empty()) {
            if (!candidate && nameFits)
                candidate = type;
            continue;
        }
        // Only a positive verdict fits; 0 and -1 both count against the type. A later type that
        // fits replaces an earlier one, and a candidate that fails its own rules is dropped, which
        // lets a type without rules step in further on.
        const bool contentFits = file.Analyze(type->signature.c_str()) > 0;
        isHintConfirmed |= contentFits && type == hint;
        if (contentFits)
            candidate = type;
        else if (type == candidate)
            candidate = nullptr;
    }
    // A hint whose own signature fits wins over the others that fit. If hint A fails and B fits,
    // the answer is B; if nothing else is found, it is A after all.
    return isHintConfirmed || !candidate ? hint : candidate;
}

FILETYPE* e3GetFileFormat(const wchar_t* fileName, FTINFO* query)
{
    if (!fileName)
        return nullptr;
    FTINFO wanted;
    wanted.flags = FTINFO_READCONTENT | FTINFO_CHECKCAPABILITY | FTINFO_READORWRITE;
    if (query)
        wanted = *query;
    // The name is tried here, so the search by content needn't do it again.
    wanted.flags &= ~FTINFO_TRYNAME;
    if (!wanted.hint)
        wanted.hint = e3GetFileFormat_ByName(fileName, query);
    if (!(wanted.flags & FTINFO_READCONTENT))
        return wanted.hint;
    const e3_PTR<e3_STREAM> stream(
        e3_STREAM::CreateW(nullptr, fileName, E3_STREAM_FILE | E3_STREAM_READ | E3_STREAM_SILENT));
    // A file that can't be opened keeps the answer its name gave, unless it is a folder and
    // folders are allowed.
    if (stream)
        return e3GetFileFormat(stream.get(), &wanted);
    return wanted.flags & FTINFO_ALLOWFOLDERS && IsFolder(fileName) ? GetFileINFO(&IID_FT_FOLDER, 0)
                                                                    : wanted.hint;
}

e3_GUID e3_GAPI::GetFileTypeByFullName(const wchar_t* fileName)
{
    const FILETYPE* const type = e3GetFileFormat(fileName, nullptr);
    return type ? type->e3_type : IID_FT_NULL;
}

// --- The rules

detTYPE::detTYPE(e3_STREAM* file) : fileSize(file->GetSize()), stream(file)
{
    // The first bytes are kept because most rules of many types look at them again and again. A
    // negative size gives an empty head.
    headSize = std::clamp<int>(fileSize, 0, sizeof(head));
    stream->Read(head, headSize);
}

detTYPE::~detTYPE() { stream->Seek(0, e3_SEEK_START); }

uint8_t detTYPE::Get(int position)
{
    if (position < 0 || position >= fileSize)
        return 0;
    if (position < headSize)
        return head[position];
    // Bytes behind the head are read one at a time and move the stream. The 0 stays if nothing can
    // be read.
    uint8_t byte = 0;
    stream->Seek(position, e3_SEEK_START);
    stream->Read(&byte, 1);
    return byte;
}

SPECCHAR SpecChar(char character)
{
    // Must come first: strchr also finds the terminating zero, which would then pass for a blank
    // and lead GetID past the end of the rules.
    if (!character)
        return SPECCHAR_END;
    if (strchr("\t\n\r ", character))
        return SPECCHAR_BLANK;
    if (character == '#')
        return SPECCHAR_RULE;
    return strchr("\"',;<>[]{}", character) ? SPECCHAR_TOKEN : SPECCHAR_WORD;
}

// A word at the very end of the rules counts as their end.
bool detTYPE::GetID()
{
    while (SpecChar(*cursor) == SPECCHAR_BLANK)
        ++cursor;
    const char* const start = cursor;
    while (SpecChar(*cursor) == SPECCHAR_WORD)
        ++cursor;
    if (!*cursor)
        return false;
    // A character that belongs to no word is a token by itself. A word too long for token is cut,
    // but cursor has passed all of it.
    if (cursor == start)
        ++cursor;
    const size_t length = std::min<size_t>(cursor - start, sizeof(token) - 1);
    memcpy(token, start, length);
    token[length] = 0;
    return true;
}

int detTYPE::Analyze(const char* rules)
{
    cursor = rules;
    int verdict = 0;
    // Each rule that matches overrides the verdict so far, and one that doesn't leaves it alone.
    // With #signature { 'A' } #antisignature { 'A', 'B' } a file that begins with AC gets 1, one
    // with AB gets -1.
    while (GetID() && *token == '#') {
        if (!GetID())
            return 0;
        if (!strcasecmp(token, "signature"))
            verdict = checksignature() ? 1 : verdict;
        else if (!strcasecmp(token, "antisignature"))
            verdict = checksignature() ? -1 : verdict;
    }
    return verdict;
}

bool detTYPE::checksignature()
{
    bool matches = true;
    int64_t position = 0;
    const auto test = [&](uint8_t byte, int64_t offset) {
        const int64_t at = position + offset;
        // Bytes outside the file count as 0. A mismatch doesn't stop the parsing, since cursor has
        // to reach the closing brace for the next rule to be found.
        matches &= (at >= 0 && at < fileSize ? Get(static_cast<int>(at)) : 0) == byte;
    };

    if (!GetID() || *token != '{')
        return false;
    while (GetID()) {
        if (*token == '}')
            return matches;
        // The quoted character is taken from cursor directly, so it may be a blank or a brace.
        if (*token == '\'') {
            if (!*cursor || cursor[1] != '\'')
                return false;
            test(static_cast<uint8_t>(*cursor), 0);
            cursor += 2;
        } else if (*token == '"') {
            const size_t length = strcspn(cursor, "\"");
            if (!cursor[length])
                return false;
            for (size_t i = 0; i < length; ++i)
                test(static_cast<uint8_t>(cursor[i]), static_cast<int64_t>(i));
            // Stops on the last character, because the comma moves on by one. In "AB", 'C' the
            // letters are tested at 0, 1 and 2.
            position += static_cast<int64_t>(length) - 1;
            cursor += length + 1;
        } else if (*token == ',') {
            ++position;
        } else if (!strcasecmp(token, "$filesize")) {
            // The file must hold its own size here in four bytes, lowest first: 260 is 04 01 00
            // 00.
            for (int i = 0; i < 4; ++i)
                test(static_cast<uint8_t>(fileSize >> 8 * i), i);
            position += 3;
        } else if (!strcasecmp(token, "$seek")) {
            if (!GetID())
                return false;
            constexpr long BEYOND = std::numeric_limits<int>::max(); // any file
            // Clamped so that adding offsets can't overflow. A negative position counts from the
            // end: -4 in a file of 100 bytes is 96. A comma after the number still moves on by
            // one, so $seek 8 'A' tests byte 8 and $seek 8, 'A' byte 9.
            position = std::clamp(strtol(token, nullptr, 10), -BEYOND, BEYOND);
            if (position < 0)
                position += fileSize;
        } else if (token[0] && (token[1] | 0x20) == 'x') {
            // Takes the digits behind the x as hexadecimal and keeps the low byte. Without a comma
            // between them, two such values are tested at the same position.
            test(static_cast<uint8_t>(strtoul(token + 2, nullptr, 16)), 0);
        }
    }
    return false;
}
