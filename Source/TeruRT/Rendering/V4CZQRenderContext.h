// The view of an instance on the scene engine: the engine scene with its viewport, and the GTK
// child window in the host's widget, into which the render driver paints.
//
// Its operations are in one file each: V4CZQRenderContext.cpp (life, child window and sizes),
// ...Render.cpp (frames, drivers, default lights), ...Camera.cpp, ...Pixels.cpp, ...Nodes.cpp,
// ...Parameters.cpp, ...Loading.cpp, ...Saving.cpp and ...Section.cpp.
#pragma once

#include "common/SearchTable.h"
#include "Foundation/E3CApi.h"
#include "Graph/E3GCPointer.h"
#include "Rendering/V4CRenderContext.h"

#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

class E3_CONTEXT;
class e3_COLLECTION;
class e3_CONTROL;
class e3_MESH;
class e3_VIEWPORT;
class TSCENE3D;
class V4CCADTools;
struct _GdkDrawable;

class V4CZQRenderContext final : public V4CRenderContext
{
public:
    static constexpr char DEFAULTDRIVER[] = "Orvane (Z Buffer)";

    V4CZQRenderContext(V4CTeruInstance* instance, GtkWidget* parent, long x, long y,
                       unsigned long width, unsigned long height, double widthInPoints,
                       double heightInPoints);
    ~V4CZQRenderContext() override;

    bool Success() const override { return engine && scene; }
    void Resize(long width, long height) override;
    void Update() override;
    void RenderTimeSlice() override;
    void DirtyViews() override { viewsDirty = true; }
    unsigned long GetRendererCount() override;
    long GetRendererInfo(unsigned long index, V4CRendererInfo& info) override;
    long SetCurrentRenderer(unsigned long index) override;
    void GetCurrentRendererInfo(V4CRendererInfo& info) override;
    void GetDefaultRendererInfo(V4CRendererInfo& info) override;
    bool SetDriver(const char* id) override;
    bool SupportsTransform2D() override;
    long GetParameter(V4EParameterSelector selector, void* value, void* extra) override;
    long SetParameter(V4EParameterSelector selector, void* value) override;
    bool LoadObject(e3_NODE** node, V4CRuntimeStream* stream, bool add,
                    V4CConversionSettings* settings) override;
    bool SaveObject(V4CRuntimeStream* stream, V4CConversionSettings* settings) override;
    bool ConvertObject(V4CConversionSettings* settings) override;
    int GetWqScene(QxCore::Variant& result) override;
    V4CWqScene* GetWqScene() override;
    bool SetViewport(GtkWidget* widget, long x, long y, unsigned long width, unsigned long height,
                     double newWidthInPoints, double newHeightInPoints, long newClipX,
                     long newClipY, unsigned long newClipWidth,
                     unsigned long newClipHeight) override;
    void HideViewport(GtkWidget* widget) override;
    void RemapMouseCoordinates(long& x, long& y) override;
    void GetViewportSizeInPixels(unsigned long& width, unsigned long& height) override;
    void SetCamera(const V4CCameraInfo& info) override;
    void GetCamera(V4CCameraInfo& info) override;
    void GetSuggestedCamera(V4CCameraInfo& info) override;
    void alignXS(POINT3D& point, POINT3D& normal) override;
    void RenderToPixelBuffer(V4CPixelBuffer& buffer) override;
    void CapturePixelBuffer(V4CPixelBuffer& buffer) override;
    void SetSpriteFromPixelBuffer(char* name, V4CPixelBuffer& buffer) override;
    long GetNumChildren(void* node) override;
    void* GetNthChild(void* node, long n) override;
    void* GetNodeByName(const char* name) override;
    void* GetParent(void* node) override;
    long GetNodeParam(void* node, V4ENodeParam param, void* value) override;
    long SetNodeParam(void* node, V4ENodeParam param, void* value, bool recursive) override;
    long SetNodeChangeHandler(V4CNodeChangeHandler handler, void* clientData) override;
    void* GetSelectedNode(long x, long y) override;
    bool ZoomToNode(void* node) override;
    long GetNumChildrenFiltered(void* node, V4ENodeFilter filter) override;
    void* GetNthChildFiltered(void* node, long n, V4ENodeFilter filter) override;
    void* GetSceneRoot() override;
    bool IsNodeTypeOf(void* node, V4ENodeFilter filter) override;
    long GetNumNodes() override;
    void* GetNthNode(long index) override;
    V4CTransientGraphics* GetTransientGraphics() override { return transientGraphics.get(); }

