// The calls of the host's callbacks. All texts are copies, since the host may call back.
#include "V4CScriptEngine.h"
#include "V4CTeruInstance.h"

namespace
{

// A text for a call that takes several.
class WideText
{
public:
    explicit WideText(const V4CString& text) : buffer(text.getUniqueWBuffer()) {}
    WideText(const WideText&) = delete;
    ~WideText() { V4CString::releaseUniqueWBuffer(buffer); }

    operator const wchar_t*() const { return buffer; }

private:
    const wchar_t* const buffer;
};

} // namespace

V4CTeruInstance::Pause::Pause(const V4CTeruInstance& instance) : record(instance.record)
{
    if (instance.scriptEngine)
        instance.scriptEngine->SuspendTimeout(true);
}

V4CTeruInstance::Pause::~Pause()
{
    const V4CTeruInstance* const instance = record->instance; // the callback may have ended it
    if (instance && instance->scriptEngine)
        instance->scriptEngine->SuspendTimeout(false);
}

bool V4CTeruInstance::SetCurrentTool(const V4CString& tool)
{
    return !callbacks.onCurrentTool || Ask(callbacks.onCurrentTool, WideText(tool));
}

bool V4CTeruInstance::EnableDisableTool(bool enable, const V4CString& tool)
{
    return !callbacks.onEnableTool || Ask(callbacks.onEnableTool, enable, WideText(tool));
}

void V4CTeruInstance::SendHostScript(const V4CString& script)
{
    if (callbacks.onHostScript)
        Ask(callbacks.onHostScript, WideText(script));
}

void V4CTeruInstance::DefaultPrint(const V4CString& text)
{
    if (callbacks.onPrint)
        Ask(callbacks.onPrint, WideText(text));
}

void V4CTeruInstance::DebugPrint(const V4CString& text)
{
    if (callbacks.onDebugPrint)
        Ask(callbacks.onDebugPrint, WideText(text));
}

V4CRuntimeStream* V4CTeruInstance::GetResourceStream(const V4CString& name)
{
    return callbacks.onResource ? Ask(callbacks.onResource, WideText(name)) : nullptr;
}

bool V4CTeruInstance::AddRemoveMenuItem(bool add, const V4CString& menu, const V4CString& item,
                                        const V4CString& label, const V4CString& type, bool checked)
{
    return !callbacks.onMenuItem || Ask(callbacks.onMenuItem, add, WideText(menu), WideText(item),
                                        WideText(label), WideText(type), checked);
}

bool V4CTeruInstance::SetCustomMenuItemChecked(const V4CString& menu, const V4CString& item,
                                               bool checked)
{
    return !callbacks.onMenuItemChecked ||
           Ask(callbacks.onMenuItemChecked, WideText(menu), WideText(item), checked);
}

bool V4CTeruInstance::AddRemoveCustomToolButton(bool add, const V4CString& bar,
                                                const V4CString& tool, const V4CString& label,
                                                const V4CString& type, long position)
{
    return !callbacks.onToolButton ||
           Ask(callbacks.onToolButton, add, WideText(bar), WideText(tool), WideText(label),
               WideText(type), position);
}

bool V4CTeruInstance::GetMetaKeyState(V4EMetaKey key, bool& down)
{
    if (!callbacks.onMetaKeyState)
        return false;
    down = Ask(callbacks.onMetaKeyState, key);
    return true;
}

void V4CTeruInstance::ParameterChanged(V4EParameterSelector selector)
{
    if (callbacks.onParameter)
        Ask(callbacks.onParameter, selector);
}

bool V4CTeruInstance::ScriptEngineEventNotify(V4EScriptEvent event, void* data)
{
    return callbacks.onScriptEvent && Ask(callbacks.onScriptEvent, event, data);
}

bool V4CTeruInstance::GetPreference(const wchar_t* section, const wchar_t* key,
                                    V4EPreferenceType type, double* real, unsigned long* integer,
                                    const wchar_t* text)
{
    return callbacks.onPreference &&
           Ask(callbacks.onPreference, section, key, type, real, integer, text);
}

void V4CTeruInstance::MeasurePointSelected()
{
    if (callbacks.onMeasurePoint)
        Ask(callbacks.onMeasurePoint);
}

void V4CTeruInstance::MeasureStateChanged(V4EMeasureCommandState state)
{
    if (callbacks.onMeasureState)
        Ask(callbacks.onMeasureState, state);
}

void V4CTeruInstance::SendUpdateEvent(V4EMeasureType type, double value, double x, double y,
                                      double z, double x2, double y2, double z2, bool completed)
{
    if (callbacks.onMeasureUpdate)
        Ask(callbacks.onMeasureUpdate, type, value, x, y, z, x2, y2, z2, completed);
}

bool V4CTeruInstance::QueryMeasureSettings(V4CMeasureSettings* settings)
{
    return callbacks.onMeasureSettings && Ask(callbacks.onMeasureSettings, settings);
}
