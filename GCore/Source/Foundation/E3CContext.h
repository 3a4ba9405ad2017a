// The channel of a long operation: progress, status texts, messages, the request to stop, and
// settings. Nearly every engine call takes one, and null is always allowed.
#pragma once

#include "Foundation/E3GCGuid.h"
#include "Foundation/E3GCMemory.h"
#include "Graph/E3GCInterface.h"

struct _GtkWidget;

// Goes with a message. Engine messages may begin with "error:", "warning:", "info:" or "normal:".
struct e3_MSGINFO {
    uint32_t kind = 0;   // 1, 2 or 3
    uint32_t parent = 0; // the answer of the message that this one belongs to
    void* module = nullptr;
    uint32_t reserved = 0;
};

namespace TeruGCore
{
inline void* hInstance = nullptr; // stands for the engine's own module
}
using TeruGCore::hInstance;

enum e3_INTERRUPT : uint32_t {
    e3_INTERRUPT_STOP = 0x1,
    e3_INTERRUPT_CANCEL = 0x2, // implies STOP
    e3_INTERRUPT_ABORT = 0x4,  // implies both
};

class e3_CONTEXT : public e3_interface
{
public:
    using STOPPROC = uint32_t (*)(e3_CONTEXT* context, e3_WORD parameter);

    // Percent of position / total, told once for each new value; a negative position ends it. With
    // flag 1 the report comes from a stream and gives way to anybody else's.
    virtual void SetProgress(int position, int total, uint32_t flags) = 0;
    virtual void GetProgress(int* position, int* total) = 0;
    virtual int Message(const e3_MSGINFO* info, const wchar_t* format, ...) = 0;
    virtual void SetStatusText(int part, const wchar_t* format, ...) = 0; // -1: the main text
    virtual bool SetStopProc(STOPPROC proc, e3_WORD parameter) = 0; // called by every Interrupt
    virtual bool Interrupt(uint32_t flags) = 0;

    // Settings below a root; null means the context's own. Reads answer the default, or leave the
    // buffer alone and answer false, when there is no such value.
    virtual uint32_t GetValueI(const e3_GUID* root, const char* name, uint32_t value) = 0;
    virtual bool SetValueI(const e3_GUID* root, const char* name, uint32_t value) = 0;
    virtual bool GetValueC(const e3_GUID* root, const char* name, char* buffer, int size) = 0;
    virtual bool SetValueC(const e3_GUID* root, const char* name, const char* value) = 0;
    virtual float GetValueF(const e3_GUID* root, const char* name, float value) = 0;
    virtual bool SetValueF(const e3_GUID* root, const char* name, float value) = 0;
    virtual bool GetValueW(const e3_GUID* root, const char* name, wchar_t* buffer, int size) = 0;
    virtual bool SetValueW(const e3_GUID* root, const char* name, const wchar_t* value) = 0;
    virtual bool SetValueB(const e3_GUID* root, const char* name, const void* value, int size) = 0;
    virtual int GetValueB(const e3_GUID* root, const char* name, void* buffer, int size) = 0;
    virtual bool DeleteValue(const e3_GUID* root, const char* name) = 0;
    virtual bool DeleteKey(const e3_GUID* root, const char* name) = 0;
    virtual int GetValueSizeC(const e3_GUID* root, const char* name) = 0;

    // Around an operation; the outermost Enter makes the context fresh.
    virtual bool Enter() = 0;
    virtual bool Leave() = 0;
    virtual bool CanInterrupt() = 0;
    virtual bool CanShowPopup() = 0;
    virtual bool GetStatusText(int part, wchar_t* buffer, int max) = 0;
    virtual void Restore() = 0;
    virtual bool SetRoot(const e3_GUID* newRoot) = 0;
    virtual bool GetRoot(e3_GUID* out) = 0;

    uint32_t interruptFlags = 0; // e3_INTERRUPT; streams and loaders stop as soon as it isn't 0
    int progressSuspended = 0;   // while above 0, SetProgress does nothing
};