    TSCENE3D* GetScene() const { return scene; }
    e3_VIEWPORT* GetViewport() const { return viewport; }
    void GetViewportSizeInPoints(double& width, double& height) const;

    // The script object of the scene. Somebody who changes the tree behind its back tells it with
    // V4CWqScene::UpdateCollections.
    void InvalidateWqScene();

    V4EUnits GetUnitsFromFile(); // V4E_UNITS_NONE when the model doesn't know

    // --- Frames and default lights
    bool Visible() const; // also while a picture is taken of it
    void Render();
    void ActivateForRendering(bool on); // attaches the requested driver, or detaches it
    void PrepareLightsAndMaterials();
    void AddDefaultLights();
    void AddInfiniteLight(POINT3D direction, float grey);
    void RemoveDefaultLights();
    e3_COLLECTION* GetDefaultLightCollection(); // nodes, a reference each; made on first use

    // --- Drivers
    e3_COLLECTION* GetDriverCollection(); // char* ids, with a reference for the caller, or null
    bool FindValidRenderer(const char* id, V4CRendererInfo& info);
    bool IsValidDriver(const char* id);
    void SetRequestedDriver(const char* id);
    void RetireDriver();
    void ManageBackgroundImage(); // hands the Scene object's picture to the driver
    void QualifyRenderers();
    bool RendererQualified(const char* id);

    // --- Nodes
    bool FilterNode(void* node, V4ENodeFilter filter); // by kind, and without what tools draw
    bool AnyFilteredChildren(e3_NODE* node, V4ENodeFilter filter); // the node, what follows, below
    long GetNumberOfRootNodes(); // the scene's own children, in the order of its list of nodes
    e3_NODE* GetRootNodeAt(long index);
    long GetMeshParam(e3_MESH* mesh, V4ENodeParam param, void* value);

    // --- After a model has come
    void AddAnimationRootNode(V4CConversionSettings* settings);
    void PostProcessScene();
    void CreateTMControllers();
    void UpdateTMControllers();
    static e3_CONTROL* TransformOf(e3_NODE* node);    // its controller, or null
    static void MoveUnkeyedController(e3_NODE& node); // to where the node has been put
    static bool IsMovedByBones(const e3_NODE& node);  // a skin, which must not move by itself, too

    // --- The cross-section, as the host's record
    void GetCrossSection(V4CCrossSectionInfo& info) const;
    void SetCrossSection(const V4CCrossSectionInfo& info); // its box is only for reading
    void FaceCrossSection();                               // the camera looks straight at it
    void updateXS(); // applies the settings, and tells the host

    // --- The child window
    GtkWidget* CreatePlatformWindow(GtkWidget* parent, long x, long y, unsigned long width,
                                    unsigned long height); // null without a display
    void CloseWindow(); // for good: the host has given the instance up
    void MoveViewport(GtkWidget* parent, long x, long y, unsigned long width, unsigned long height);
    void UpdateSceneViewSize();
    static _GdkDrawable* Gdk_Window(GtkWidget* widget, int kind); // kind 1: what a layout scrolls

private:
    void GetNodeCamera(V4CCameraInfo& info); // of the record's node, if it has one
    void SwitchProjection();
    void ShowToolToggle(int shown); // as V4E_PARAMETER_TOOLTOGGLE says
    void PlaceToolToggle(const int (&place)[2]);
    void ShowAll();              // moves the camera to where it sees the whole model
    void FitZoom(e3_NODE& node); // of an orthographic camera, so that it shows the node
    bool ConvertAnimation(V4CCADTools& tools, e3_CONTEXT* operation,
                          const V4CConversionSettings& settings);

