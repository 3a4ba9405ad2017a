// What an instance and its scripts ask of a view, whatever draws it. The operations that the host
// reaches through the instance are described in the public header; here it is the view that exists,
// so none of them answers "not available" for want of one.
#pragma once

#include "include/V4CRuntime.h"
#include "Math/E3GCPoint.h"
#include "V4CInstanceObject.h"
#include "V4CString.h"
#include "Values/QxVariant.h"

class e3_NODE;
class V4CTransientGraphics;
class V4CWqScene;

class V4CRenderContext : public V4CInstanceObject
{
public:
    V4CRenderContext(const V4CRenderContext&) = delete;
    virtual ~V4CRenderContext() = default;

    virtual bool Success() const = 0; // the constructor has got everything
    virtual void Resize(long width, long height) = 0;
    virtual void Update() = 0;          // paints one frame
    virtual void RenderTimeSlice() = 0; // moves what is animated, and paints
    virtual void DirtyViews() = 0;      // the host shall render again

    virtual unsigned long GetRendererCount() = 0;
    virtual long GetRendererInfo(unsigned long index, V4CRendererInfo& info) = 0;
    virtual long SetCurrentRenderer(unsigned long index) = 0;
    virtual void GetCurrentRendererInfo(V4CRendererInfo& info) = 0;
    virtual void GetDefaultRendererInfo(V4CRendererInfo& info) = 0;
    virtual bool SetDriver(const char* id) = 0; // an extension class, such as "Orvane (Z Buffer)"
    virtual bool SupportsTransform2D() = 0;

    virtual long GetParameter(V4EParameterSelector selector, void* value, void* extra) = 0;
    virtual long SetParameter(V4EParameterSelector selector, void* value) = 0;

    // The node, which may be null, receives the top of what was loaded.
    virtual bool LoadObject(e3_NODE** node, V4CRuntimeStream* stream, bool add,
                            V4CConversionSettings* settings) = 0;
    virtual bool SaveObject(V4CRuntimeStream* stream, V4CConversionSettings* settings) = 0;
    virtual bool ConvertObject(V4CConversionSettings* settings) = 0;
    // Loads what the host has under a name.
    virtual bool LoadSceneFromResource(const V4CString& name, bool add);

    virtual int GetWqScene(QxCore::Variant& result) = 0; // 0, or 1 when there is none
    virtual V4CWqScene* GetWqScene() = 0;                // made on first use

    virtual bool SetViewport(GtkWidget* widget, long x, long y, unsigned long width,
                             unsigned long height, double widthInPoints, double heightInPoints,
                             long clipX, long clipY, unsigned long clipWidth,
                             unsigned long clipHeight) = 0;
    virtual void HideViewport(GtkWidget* widget) = 0;
    virtual void RemapMouseCoordinates(long& x, long& y) = 0; // from the host's widget to the view
    virtual void GetViewportSizeInPixels(unsigned long& width, unsigned long& height) = 0;

    virtual void SetCamera(const V4CCameraInfo& info) = 0;
    virtual void GetCamera(V4CCameraInfo& info) = 0;
    virtual void GetSuggestedCamera(V4CCameraInfo& info) = 0; // moves the camera there
    virtual void alignXS(POINT3D& point, POINT3D& normal) = 0;

    virtual void RenderToPixelBuffer(V4CPixelBuffer& buffer) = 0;
    virtual void CapturePixelBuffer(V4CPixelBuffer& buffer) = 0;
    virtual void SetSpriteFromPixelBuffer(char* name, V4CPixelBuffer& buffer) = 0;

    virtual long GetNumChildren(void* node) = 0;
    virtual void* GetNthChild(void* node, long n) = 0;
    virtual void* GetNodeByName(const char* name) = 0;
    virtual void* GetParent(void* node) = 0;
    virtual long GetNodeParam(void* node, V4ENodeParam param, void* value) = 0;
    virtual long SetNodeParam(void* node, V4ENodeParam param, void* value, bool recursive) = 0;
    virtual long SetNodeChangeHandler(V4CNodeChangeHandler handler, void* clientData) = 0;
    virtual void* GetSelectedNode(long x, long y) = 0;
    virtual bool ZoomToNode(void* node) = 0;
    virtual long GetNumChildrenFiltered(void* node, V4ENodeFilter filter) = 0;
    virtual void* GetNthChildFiltered(void* node, long n, V4ENodeFilter filter) = 0;
    virtual void* GetSceneRoot() = 0;
    virtual bool IsNodeTypeOf(void* node, V4ENodeFilter filter) = 0;
    virtual long GetNumNodes() = 0;
    virtual void* GetNthNode(long index) = 0;

    virtual V4CTransientGraphics* GetTransientGraphics() { return nullptr; }

protected:
    using V4CInstanceObject::V4CInstanceObject;
};
