// Operations of rooms that aren't built yet, as far as the rooms that are built call them directly.
// A room that comes takes its own away from here; the last one takes the file.
#include "Foundation/E3GCCollection.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCLens.h"
#include "View/E3GCRenderQueue.h"
#include "View/E3GCViewport.h"

// --- Scene: enough for nodes to stand in one

e3_SCENE::e3_SCENE() : e3_NODE(nullptr) {}

e3_SCENE::~e3_SCENE() = default;

TSCENE3D::TSCENE3D(CREATESCENESTRUCT*)
{
    scene = this;
    render = new RENDER(nullptr);
    colors = render->colors;
    nodeList = e3_COLLECTION::Create(32, 16);
    selection = e3_COLLECTION::Create(32, 16);
}

TSCENE3D::~TSCENE3D()
{
    nodeList->Release();
    nodeList = nullptr;
    while (firstChild)
        RemoveChild(firstChild);
    selection->Release();
    render->Release();
}

void TSCENE3D::DeleteThis() { delete this; }

void TSCENE3D::OnStructureChanged()
{
    sceneFlags |= SCENE_FLAG_LIGHTSCHANGED | SCENE_FLAG_STRUCTURECHANGED;
}

void TSCENE3D::OnDeleteNode(e3_NODE*) {}

void TSCENE3D::OnCameraChanged(e3_CAMERA*, e3_NODE*) {}

void TSCENE3D::UpdateXSection() {}

E3RESULT TSCENE3D::AddObjectToRenderQueue(e3_NODE* node, e3_OBJECT* payload, const MATRIX3D* matrix,
                                          int clipResult)
{
    RENDERITEM& item = renderQueue.emplace_back();
    item.node = node;
    item.object = payload;
    if (matrix)
        item.matrix = *matrix;
    item.clipResult = clipResult;
    return 1;
}

RENDER::RENDER(const RENDER*) : colors{} {}

int RENDER::Release()
{
    if (--refCount)
        return refCount;
    delete this;
    return 0;
}

// --- View

e3_VIEWPORT::~e3_VIEWPORT() = default;

void e3_VIEWPORT::DeleteThis() { delete this; }

int CAMERATRANSFORM::Clip(const POINT3D&) { return CLIP_OUTSIDE; }
