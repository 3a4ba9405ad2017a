/*
 * Implements the engine's interface for a host without windows. Setting calls split their name
 * with SETTINGPATH into a key and a value name and give both to the functions that hold the
 * settings. Message and MessageEx format into the common sink, and CreateContext supplies contexts
 * without a user interface. Calls for dialogs, combo boxes, history and favourites have fixed
 * answers that say nothing is there.
 */
#include "Foundation/E3CHost.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCPlatform.h"

#include <cstdarg>
#include <cstring>

// Splits at the last backslash: "(machine|user)View\Size" without a root gives key "?a?View" and
// value "Size". A root puts "Plugins\", its GUID and a backslash before "View". A null name counts
// as empty.
SETTINGPATH::SETTINGPATH(const e3_GUID* root, const char* name)
{
    std::string path = name ? name : "";
    const size_t end = path.find(')');
    // Any bracketed prefix is cut off, but only "machine|user" marks the key. Without a closing
    // bracket the text stays part of the name.
    if (path[0] == '(' && end != std::string::npos) {
        if (path.substr(1, end - 1) == "machine|user")
            key = "?a?";
        path.erase(0, end + 1);
    }
    if (root) {
        char guid[40];
        key.append("Plugins\\").append(root->ToStr(guid)).append("\\");
    }
    const size_t last = path.rfind('\\');
    if (last != std::string::npos) {
        key += path.substr(0, last);
        path.erase(0, last + 1);
    }
    value = path;
}

// The value is the tail of the name, so the pointer can move within the caller's own string and
// needs no copy that would outlive path: "View\Size" has 9 characters, "Size" has 4, so it moves
// by 5. Unlike for SETTINGPATH, *name must not be null.
bool E3_API::GetValuePath(const e3_GUID* root, const char** name, char* key)
{
    const SETTINGPATH path(root, *name);
    strcpynA(key, path.key.c_str(), E3_MAXPATH);
    *name += strlen(*name) - path.value.size();
    return true;
}

// --- Settings

uint32_t E3_API::GetValueI(const e3_GUID* root, const char* name, uint32_t value)
{
    const SETTINGPATH path(root, name);
    // A default of 0xFFFFFFFF goes in as -1 and, when it is the answer, converts back to
    // 0xFFFFFFFF.
    return GetValueData(path.key.c_str(), path.value.c_str(), static_cast<int>(value));
}

bool E3_API::SetValueI(const e3_GUID* root, const char* name, uint32_t value)
{
    const SETTINGPATH path(root, name);
    return SetValueData(path.key.c_str(), path.value.c_str(), static_cast<int>(value));
}

bool E3_API::GetValueC(const e3_GUID* root, const char* name, char* buffer, int size)
{
    const SETTINGPATH path(root, name);
    return GetValueData(path.key.c_str(), path.value.c_str(), buffer, size);
}

bool E3_API::SetValueC(const e3_GUID* root, const char* name, const char* value)
{
    const SETTINGPATH path(root, name);
    return SetValueData(path.key.c_str(), path.value.c_str(), value);
}

float E3_API::GetValueF(const e3_GUID* root, const char* name, float value)
{
    const SETTINGPATH path(root, name);
    return GetValueDataF(path.key.c_str(), path.value.c_str(), value);
}

bool E3_API::SetValueF(const e3_GUID* root, const char* name, float value)
{
    const SETTINGPATH path(root, name);
    SetValueDataF(path.key.c_str(), path.value.c_str(), value);
    return false;
}

bool E3_API::GetValueW(const e3_GUID* root, const char* name, wchar_t* buffer, int size)
{
    const SETTINGPATH path(root, name);
    return GetValueData(path.key.c_str(), path.value.c_str(), buffer, size);
}

bool E3_API::SetValueW(const e3_GUID* root, const char* name, const wchar_t* value)
{
    const SETTINGPATH path(root, name);
    return SetValueData(path.key.c_str(), path.value.c_str(), value);
}

int E3_API::GetValueB(const e3_GUID* root, const char* name, void* buffer, int size)
{
    const SETTINGPATH path(root, name);
    return GetValueDataBinary2(path.key.c_str(), path.value.c_str(), buffer, size);
}

bool E3_API::SetValueB(const e3_GUID* root, const char* name, const void* value, int size)
{
    const SETTINGPATH path(root, name);
    return SetValueDataBinary(path.key.c_str(), path.value.c_str(), value, size);
}

