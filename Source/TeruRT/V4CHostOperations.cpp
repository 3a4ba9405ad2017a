// The host's operations that the view or the script engine does.
#include "Foundation/E3GCError.h"
#include "Rendering/V4CZQRenderContext.h"
#include "V4CScriptEngine.h"
#include "V4CTeruInstance.h"

namespace
{

constexpr long NOTAVAILABLE = 2;
constexpr void* NONE = nullptr;

} // namespace

// --- The view

void V4CTeruInstance::Render()
{
    Serve([&] {
        if (renderContext)
            renderContext->RenderTimeSlice();
    });
}

void V4CTeruInstance::HandleUpdateDisplay()
{
    Serve([&] {
        if (renderContext)
            renderContext->Update();
    });
}

bool V4CTeruInstance::LoadObject(V4CRuntimeStream* stream, bool add,
                                 V4CConversionSettings* settings)
{
    return LoadObject(nullptr, stream, add, settings);
}

bool V4CTeruInstance::LoadObject(e3_NODE** node, V4CRuntimeStream* stream, bool add,
                                 V4CConversionSettings* settings)
{
    return Serve(false, [&] {
        const Pause pause(*this);
        if (renderContext)
            return stream && renderContext->LoadObject(node, stream, add, settings);
        e3Error("No model can be loaded without a display. Were gtk_init and Init called?");
        return false;
    });
}

unsigned long V4CTeruInstance::GetRendererCount()
{
    return InView(0ul, [&](auto& view) { return view.GetRendererCount(); });
}

long V4CTeruInstance::GetRendererInfo(unsigned long index, V4CRendererInfo& info)
{
    return InView(NOTAVAILABLE, [&](auto& view) { return view.GetRendererInfo(index, info); });
}

long V4CTeruInstance::SetCurrentRenderer(unsigned long index)
{
    return InView(NOTAVAILABLE, [&](auto& view) { return view.SetCurrentRenderer(index); });
}

void V4CTeruInstance::GetCurrentRendererInfo(V4CRendererInfo& info)
{
    Serve([&] {
        if (renderContext)
            renderContext->GetCurrentRendererInfo(info);
    });
}

void V4CTeruInstance::GetDefaultRendererInfo(V4CRendererInfo& info)
{
    Serve([&] {
        if (renderContext)
            renderContext->GetDefaultRendererInfo(info);
    });
}

bool V4CTeruInstance::SupportsTransform2D()
{
    return InView(false, [&](auto& view) { return view.SupportsTransform2D(); });
}

bool V4CTeruInstance::SaveObject(V4CRuntimeStream* stream, V4CConversionSettings* settings)
{
    return InView(false, [&](auto& view) { return stream && view.SaveObject(stream, settings); });
}

bool V4CTeruInstance::ConvertObject(V4CConversionSettings* settings)
{
    return InView(false, [&](auto& view) { return view.ConvertObject(settings); });
}

void V4CTeruInstance::HideViewport(GtkWidget* widget)
{
    Serve([&] {
        if (renderContext)
            renderContext->HideViewport(widget);
    });
}

void V4CTeruInstance::RenderToPixelBuffer(V4CPixelBuffer& buffer)
{
    Serve([&] {
        if (renderContext)
            renderContext->RenderToPixelBuffer(buffer);
    });
}

void V4CTeruInstance::CapturePixelBuffer(V4CPixelBuffer& buffer)
{
    Serve([&] {
        if (renderContext)
            renderContext->CapturePixelBuffer(buffer);
    });
}

void V4CTeruInstance::SetSpriteFromPixelBuffer(char* name, V4CPixelBuffer& buffer)
{
    Serve([&] {
        if (renderContext)
            renderContext->SetSpriteFromPixelBuffer(name, buffer);
    });
}

long V4CTeruInstance::GetNumChildren(void* node)
{
    return InView(NOTAVAILABLE, [&](auto& view) { return view.GetNumChildren(node); });
}

void* V4CTeruInstance::GetNthChild(void* node, long n)
{
    return InView(NONE, [&](auto& view) { return view.GetNthChild(node, n); });
}

void* V4CTeruInstance::GetNodeByName(const char* name)
{
    return InView(NONE, [&](auto& view) { return view.GetNodeByName(name); });
}

void* V4CTeruInstance::GetParent(void* node)
{
    return InView(NONE, [&](auto& view) { return view.GetParent(node); });
}

long V4CTeruInstance::GetNodeParam(void* node, V4ENodeParam param, void* value)
{
    return InView(NOTAVAILABLE, [&](auto& view) { return view.GetNodeParam(node, param, value); });
}

