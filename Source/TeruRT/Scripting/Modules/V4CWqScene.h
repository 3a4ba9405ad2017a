// The script class "Scene", the global object `scene`: its lists and settings, and what the rest of
// the runtime asks of the scene that scripts see. The render context makes it as soon as there is a
// view.
//
// V4CWqScene.cpp has the class and its properties, V4CWqSceneMethods.cpp what scripts call and the
// operations below, V4CWqSceneHitTest.cpp the hit test.
#pragma once

#include "include/V4CRuntime.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqObject.h"

class e3_CAMERA;
class e3_VIEWPORT;
class MATRIX3D;
class V4CString;
class V4CWqCollection;
class V4CWqColor;
class V4CWqImage;
class V4CWqMainAnimation;
class V4CWqNode3;
class V4CWqRenderOptions;
class V4CWqResource;

const char* V4CGetRenderModeName(int mode); // null for no mode
// The mode of a name, compared exactly; -1 for an unknown one.
int V4CGetRenderMode(const QxCore::String& name);

class V4CWqScene final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Scene";
    static V4CWqClass& Class();

    V4CWqScene(V4CTeruInstance* instance, TSCENE3D* scene);
    ~V4CWqScene() override;

    TSCENE3D* GetScene() const { return scene; } // null once the view has ended

    // Whoever has added or removed nodes calls this, so that the lists know.
    void UpdateCollections();
    void FillCollections();            // now, instead of when somebody reads them
    void UpdateScreen(unsigned flags); // what to refresh in every viewport

    // --- Animation. The first is true when something needs the clock: an animation, whose record
    // it then fills, or a time handler.
    bool GetAnimationInfo(V4CAnimationInfo* info);
    bool SetAnimationCurrentTime(double time); // seconds; false without an active range
    float GetAnimationLength();                // 0 without one

    // --- Lights
    int GetLightCount() const;
    void GetLightingInfo(V4CLightingInfo* info) const;
    void SetLightingScheme(V4ELightingScheme scheme);
    V4ELightingScheme GetLightingScheme() const { return lightingScheme; } // 0 before the first

    // --- View and camera
    float GetRenderFPS();
    void GetDriverName(V4CString& name); // leaves it alone without a driver
    void UpdateCurrentCamera(double widthInPoints, double heightInPoints);
    double GetLastCanvasWidthInPoints() const { return lastCanvasWidth; }
    double GetLastCanvasHeightInPoints() const { return lastCanvasHeight; }
    e3_NODE* GetActiveE3CameraNode(); // these three are null without a view
    e3_CAMERA* GetActiveE3Camera();
    e3_VIEWPORT* GetActiveE3Viewport();
    bool GetCameraPoints(e3_NODE* node, _point3d& eye, _point3d& target, _point3d& up,
                         MATRIX3D* matrix);
    V4CWqNode3* GetCamera(); // the active one as a script object, or null
    QxCore::ErrorCode SetCamera(V4CWqNode3* camera);
    void GetBoundingBox(POINT3D* min, POINT3D* max); // of what can be seen; zeros without anything
    double GetLengthUnits() const;                   // metres in a unit of the model; may be 0

    // --- Background
    QxCore::InterfacePtr<V4CWqColor> GetBackgroundColor() const; // a copy
    int SetBackgroundColor(const QxCore::Array& args);           // a Color or three numbers; a code
    V4CWqImage* GetBackgroundImage() const { return backgroundImage.get(); } // or null
    void SetBackgroundImage(V4CWqImage* image);                              // null: none

    void RemoveClippingPlane(e3_NODE* node);

    // --- What lies under a point of the view. Answers the nearest node that can be hit, and keeps
    // all hits, from near to far, as HitInfo objects, until the next one.
    e3_NODE* HitTest(long x, long y);
    const QxCore::Array& GetHitInfoArray() const { return hits; }

protected:
    bool IsGone() const override { return !scene.get() || V4CWqObject::IsGone(); }

private:
    // --- What scripts read and write
    template<int ID> int GetSwitch() const { return scene->GetParam(ID, 0, e3_VALUE_BOOL) != 0; }
    template<int ID> void SetSwitch(Loose<bool> on)
    {
        scene->SetParam(ID, on.value, e3_VALUE_BOOL);
    }
    template<int ID> float GetNumber() const { return e3GetFloat(scene, ID); }
    template<int ID> void SetNumber(Loose<double> value)
    {
        e3SetFloat(scene, ID, static_cast<float>(value.value));
    }
    template<QxCore::InterfacePtr<V4CWqCollection> V4CWqScene::*LIST>
    QxCore::LiveObject* List() const;
    template<int INDEX> const char* LightSchemeName() const;
    template<int MODE> const char* ModeName() const { return V4CGetRenderModeName(MODE); }
    QxCore::LiveObject* AmbientColor() const;
    QxCore::LiveObject* RenderOptions() const;
    const char* GridMode() const;
    void SetGridMode(QxCore::String name);
    int GridSize() const;
    void SetGridSize(Loose<int> size);
    bool IsGridShown() const;
    void ShowGrid(Loose<bool> on);
    bool AreAxesShown() const { return GetSwitch<SCENE_PARAM_AXIS>(); }
    void ShowAxes(Loose<bool> on);
    bool IsDoubleSided() const { return GetSwitch<SCENE_PARAM_SHOWHIDDEN>(); }
    float LightScaleFactor() const { return scene->GetLightScaleFactor(); }
    void SetLightScaleFactor(double factor);
    const char* LightScheme() const;
    QxCore::ErrorCode SetLightScheme(Loose<QxCore::String> name);
    std::optional<const char*> RenderMode() const;
    void SetRenderMode(QxCore::String name);
    void SetSmoothingAngle(Loose<double> degrees);
    int SmoothingOverride() const { return !GetSwitch<SCENE_PARAM_STOREDNORMALS>(); }
    void SetSmoothingOverride(Loose<bool> on);

    // --- What they call
    QxCore::ErrorCode ActivateAnimation(V4CWqMainAnimation* animation);
    Answer<QxCore::LiveObject*> AddModel(V4CWqResource* resource, std::optional<Loose<bool>> add,
                                         Rest);
    Answer<QxCore::LiveObject*> CreateClippingPlane();
    QxCore::LiveObject* CreateLight(Rest);
    QxCore::LiveObject* CreateSquareMesh(Loose<double> width, Loose<double> height,
                                         std::optional<Loose<QxCore::String>> name);
    QxCore::InterfacePtr<QxCore::LiveObject> ComputeBoundingBox(Rest);
    void ResetAnimation(Rest);

    void SetDefaults();
    BOX3D GetBounds();

    const e3_LINK<TSCENE3D> scene;
    QxCore::InterfacePtr<V4CWqCollection> meshes, lights, cameras, nodes, materials, animations;
    QxCore::InterfacePtr<V4CWqColor> ambientColor;
    QxCore::InterfacePtr<V4CWqRenderOptions> renderOptions;
    QxCore::InterfacePtr<V4CWqImage> backgroundImage;
    QxCore::Array hits;
    double lastCanvasWidth = 0;
    double lastCanvasHeight = 0;
    V4ELightingScheme lightingScheme{};
    int rememberedGridMode = GRID_MODE_SOLID; // that showGrid restores
};