int E3_API::GetValueSizeC(const e3_GUID* root, const char* name)
{
    const SETTINGPATH path(root, name);
    return GetValueDataSize(path.key.c_str(), path.value.c_str());
}

bool E3_API::DeleteValue(const e3_GUID* root, const char* name)
{
    const SETTINGPATH path(root, name);
    DeleteRegValue(path.key.c_str(), path.value.c_str());
    return false;
}

bool E3_API::DeleteKey(const e3_GUID* root, const char* name)
{
    const SETTINGPATH path(root, name);
    std::string key = path.key;
    // Here the whole name is a key, so the part that SETTINGPATH split off is joined on again:
    // "View" and "Sub" make "View\Sub". With a root and a plain name the key already ends with a
    // backslash, which must not be doubled.
    if (!key.empty() && key.back() != '\\')
        key += '\\';
    DeleteRegKey(key.append(path.value).c_str());
    return false;
}

// --- Folders, versions and state

bool E3_API::GetSpecialFolderW(int id, wchar_t* buffer, int size)
{
    constexpr int PLUGINFOLDER = 0;
    if (id != PLUGINFOLDER)
        return false;
    pluginFolder.Get(buffer, size);
    return true;
}

bool E3_API::GetSpecialFolderA(int id, char* buffer, int size)
{
    wchar_t folder[512];
    // size limits only the converted text. For an unknown id && stops before WtoAex, which would
    // otherwise read the unset folder.
    return GetSpecialFolderW(id, folder, 511) && WtoAex(folder, buffer, size);
}

bool E3_API::PreprocessFileName(const wchar_t*, wchar_t*, long*) { return false; }

int E3_API::Version() { return E3_INTERFACE_VERSION; }
// strcpy answers the buffer, which counts as true. The buffer needs 8 bytes, including the
// terminating zero.
bool E3_API::GetVersionA(char* buffer) { return strcpy(buffer, "4.1.0.0"); }

uint32_t E3_API::GetProductID(e3_GUID* out)
{
    *out = {};
    return 0;
}

e3_STATE E3_API::GetCurrentState() { return currentState; }

// Answers the previous state, so that a caller can put it back after a temporary change.
e3_STATE E3_API::SetCurrentState(e3_STATE state)
{
    const e3_STATE previous = currentState;
    currentState = state;
    return previous;
}

// The caller owns the context and frees it with DeleteThis.
e3_CONTEXT* E3_API::CreateContext(uint32_t, e3_WORD) { return new E3_HDCONTEXT; }

// --- Messages reach the one sink; windows this host doesn't have

void E3_API::ImportMessageA(int level, const char* text) { ImportMessage(level, text); }
void E3_API::ImportMessageW(int level, const wchar_t* text) { ImportMessage(level, text); }
void E3_API::SetProgressValue(float) {}
void E3_API::SetImportStatusTextW(int, const wchar_t*) {}
void E3_API::SetImportStatusTextA(int, const char*) {}
int E3_API::MSGBOX(const wchar_t*, uint32_t) { return 0; }

int E3_API::Message(const wchar_t* format, ...)
{
    va_list args;
    va_start(args, format);
    e3Message(format, args);
    va_end(args);
    return 0;
}

// The info isn't used, so kind and parent have no effect, and the answer 0 equals the default
// parent.
int E3_API::MessageEx(const e3_MSGINFO*, const wchar_t* format, ...)
{
    va_list args;
    va_start(args, format);
    e3Message(format, args);
    va_end(args);
    return 0;
}

int E3_API::MSGBOX2(_GtkWidget* parent, const wchar_t* text, const wchar_t* caption, uint32_t type)
{
    return e3MessageBox(parent, text, caption, type);
}