long V4CTeruInstance::SetNodeParam(void* node, V4ENodeParam param, void* value, bool recursive)
{
    return InView(NOTAVAILABLE,
                  [&](auto& view) { return view.SetNodeParam(node, param, value, recursive); });
}

long V4CTeruInstance::SetNodeChangeHandler(V4CNodeChangeHandler handler, void* clientData)
{
    return InView(NOTAVAILABLE,
                  [&](auto& view) { return view.SetNodeChangeHandler(handler, clientData); });
}

void* V4CTeruInstance::GetSelectedNode(long x, long y)
{
    LimitPlaces({&x, &y});
    return InView(NONE, [&](auto& view) { return view.GetSelectedNode(x, y); });
}

bool V4CTeruInstance::ZoomToNode(void* node)
{
    return InView(false, [&](auto& view) { return view.ZoomToNode(node); });
}

long V4CTeruInstance::GetNumChildrenFiltered(void* node, V4ENodeFilter filter)
{
    return InView(NOTAVAILABLE,
                  [&](auto& view) { return view.GetNumChildrenFiltered(node, filter); });
}

void* V4CTeruInstance::GetNthChildFiltered(void* node, long n, V4ENodeFilter filter)
{
    return InView(NONE, [&](auto& view) { return view.GetNthChildFiltered(node, n, filter); });
}

void* V4CTeruInstance::GetSceneRoot()
{
    return InView(NONE, [&](auto& view) { return view.GetSceneRoot(); });
}

bool V4CTeruInstance::IsNodeTypeOf(void* node, V4ENodeFilter filter)
{
    return InView(false, [&](auto& view) { return view.IsNodeTypeOf(node, filter); });
}

long V4CTeruInstance::GetNumNodes()
{
    return InView(0l, [&](auto& view) { return view.GetNumNodes(); });
}

void* V4CTeruInstance::GetNthNode(long index)
{
    return InView(NONE, [&](auto& view) { return view.GetNthNode(index); });
}

// --- Scripts

long V4CTeruInstance::EvalJS(const wchar_t* script)
{
    return InScripts(1l,
                     [&](auto& engine) { return script ? engine.EvalJS(V4CString(script)) : 0; });
}

long V4CTeruInstance::EvalJS(const char* script)
{
    return InScripts(1l, [&](auto& engine) { return engine.EvalJS(V4CString::fromHost(script)); });
}

bool V4CTeruInstance::RunScript(V4CRuntimeStream* stream, bool reset, long timeout)
{
    return InScripts(false, [&](auto& engine) { return engine.RunScript(stream, reset, timeout); });
}

void V4CTeruInstance::ResetScriptEngine()
{
    Serve([&] {
        if (scriptEngine)
            scriptEngine->Reset();
    });
}

bool V4CTeruInstance::EnableDefaultNavigation()
{
    return InScripts(false, [](auto& engine) { return engine.EnableDefaultNavigation(); });
}

bool V4CTeruInstance::RunStockScript(V4EStockScriptID script, bool reset, long timeout)
{
    return InScripts(false,
                     [&](auto& engine) { return engine.RunStockScript(script, reset, timeout); });
}

V4CRuntimeScriptVariant* V4CTeruInstance::GetGlobalScriptContext()
{
    return InScripts(static_cast<V4CRuntimeScriptVariant*>(nullptr),
                     [](auto& engine) { return engine.GetGlobalScriptContext(); });
}

bool V4CTeruInstance::ExternGet(const QxCore::Variant& object, const char* name,
                                QxCore::Variant& value)
{
    return InScripts(false, [&](auto& engine) { return engine.ExternGet(object, name, value); });
}

bool V4CTeruInstance::ExternPut(const QxCore::Variant& object, const char* name,
                                V4CRuntimeScriptVariant* value)
{
    return InScripts(false, [&](auto& engine) { return engine.ExternPut(object, name, value); });
}

bool V4CTeruInstance::ExternConvert(QxCore::Variant& value)
{
    return InScripts(false, [&](auto& engine) { return engine.ExternConvert(value); });
}

bool V4CTeruInstance::ExternCall(V4CRuntimeScriptVariant* thisObject, QxCore::Variant& function,
                                 long argc, V4CRuntimeScriptVariant** argv, QxCore::Variant& result)
{
    return InScripts(false, [&](auto& engine) {
        return engine.ExternCall(thisObject, function, argc, argv, result);
    });
}