    // The other constructor begins with this one, so that the destructor ends what it has made when
    // memory ends.
    explicit V4CZQRenderContext(V4CTeruInstance* instance);

    void PlaceChild();      // where the visible part of the view lies in the host's widget
    bool HasWindow() const; // the child is in some window, even if that is hidden
    void OpenChild();       // it has got its X window
    void LeaveChild();      // and will lose it
    void ForgetChild();     // GTK is destroying it
    void SetHostWidget(GtkWidget* widget);
    void NameMouseWindow(); // for the host: the window that lies under the mouse
    bool IsHidden() const;
    void PaintFrame();
    bool CanPaint();
    void SetWindow(bool on, float offsetX, float offsetY, float scale); // the part that is shown
    static bool GetPluginPath(V4CString& folder);                       // false without one
    // Null stands for the scene; without a filter it is every child.
    const std::vector<e3_NODE*>& ChildrenOf(void* node, std::optional<V4ENodeFilter> filter);
    void MeasureSectionBox();
    void PlaceSection(); // where the settings want it

    // Loads, saves and converts. The host's stream may call back: one inside another is refused,
    // and so is one without a scene. An exception ends it with false, too.
    template<class Body> bool WorkOnModel(Body body)
    {
        if (isWorking || !Success())
            return false;
        isWorking = true;
        bool isDone = false;
        try {
            isDone = body();
        } catch (...) {
        }
        isWorking = false;
        return isDone;
    }

    e3_API* engine = nullptr; // one start of the engine, stopped by the destructor
    e3_PTR<TSCENE3D> scene;
    e3_PTR<e3_VIEWPORT> viewport;
    e3_PTR<E3_CONTEXT> context;
    e3_LINK<e3_NODE> cameraNode;
    e3_PTR<e3_COLLECTION> drivers;
    e3_PTR<e3_COLLECTION> defaultLights;
    V4CWqScene* scriptScene = nullptr; // one reference
    std::unique_ptr<V4CTransientGraphics> transientGraphics;

    // Hosts ask for one child after the other by its number, and each time how many there are.
    // These are the answers, by parent and filter, until a tree changes.
    std::map<std::pair<e3_NODE*, std::optional<V4ENodeFilter>>, std::vector<e3_NODE*>> children;
    unsigned childrenChanges = 0; // treeChanges
    SearchTable names;            // of all nodes

    bool viewsDirty = false;
    bool isPainting = false;  // then Render does nothing
    bool isCapturing = false; // a picture is taken: the driver works without a visible window
    bool isWorking = false;   // on the model

    V4CCrossSectionInfo crossSection; // as the host has set it; its box stays empty
    POINT3D sectionBoxMin{0, 0, 0};   // of the scene when the section was switched on
    POINT3D sectionBoxMax{0, 0, 0};

    long viewX = 0, viewY = 0;                       // in the host's widget
    unsigned long renderWidth = 0, renderHeight = 0; // in pixels; the clip's size while clipped
    unsigned long fullWidth = 0, fullHeight = 0;
    long clipX = 0, clipY = 0;                   // the part of the full view that can be seen
    unsigned long clipWidth = 0, clipHeight = 0; // 0: all of it
    double widthInPoints = 0, heightInPoints = 0;

    GtkWidget* childWindow = nullptr; // null once GTK has destroyed it
    GtkWidget* hostWidget = nullptr;  // around the child; null once it has ended
    GtkWidget* ownToplevel = nullptr; // around the child while the host has given no widget

    bool isActive = false; // a driver is attached
    char requestedDriver[256] = {};
};