class E3_CONTEXT : public e3_CONTEXT
{
public:
    void DeleteThis() override;
    void SetProgress(int position, int total, uint32_t flags) override;
    void GetProgress(int* position, int* total) override;
    int Message(const e3_MSGINFO* info, const wchar_t* format, ...) override;
    void SetStatusText(int part, const wchar_t* format, ...) override;
    bool SetStopProc(STOPPROC proc, e3_WORD parameter) override;
    bool Interrupt(uint32_t flags) override;
    uint32_t GetValueI(const e3_GUID* root, const char* name, uint32_t value) override;
    bool SetValueI(const e3_GUID* root, const char* name, uint32_t value) override;
    bool GetValueC(const e3_GUID* root, const char* name, char* buffer, int size) override;
    bool SetValueC(const e3_GUID* root, const char* name, const char* value) override;
    float GetValueF(const e3_GUID* root, const char* name, float value) override;
    bool SetValueF(const e3_GUID* root, const char* name, float value) override;
    bool GetValueW(const e3_GUID* root, const char* name, wchar_t* buffer, int size) override;
    bool SetValueW(const e3_GUID* root, const char* name, const wchar_t* value) override;
    bool SetValueB(const e3_GUID* root, const char* name, const void* value, int size) override;
    int GetValueB(const e3_GUID* root, const char* name, void* buffer, int size) override;
    bool DeleteValue(const e3_GUID* root, const char* name) override;
    bool DeleteKey(const e3_GUID* root, const char* name) override;
    int GetValueSizeC(const e3_GUID* root, const char* name) override;
    bool Enter() override;
    bool Leave() override;
    bool CanInterrupt() override;
    bool CanShowPopup() override;
    bool GetStatusText(int part, wchar_t* buffer, int max) override;
    void Restore() override;
    bool SetRoot(const e3_GUID* newRoot) override;
    bool GetRoot(e3_GUID* out) override;

    // What a context with a user interface shows.
    virtual int _START();
    virtual int _END();
    virtual int _PROGRESS(int percent);
    virtual int _STAGE(int part, const wchar_t* text);

    // Moves the text past its level prefix; answers 0 normal, 1 error, 2 warning, 3 info.
    static int PreProcessMsgText(const wchar_t*& text);

protected:
    ~E3_CONTEXT() override = default;

    const e3_GUID* GetGUID(const e3_GUID* wanted) const;

    CCritSec lock;
    STOPPROC stopProc = nullptr;
    e3_WORD stopParameter = 0;
    int lastPercent = -2;
    int progressPosition = 0;
    int progressTotal = 0;
    int depth = 0;
    bool explicitProgress = false;
    e3_GUID root;
    bool hasRoot = false;
};

// Without a user interface: what the service object hands out. Messages reach the one sink of
// E3GCError.h. A module tells an error code by the
// message "EHDEVERROR=" and the number; GetProgress answers it as the position.
class E3_HDCONTEXT : public E3_CONTEXT
{
public:
    int Message(const e3_MSGINFO* info, const wchar_t* format, ...) override;
    void SetStatusText(int part, const wchar_t* format, ...) override;
    bool CanShowPopup() override;
    bool GetStatusText(int part, wchar_t* buffer, int max) override;
    int _PROGRESS(int percent) override;
    using E3_CONTEXT::_STAGE;
    virtual int _STAGE(const wchar_t* text);
};

// Belongs to a dialog; nothing makes one on this platform.
class E3_DLGCONTEXT : public E3_CONTEXT
{
public:
    explicit E3_DLGCONTEXT(_GtkWidget*) {}

    bool CanShowPopup() override;
    int _PROGRESS(int percent) override;
    using E3_CONTEXT::_STAGE;
    virtual int _STAGE(const wchar_t* text);
    using E3_CONTEXT::GetStatusText;
    virtual int GetStatusText(wchar_t* buffer, int max);
    using E3_CONTEXT::Message;
    virtual int Message(uint32_t kind, const wchar_t* text, ...);
};
