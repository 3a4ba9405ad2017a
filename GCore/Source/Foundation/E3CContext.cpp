/*
 * Keeps the state of a long operation and passes changes on to virtual hooks. SetProgress turns a
 * position into a percentage for _PROGRESS, and SetStatusText formats a text for _STAGE. Interrupt
 * collects stop flags under the lock and calls the stop procedure. The setting methods choose a
 * root with GetGUID and forward to the engine. Enter and Leave count nesting, so that _START and
 * _END belong to the outermost pair.
 */
#include "Foundation/E3CContext.h"

#include "common/Saturate.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCString.h"

#include <cstdarg>
#include <cwchar>
#include <utility>

void E3_CONTEXT::DeleteThis() { delete this; }

void E3_CONTEXT::SetProgress(int position, int total, uint32_t flags)
{
    const bool automatic = flags & 1;
    // Once somebody has reported explicitly, automatic reports are dropped until Restore, or both
    // would pull the same percentage back and forth.
    if (progressSuspended > 0 || (automatic && explicitProgress))
        return;
    explicitProgress |= !automatic;
    progressPosition = position;
    progressTotal = total;
    // The fraction -1 becomes -99.5 in the next step, and the lower limit then makes it the end
    // mark -1.
    const float fraction = position < 0 ? -1 : static_cast<float>(double(position) / total);
    int percent = Saturate<int>(fraction * 100 + 0.5f);
    // A position beyond the total shows as 0, not as 100: 150 of 100 gives 150, hence 0.
    if (percent > 100)
        percent = 0;
    if (percent < -1)
        percent = -1;
    // Many small steps within one percent make one call. lastPercent starts at -2, which no
    // percent can be here, so even a first -1 is reported.
    if (percent != std::exchange(lastPercent, percent))
        _PROGRESS(percent);
}

void E3_CONTEXT::GetProgress(int* position, int* total)
{
    if (position)
        *position = progressPosition;
    if (total)
        *total = progressTotal;
}

int E3_CONTEXT::Message(const e3_MSGINFO*, const wchar_t*, ...) { return 0; }

void E3_CONTEXT::SetStatusText(int part, const wchar_t* format, ...)
{
    va_list args;
    va_start(args, format);
    const std::wstring text = e3Format(format, args);
    va_end(args);
    _STAGE(part, text.c_str());
}

bool E3_CONTEXT::SetStopProc(STOPPROC proc, e3_WORD parameter)
{
    lock.Enter();
    stopProc = proc;
    stopParameter = parameter;
    // A stop requested before the procedure was set is told at once, or it would go unnoticed. The
    // lock is held meanwhile, so the procedure must not wait for another thread that calls
    // Interrupt here.
    if (interruptFlags && stopProc)
        stopProc(this, stopParameter);
    lock.Leave();
    return true;
}

bool E3_CONTEXT::Interrupt(uint32_t flags)
{
    // The order matters, as each step feeds the next: ABORT 4 becomes 6 and then 7, CANCEL 2
    // becomes 3.
    if (flags & e3_INTERRUPT_ABORT)
        flags |= e3_INTERRUPT_CANCEL;
    if (flags & e3_INTERRUPT_CANCEL)
        flags |= e3_INTERRUPT_STOP;
    lock.Enter();
    interruptFlags |= flags;
    if (stopProc)
        stopProc(this, stopParameter);
    lock.Leave();
    return true;
}

const e3_GUID* E3_CONTEXT::GetGUID(const e3_GUID* wanted) const
{
    // The caller's root wins over the context's own. With neither, null goes on, and SETTINGPATH
    // then adds no Plugins part.
    return wanted ? wanted : hasRoot ? &root : nullptr;
}

// Without the engine there are no settings, which is as if none was stored.
uint32_t E3_CONTEXT::GetValueI(const e3_GUID* at, const char* name, uint32_t value)
{
    return api ? api->GetValueI(GetGUID(at), name, value) : value;
}

bool E3_CONTEXT::SetValueI(const e3_GUID* at, const char* name, uint32_t value)
{
    return api && api->SetValueI(GetGUID(at), name, value);
}

bool E3_CONTEXT::GetValueC(const e3_GUID* at, const char* name, char* buffer, int size)
{
    return api && api->GetValueC(GetGUID(at), name, buffer, size);
}

bool E3_CONTEXT::SetValueC(const e3_GUID* at, const char* name, const char* value)
{
    return api && api->SetValueC(GetGUID(at), name, value);
}

float E3_CONTEXT::GetValueF(const e3_GUID* at, const char* name, float value)
{
    return api ? api->GetValueF(GetGUID(at), name, value) : value;
}

bool E3_CONTEXT::SetValueF(const e3_GUID* at, const char* name, float value)
{
    return api && api->SetValueF(GetGUID(at), name, value);
}

bool E3_CONTEXT::GetValueW(const e3_GUID* at, const char* name, wchar_t* buffer, int size)
{
    return api && api->GetValueW(GetGUID(at), name, buffer, size);
}

bool E3_CONTEXT::SetValueW(const e3_GUID* at, const char* name, const wchar_t* value)
{
    return api && api->SetValueW(GetGUID(at), name, value);
}