// The widget isn't kept, so GetWindow answers null whatever was set.
_GtkWidget* E3_API::SetWindow(_GtkWidget*) { return nullptr; }
_GtkWidget* E3_API::GetWindow() { return nullptr; }
float E3_API::GetDlgItemFloat(_GtkWidget*, int) { return 0; }
const wchar_t* E3_API::GetActiveFileW() { return nullptr; }
const char* E3_API::GetActiveFileA() { return nullptr; }
e3_SCENE* E3_API::GetActiveScene() { return nullptr; }
e3_PICTURE* E3_API::GetActivePicture() { return nullptr; }
bool E3_API::FileDialog(_GtkWidget*, wchar_t*, int, uint32_t) { return false; }
bool E3_API::FolderDialog(_GtkWidget*, wchar_t*, int, uint32_t) { return false; }
bool E3_API::ShowHelp(_GtkWidget*, const wchar_t*) { return false; }
void E3_API::LTranslateDialog(int, _GtkWidget*) {}
bool E3_API::ShowExportDialog(const e3_GUID*, e3_CONTEXT*) { return false; }
bool E3_API::ShowImportDialog(const e3_GUID*, e3_CONTEXT*) { return false; }
bool E3_API::e3SetWindowText(_GtkWidget*, const wchar_t*) { return false; }
// Not even a terminating zero is written, so after the answer 0 the buffer must not be read as a
// string. This also holds for e3GetDlgItemText and e3ComboBox_GetString.
int E3_API::e3GetWindowText(_GtkWidget*, wchar_t*, int) { return 0; }
int E3_API::e3GetDlgItemText(_GtkWidget*, int, wchar_t*, int) { return 0; }
bool E3_API::e3SetDlgItemText(_GtkWidget*, int, const wchar_t*) { return false; }
e3_IODIALOG* E3_API::CreateIODialog(_GtkWidget*, e3_CONTEXT*) { return nullptr; }
int E3_API::e3ComboBox_AddString(_GtkWidget*, const wchar_t*) { return 0; }
int E3_API::e3ComboBox_GetString(_GtkWidget*, int, wchar_t*, int) { return 0; }
// Check this count before using an index: GetSelected, Find and FindExact also answer 0, which
// looks like the first entry.
int E3_API::e3ComboBox_GetCount(_GtkWidget*) { return 0; }
int E3_API::e3ComboBox_GetSelected(_GtkWidget*) { return 0; }
int E3_API::e3ComboBox_Select(_GtkWidget*, int) { return 0; }
int E3_API::e3ComboBox_Find(_GtkWidget*, const wchar_t*) { return 0; }
int E3_API::e3ComboBox_FindExact(_GtkWidget*, const wchar_t*) { return 0; }
_GtkWidget* E3_API::CreateFolderWindow(_GtkWidget*, const wchar_t*) { return nullptr; }
bool E3_API::ActivateFolderWindow(_GtkWidget*) { return false; }
bool E3_API::DestroyFolderWindow(_GtkWidget*) { return false; }
bool E3_API::ShowConfigDialog(_GtkWidget*, const e3_GUID*) { return false; }
bool E3_API::LoadFile(const wchar_t*, uint32_t) { return false; }
e3_PICTURE* E3_API::GetThumbnail(const wchar_t*) { return nullptr; }
bool E3_API::SetThumbnail(const wchar_t*, e3_PICTURE*) { return false; }
bool E3_API::ObjectDialog(_GtkWidget*, e3_EXTENSION*, uint32_t) { return false; }
E3RESULT E3_API::ShowToolbar(const e3_GUID*, int, uint32_t) { return E3_NOTIMPLEMENTED; }
_GtkWidget* E3_API::GetActiveFolderWindow() { return nullptr; }
int E3_API::GetWendrakeBarMode() { return 0; }
int E3_API::SetWendrakeBarMode(int) { return 0; }
const wchar_t* E3_API::GetHistoryItem(int) { return nullptr; }
// A loop up to this count never asks GetHistoryItem for its null.
int E3_API::GetHistoryItemsCount() { return 0; }
void* E3_API::GetFavorites() { return nullptr; }
int E3_API::GetFavoritesCount() { return 0; }
void* E3_API::GetFavoritesSubItem(void*, int) { return nullptr; }
const wchar_t* E3_API::GetFavoriteItem(int) { return nullptr; }
_GtkWidget* E3_API::GetFolderWindow(int) { return nullptr; }
bool E3_API::SetStatusIcon(int, int) { return false; }
void* E3_API::GetCommands() { return nullptr; }
uint32_t E3_API::GetColorTheme() { return 0; }

// The buffer must hold 64 characters. Six decimals are written, so 0.5 becomes "0.500000" and
// 0.0000001 becomes "0.000000". The largest float has 39 digits before the point and needs 48
// characters with sign, point, decimals and terminating zero.
void float_to_str(float value, wchar_t* buffer)
{
    e3sprintf(buffer, 64, L"%f", static_cast<double>(value));
}
