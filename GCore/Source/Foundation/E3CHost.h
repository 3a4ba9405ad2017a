// What a desktop host would offer the engine: a store for settings, message boxes, threads. The
// host on this platform is a document viewer that offers none of it, so these functions answer
// their neutral values. A host that has more fills them in here; engine code and modules come
// through the service object (E3CApi.h) and never see the difference.
#pragma once

#include "E3Types.h"
#include "Foundation/E3GCGuid.h"

#include <string>

struct _GtkWidget;
struct e3_MSGINFO;

// Where a setting is stored. Names are "folder\folder\value"; settings that belong to a GUID lie
// below "Plugins\{GUID}\". With "(machine|user)" in front a name has a value for the whole machine,
// which the user's own hides.
struct SETTINGPATH {
    SETTINGPATH(const e3_GUID* root, const char* name);

    std::string key;
    std::string value;
};

// The settings store. Reads answer the default, or 0 and leave the buffer as it was.
inline int GetValueData(const char*, const char*, int value) { return value; }
inline float GetValueDataF(const char*, const char*, float value) { return value; }
inline bool GetValueData(const char*, const char*, char*, int) { return false; }
inline bool GetValueData(const char*, const char*, wchar_t*, int) { return false; }
inline bool GetValueData_CU_LM(const char*, const char*, char*, int) { return false; }
inline int GetValueDataSize(const char*, const char*) { return 0; }
inline bool GetValueDataBinary(const char*, const char*, void**, int&) { return false; }
inline int GetValueDataBinary2(const char*, const char*, void*, int) { return 0; }
inline bool SetValueData(const char*, const char*, int) { return false; }
inline void SetValueDataF(const char*, const char*, float) {}
inline bool SetValueData(const char*, const char*, const char*) { return false; }
inline bool SetValueData(const char*, const char*, const wchar_t*) { return false; }
inline bool SetValueData_CU_LM(const char*, const char*, const char*) { return false; }
inline bool SetValueDataBinary(const char*, const char*, const void*, int) { return false; }
inline void DeleteRegKey(const char*) {}
inline void DeleteRegValue(const char*, const char*) {}

// Messages, progress and status texts. 0 stands for no button chosen.
inline int e3MessageBox(_GtkWidget*, const wchar_t*, const wchar_t*, uint32_t) { return 0; }
inline int Message(const e3_MSGINFO*, const wchar_t*, ...) { return 0; }
inline int ImportMessage(int, const char*) { return 0; }
inline int ImportMessage(int, const wchar_t*) { return 0; }
inline int ImportMessageEx(void*, int, const wchar_t*) { return 0; }
inline void e3_SetStatusText(int, const wchar_t*) {}
inline void SetStatusText(int, const wchar_t*) {}
inline void GetStatusText(int, wchar_t* buffer, int) { *buffer = 0; }
inline bool FinishUpdate(const wchar_t*) { return true; }
inline void ShowSystemError(int) {}
inline void FormatTime(long, wchar_t*) {}

// No thread is started.
inline void* e3_CreateThread(void* (*)(void*), int, void*) { return nullptr; }
inline uint32_t e3_GetCurrentThreadId() { return 0; }

inline void* GetThumbNail(class e3_STREAM*, const e3_GUID*, int, int) { return nullptr; }
inline bool IsFloatValid(_GtkWidget*, int, float, float, float, int) { return false; }
void float_to_str(float value, wchar_t* buffer); // as %f
