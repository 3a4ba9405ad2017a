// What a scene does after somebody has added nodes, objects or materials: it adopts and finishes
// them, mends the tree, and the first time makes itself ready to be seen.
#include "Scene/E3GCScenePostProcess.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCLanguage.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCTreeWalk.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"

#include <string>
#include <unordered_set>
#include <vector>

void e3PostProcess(e3_NODE* node, e3_CONTEXT* context)
{
    const e3_PTR<e3_OBJECT> object = e3Share<e3_OBJECT>(node->object);
    if (object && !object->postProcessed) {
        object->scene = node->scene;
        object->PostProcess(node, context);
        object->postProcessed = 1;
    }
    node->postProcessed = 1;
}

namespace
{

// What was wrong in a tree, and the texts that tell it.
enum DEFECT : uint32_t {
    DEFECT_OWNPARENT = 1,
    DEFECT_OUTSIDE = 2, // the parent isn't in the scene
    DEFECT_CIRCLE = 4,
};
constexpr std::pair<DEFECT, int> DEFECTTEXTS[] = {
    {DEFECT_OWNPARENT, 4}, {DEFECT_OUTSIDE, 5}, {DEFECT_CIRCLE, 6}};

int __PostProcessProc(e3_NODE* node, e3_WORD context)
{
    e3PostProcess(node, reinterpret_cast<e3_CONTEXT*>(context));
    return 1;
}

// A node without a parent is in the lists all the same, and would come into them twice. What the
// walk over the tree couldn't reach is finished here.
void MoveToTop(TSCENE3D* scene, e3_NODE* node, e3_CONTEXT* context)
{
    if (!node->parent)
        WalkTree(node, [&](e3_NODE* each) {
            scene->nodeList->DeleteItem(each);
            scene->selection->DeleteItem(each);
            each->listNumber = 0;
            return true;
        });
    node->SetParent(scene);
    node->Enum(e3_ENUM_SELF, __PostProcessProc, reinterpret_cast<e3_WORD>(context));
}

// Finds the scene above each node, and remembers the nodes from which it did.
class ANCESTRY
{
public:
    explicit ANCESTRY(TSCENE3D* scene) : scene(scene) { known.reserve(scene->nodeList->count); }

    bool LeadsToScene(e3_NODE* node)
    {
        std::vector<e3_NODE*> path;
        const size_t longest = scene->nodeList->count;
        for (; node && node != scene && !known.contains(node); node = node->parent) {
            if (path.size() > longest)
                return false;
            path.push_back(node);
        }
        if (node)
            known.insert(path.begin(), path.end());
        return node;
    }

private:
    TSCENE3D* const scene;
    std::unordered_set<e3_NODE*> known;
};

void PrepareFirstView(TSCENE3D* scene, e3_CONTEXT* context)
{
    if (scene->Animatable())
        scene->SetTime(scene->GetTime(), 1);
    scene->UpdateBoundingBox(context);
    if (scene->gridBox.IsEmpty())
        scene->UpdateGridBBox(nullptr);
    const uint32_t switches = scene->render->switches;
    if (switches & RENDER_SWITCH_CLIPPLANE)
        scene->CreateClipPlane(0);
    if (switches & RENDER_SWITCH_DROPSHADOW && !scene->dropShadow)
        scene->CreateShadow();
}

} // namespace

void TSCENE3D::CheckHierarchy(e3_CONTEXT* context)
{
    const std::vector<void*> nodes(nodeList->items, nodeList->items + nodeList->count);
    ANCESTRY ancestry(this);
    uint32_t defects = 0;
    for (void* item : nodes) {
        auto* const node = static_cast<e3_NODE*>(item);
        e3_NODE* const above = node->parent;
        if (above == this)
            continue;
        if (above == node)
            defects |= DEFECT_OWNPARENT;
        else if (!above || above->scene != this || !above->listNumber)
            defects |= DEFECT_OWNPARENT | DEFECT_OUTSIDE;
        else if (!ancestry.LeadsToScene(above))
            defects |= DEFECT_CIRCLE;
        else
            continue;
        MoveToTop(this, node, context);
    }
    if (!context || !defects)
        return;
    std::wstring text = Lstr(3);
    for (const auto& [defect, id] : DEFECTTEXTS)
        if (defects & defect)
            text += Lstr(id);
    context->Message(nullptr, L"%s", text.c_str());
}

void TSCENE3D::PostProcess(e3_CONTEXT* context)
{
    constexpr uint32_t HASNEWMATERIALS = 2;
    constexpr uint32_t ADOPTED = 0x200;
    StopAllBKTasks();
    pointCount = faceCount = lineCount = 0;
    uint32_t changes = 0;
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials)) {
        if (material->postProcessed)
            continue;
        material->scene = this;
        material->Update(ADOPTED);
        material->postProcessed = 1;
        changes = HASNEWMATERIALS;
    }
    if (driver &&
        (sceneFlags & SCENE_FLAG_TEXTURESLOADED || render->switches & RENDER_SWITCH_TEXTURES))
        LoadTextures(context, false);
    Enum(0, __PostProcessProc, reinterpret_cast<e3_WORD>(context));
    CheckHierarchy(context);
    if (context)
        context->SetProgress(-1, -1, 0);
    if (render->switches & RENDER_SWITCH_DEFAULTMATERIALS)
        SetDefaultMaterial(true);

    if (sceneFlags & SCENE_FLAG_POSTPROCESSED) {
        if (api)
            api->XForEach(SCENE_BROADCAST_POSTPROCESSED, reinterpret_cast<e3_WORD>(this), changes);
    } else {
        PrepareFirstView(this, context);
        sceneFlags |= SCENE_FLAG_POSTPROCESSED;
    }
    MakeInfoStr(context);
}