bool E3_CONTEXT::SetValueB(const e3_GUID* at, const char* name, const void* value, int size)
{
    return api && api->SetValueB(GetGUID(at), name, value, size);
}

int E3_CONTEXT::GetValueB(const e3_GUID* at, const char* name, void* buffer, int size)
{
    return api ? api->GetValueB(GetGUID(at), name, buffer, size) : 0;
}

bool E3_CONTEXT::DeleteValue(const e3_GUID* at, const char* name)
{
    return api && api->DeleteValue(GetGUID(at), name);
}

bool E3_CONTEXT::DeleteKey(const e3_GUID* at, const char* name)
{
    return api && api->DeleteKey(GetGUID(at), name);
}

int E3_CONTEXT::GetValueSizeC(const e3_GUID* at, const char* name)
{
    return api ? api->GetValueSizeC(GetGUID(at), name) : 0;
}

bool E3_CONTEXT::Enter()
{
    // A nested Enter must leave interruptFlags alone, or a stop meant for the outer operation
    // would be lost.
    if (depth++ == 0) {
        lastPercent = -1;
        interruptFlags = 0;
        _START();
    }
    return true;
}

bool E3_CONTEXT::Leave()
{
    // Without the first test depth would fall to -1, and the next Enter would not find 0 and would
    // skip _START.
    if (depth > 0 && --depth == 0) // Restore may have come in between
        _END();
    return true;
}

bool E3_CONTEXT::CanInterrupt() { return depth > 0; }

bool E3_CONTEXT::CanShowPopup() { return true; }

bool E3_CONTEXT::GetStatusText(int, wchar_t* buffer, int max)
{
    strcpynW(buffer, L"", max);
    return true;
}

void E3_CONTEXT::Restore()
{
    interruptFlags = 0;
    depth = 0;
    explicitProgress = false;
}

bool E3_CONTEXT::SetRoot(const e3_GUID* newRoot)
{
    // The GUID is copied, so the caller's may go away. Null leaves the old bytes in root, which
    // therefore counts only while hasRoot is true.
    hasRoot = newRoot;
    if (newRoot)
        root = *newRoot;
    return true;
}

bool E3_CONTEXT::GetRoot(e3_GUID* out)
{
    if (out && hasRoot)
        *out = root;
    return hasRoot;
}

int E3_CONTEXT::_START() { return 0; }

int E3_CONTEXT::_END() { return 0; }

int E3_CONTEXT::_PROGRESS(int percent)
{
    if (api)
        api->SetProgressValue(static_cast<float>(percent / 100.0));
    return 1;
}

int E3_CONTEXT::_STAGE(int, const wchar_t*) { return 0; }

int E3_CONTEXT::PreProcessMsgText(const wchar_t*& text)
{
    constexpr const wchar_t* levels[] = {L"normal:", L"error:", L"warning:", L"info:"};
    // The index is the answer, so the table's order must stay. "error: disk" answers 1 and leaves
    // " disk" with its space; text without a prefix stays whole and answers 0.
    for (int level = 0; level < 4; ++level) {
        const size_t length = wcslen(levels[level]);
        if (my_wcsncasecmp(text, levels[level], static_cast<int>(length)) == 0) {
            text += length;
            return level;
        }
    }
    return 0;
}

int E3_HDCONTEXT::Message(const e3_MSGINFO*, const wchar_t* text, ...)
{
    constexpr wchar_t mark[] = L"EHDEVERROR=";
    constexpr size_t length = std::size(mark) - 1;
    if (!text)
        return 0;
    if (wcsncmp(text, mark, length)) {
        va_list args;
        va_start(args, text);
        e3Message(text, args);
        va_end(args);
        return 0;
    }
    int code = 1;
    // Only negative numbers count: after "EHDEVERROR=-12" GetProgress answers position -12, until
    // SetProgress stores another. Anything else is swallowed without effect.
    if (swscanf(text + length, L"%d", &code) == 1 && code < 0)
        progressPosition = lastPercent = code;
    return 0;
}

void E3_HDCONTEXT::SetStatusText(int, const wchar_t*, ...) {}

bool E3_HDCONTEXT::CanShowPopup() { return false; }

bool E3_HDCONTEXT::GetStatusText(int, wchar_t* buffer, int max)
{
    strcpynW(buffer, L"", max);
    return false;
}

int E3_HDCONTEXT::_PROGRESS(int) { return 1; }

// An overload, not an override: E3_CONTEXT::SetStatusText calls the _STAGE with two arguments.
int E3_HDCONTEXT::_STAGE(const wchar_t*) { return 1; }

bool E3_DLGCONTEXT::CanShowPopup() { return false; }

int E3_DLGCONTEXT::_PROGRESS(int) { return 0; }

int E3_DLGCONTEXT::_STAGE(const wchar_t*) { return 1; }

int E3_DLGCONTEXT::GetStatusText(wchar_t*, int) { return 0; }

int E3_DLGCONTEXT::Message(uint32_t, const wchar_t*, ...) { return 0; }
