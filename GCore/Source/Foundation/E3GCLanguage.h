// The texts that the engine shows, by number, from "language.ln". Modules may bring tables of their
// own. A missing text reads "$$$$$$".
#pragma once

#include <map>
#include <memory>
#include <string>

class e3_PLUGIN;
class e3_STREAM;

struct e3_LANG {
    // Reads entries of the form NUMBER = "text". What is wrong is reported with its line and ends
    // the table there.
    e3_LANG(e3_STREAM* stream, e3_PLUGIN* plugin);

    const wchar_t* Get(int id, const wchar_t* missing) const;
    bool IsLoaded() const { return !texts.empty(); }

    // The one whose place it has taken. Somebody may still hold texts of that.
    std::unique_ptr<e3_LANG> previous;

private:
    void Parse(const std::wstring& text, const wchar_t* comments, e3_PLUGIN* plugin);

    std::map<int, std::wstring> texts;
};

namespace TeruGCore
{
extern e3_LANG* g_active_language; // the engine's own; null when there is none
extern const wchar_t* const g_lang_notfound;
extern std::wstring g_app_name; // takes the place of $APP_NAME$ in the texts
extern wchar_t current_lang[9]; // "eng"
} // namespace TeruGCore
using TeruGCore::current_lang;
using TeruGCore::g_active_language;
using TeruGCore::g_app_name;
using TeruGCore::g_lang_notfound;

e3_LANG* InitLang(const wchar_t* path, void* module); // null when it holds no text
bool InitLangEx(const wchar_t* path, void* module);   // makes it the engine's own
void DoneLang(e3_LANG* lang);                         // null: the engine's own

const wchar_t* Lstr(int id);
const wchar_t* LstrEx(int id, const wchar_t* missing);
const wchar_t* _Lstr(int id, e3_LANG* lang); // null: the engine's own
const wchar_t* _LstrEx(int id, e3_LANG* lang, const wchar_t* missing);

// Formats a text into 256 characters. Anybody can edit the language file, so a text serves as a
// format only while its conversions are those that its callers give arguments for (a table in the
// source file has them); otherwise it is shown as it stands. 0 without such a text.
int Lsprintf(wchar_t* buffer, int id, ...);

void e3FormatSize(int bytes, wchar_t* out); // "1 500 KB", rounded up
