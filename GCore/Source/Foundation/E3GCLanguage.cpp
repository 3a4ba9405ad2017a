#include "Foundation/E3GCLanguage.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCPlugin.h"
#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCString.h"

#include <cstdarg>
#include <cwchar>
#include <memory>
#include <utility>
#include <vector>

namespace TeruGCore
{
e3_LANG* g_active_language = nullptr;
const wchar_t* const g_lang_notfound = L"$$$$$$";
std::wstring g_app_name = L"TeruRT";
wchar_t current_lang[9] = L"eng";
} // namespace TeruGCore

namespace
{

constexpr int MAXFORMATTED = 256;
constexpr int UNITTEXT = 2241;

// The texts that Lsprintf formats, with the kinds of their arguments in order.
struct FORMAT {
    int id;
    const wchar_t* arguments;
};

constexpr FORMAT FORMATS[] = {
    {1, L"s"},    {2, L"s"},    {19, L"s"},   {22, L"d"},   {23, L"d"},   {24, L"sss"},
    {25, L"d"},   {34, L"s"},   {35, L"s"},   {36, L"sdd"}, {37, L"sdd"}, {38, L"s"},
    {56, L"d"},   {59, L"dd"},  {2318, L"g"}, {2523, L"d"}, {2524, L"d"}, {2525, L"d"},
    {2526, L"d"}, {2527, L"d"}, {2826, L"d"},
};

// The kinds of arguments that a text asks for; "?" for what no caller gives.
std::wstring ArgumentsOf(const wchar_t* text)
{
    std::wstring kinds;
    while ((text = wcschr(text, '%'))) {
        if (*++text == '%') {
            ++text;
            continue;
        }
        text += wcsspn(text, L"-+ #0123456789.");
        kinds += !*text                     ? L'?'
                 : wcschr(L"di", *text)     ? L'd'
                 : wcschr(L"eEfFgG", *text) ? L'g'
                 : *text == 's'             ? L's'
                                            : L'?';
    }
    return kinds;
}

bool IsSafeFormat(int id, const wchar_t* text)
{
    for (const FORMAT& format : FORMATS)
        if (format.id == id)
            return ArgumentsOf(text) == format.arguments;
    return false;
}

bool IsBlank(wchar_t c) { return c == ' ' || c == '\t'; }

bool IsDigit(wchar_t c) { return c >= '0' && c <= '9'; }

// The text with the application's name in place of $APP_NAME$. Files that aren't UTF-16 and
// have such a token lose every other $.
std::wstring WithAppName(const std::wstring& text, bool isWideFile)
{
    const std::wstring token = L"$APP_NAME$";
    if (text.find(token) == std::wstring::npos)
        return text;
    std::wstring named;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text.compare(i, token.size(), token) == 0) {
            named += g_app_name;
            i += token.size() - 1;
        } else if (text[i] != '$' || isWideFile) {
            named += text[i];
        }
    }
    return named;
}

} // namespace

e3_LANG::e3_LANG(e3_STREAM* stream, e3_PLUGIN* plugin)
{
    const int size = stream->GetSize();
    if (size <= 0)
        return;
    std::string bytes(size, 0);
    if (stream->Read(bytes.data(), size) != size)
        return;
    if (bytes.compare(0, 2, "\xFF\xFE") == 0) {
        std::wstring text;
        for (size_t i = 2; i + 1 < bytes.size(); i += 2)
            text += static_cast<wchar_t>(static_cast<unsigned char>(bytes[i]) |
                                         static_cast<unsigned char>(bytes[i + 1]) << 8);
        Parse(WithAppName(text, true), L";$", plugin);
    } else {
        Parse(WithAppName(e3Wide(bytes.c_str()), false), L";#", plugin);
    }
}

void e3_LANG::Parse(const std::wstring& text, const wchar_t* comments, e3_PLUGIN* plugin)
{
    const wchar_t* p = text.c_str();
    int line = 1;
    const auto skipBlanks = [&] {
        while (IsBlank(*p))
            ++p;
    };
    const auto fail = [&](const wchar_t* what) {
        if (!api)
            return;
        e3_MSGINFO info{1, 0, hInstance, 0};
        info.parent = plugin ? api->MessageEx(&info, L"Plugin %s language parse error",
                                              plugin->fileName.GetBuffer())
                             : api->MessageEx(&info, L"Main language file parse error");
        api->MessageEx(&info, L"%s\n\nat line:%d", what, line);
    };

    while (*p) {
        if (wcschr(comments, *p)) {
            p += wcscspn(p, L"\n");
            continue;
        }
        if (!IsDigit(*p) || *p == '0') {
            line += *p++ == '\n';
            continue;
        }
        uint16_t id = 0;
        for (; IsDigit(*p); ++p)
            id = static_cast<uint16_t>(id * 10 + (*p - '0'));
        skipBlanks();
        if (*p != '=')
            return fail(L"'=' - expected ");
        ++p;
        skipBlanks();
        if (*p != '"')
            return fail(L"'\"' - expected ");
        std::wstring entry;
        for (++p; *p != '"'; ++p) {
            const bool escaped = *p == '\\';
            p += escaped;
            if (!*p || *p == '\r' || *p == '\n')
                return fail(L"unexpected end of line");
            if (escaped && *p == 'n')
                entry += L"\r\n";
            else
                entry += escaped && *p == 't' ? L'\t' : *p;
        }
        ++p;
        texts[id] = std::move(entry);
    }
}

const wchar_t* e3_LANG::Get(int id, const wchar_t* missing) const
{
    const auto found = texts.find(id);
    return found == texts.end() ? missing : found->second.c_str();
}

e3_LANG* InitLang(const wchar_t* path, void* module)
{
    e3_STREAM* const stream =
        e3_STREAM::CreateW(nullptr, path, E3_STREAM_FILE | E3_STREAM_READ | E3_STREAM_SILENT);
    if (!stream)
        return nullptr;
    auto lang = std::make_unique<e3_LANG>(stream, api && module ? api->GetPlugin(module) : nullptr);
    stream->Release();
    return lang->IsLoaded() ? lang.release() : nullptr;
}

bool InitLangEx(const wchar_t* path, void* module)
{
    e3_LANG* const lang = InitLang(path, module);
    if (lang) {
        lang->previous.reset(g_active_language);
        g_active_language = lang;
    }
    return lang;
}

void DoneLang(e3_LANG* lang)
{
    if (!lang || lang == g_active_language)
        lang = std::exchange(g_active_language, nullptr);
    delete lang;
}

const wchar_t* Lstr(int id) { return LstrEx(id, g_lang_notfound); }

const wchar_t* LstrEx(int id, const wchar_t* missing)
{
    return g_active_language ? g_active_language->Get(id, missing) : missing;
}

const wchar_t* _Lstr(int id, e3_LANG* lang) { return _LstrEx(id, lang, g_lang_notfound); }

const wchar_t* _LstrEx(int id, e3_LANG* lang, const wchar_t* missing)
{
    return lang ? lang->Get(id, missing) : LstrEx(id, missing);
}

int Lsprintf(wchar_t* buffer, int id, ...)
{
    *buffer = 0;
    const wchar_t* const text = LstrEx(id, nullptr);
    if (!text)
        return 0;
    if (!IsSafeFormat(id, text)) {
        strcpynW(buffer, text, MAXFORMATTED);
        return static_cast<int>(wcslen(buffer));
    }
    va_list args;
    va_start(args, id);
    const int length = e3vsprintf(buffer, MAXFORMATTED, text, args);
    va_end(args);
    return length;
}

void e3FormatSize(int bytes, wchar_t* out)
{
    const std::wstring digits = std::to_wstring(bytes / 1024 + (bytes % 1024 > 0));
    for (size_t i = 0; i < digits.size(); ++i) {
        if (i && (digits.size() - i) % 3 == 0)
            *out++ = ' ';
        *out++ = digits[i];
    }
    wcscpy(out, Lstr(UNITTEXT));
}
