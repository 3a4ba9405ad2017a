// The scene's materials: which are used, which are equal, and their default look. Item 0 is the
// default material, which nobody may delete.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCTreeWalk.h"
#include "Images/E3GCPicture.h"
#include "Images/E3GCSprite.h"
#include "Math/E3GCMatrix3d.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <string>
#include <unordered_set>
#include <vector>

namespace
{

// Calls function(node, object) for what the scene shows. Scripts may have taken nodes out of its
// nodeList, but not out of the tree.
template<typename Function> void ForRenderables(TSCENE3D* scene, Function function)
{
    WalkTree(scene, [&](e3_NODE* node) {
        if (auto* object = static_cast<e3_RENDERABLE*>(node->CastObject(e3_TYPE_RENDERABLE)))
            function(node, object);
        return true;
    });
}

// Each text label draws into a material of its own. It stays, and is never shared, whatever it
// looks like before the text comes.
std::unordered_set<const e3_MATERIAL*> MaterialsOfLabels(TSCENE3D* scene)
{
    std::unordered_set<const e3_MATERIAL*> materials;
    WalkTree(scene, [&](e3_NODE* node) {
        if (const auto* const label = static_cast<TSPRITE*>(node->CastObject(e3_TYPE_SPRITE)))
            materials.insert(label->material);
        return true;
    });
    return materials;
}

// What equal materials have in common and is quick to compare.
std::vector<float> MergeKey(const MATERIAL3D* material)
{
    POINT3D colors[4];
    const int ids[] = {e3_PARAM_DIFFUSE, e3_PARAM_AMBIENT, e3_PARAM_SPECULAR, e3_PARAM_EMISSIVE};
    for (int i = 0; i < 4; ++i)
        const_cast<MATERIAL3D*>(material)->GetParam(ids[i], reinterpret_cast<e3_WORD>(&colors[i]),
                                                    e3_VALUE_POINT3D);
    std::vector<float> key;
    for (const POINT3D& color : colors)
        key.insert(key.end(), {color.x, color.y, color.z});
    return key;
}

// Materials that others are compared with.
class LOOKS
{
public:
    void Add(MATERIAL3D* material) { known[MergeKey(material)].push_back(material); }
    MATERIAL3D* FindEqual(const MATERIAL3D* material) const // the first that was added
    {
        const auto alike = known.find(MergeKey(material));
        if (alike != known.end())
            for (MATERIAL3D* each : alike->second)
                if (*each == *material)
                    return each;
        return nullptr;
    }

private:
    std::map<std::vector<float>, std::vector<MATERIAL3D*>> known;
};

} // namespace

MATERIAL3D* TSCENE3D::CreateMaterial(uint32_t materialFlags)
{
    auto* const material = new MATERIAL3D(this);
    if (materialFlags)
        material->flags = materialFlags;
    if (materials->count) {
        float strength = 1;
        material->SetParam(e3_PARAM_SPECULARSTRENGTH, reinterpret_cast<e3_WORD>(&strength),
                           e3_VALUE_FLOAT);
    }
    materials->Insert(material);
    if (sceneFlags & SCENE_FLAG_LOADING && loadingFileName) {
        const std::wstring file = loadingFileName;
        material->textureFolder.Set(file.substr(0, file.find_last_of(L"/\\") + 1).c_str());
    }
    FlushInfoStr();
    Notify(e3_MSG_MATERIALCREATED, reinterpret_cast<e3_WORD>(material));
    return material;
}

bool TSCENE3D::CanDeleteMaterial(e3_MATERIAL* material)
{
    bool isUsed = material == defaultMaterial || MaterialsOfLabels(this).count(material);
    ForRenderables(this, [&](e3_NODE*, e3_RENDERABLE* object) {
        isUsed = isUsed || object->IsMaterialUsed(material, 0);
    });
    return !isUsed;
}

bool TSCENE3D::DeleteMaterial(e3_MATERIAL* material)
{
    if (materials->IndexOf(material) < 0)
        return false;
    Notify(e3_MSG_MATERIALDELETING, reinterpret_cast<e3_WORD>(material));
    materials->DeleteItem(material);
    if (material == clipPlaneMaterial)
        clipPlaneMaterial = nullptr;
    FlushInfoStr();
    Notify(e3_MSG_MATERIALDELETED, reinterpret_cast<e3_WORD>(material));
    material->Release();
    return true;
}

// Materials that the engine made for itself stay, whether something shows them just now or not.
int TSCENE3D::DeleteUnUsedMaterials()
{
    const e3_PTR<e3_COLLECTION> used(GetUsedMaterialsList());
    if (materials->count < 2 || !used)
        return 0;
    auto keep = MaterialsOfLabels(this);
    for (const MATERIAL3D* material : e3Each<MATERIAL3D>(used.get()))
        keep.insert(material);
    int unused = 0;
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials)) {
        const bool isUnused = material != defaultMaterial &&
                              !(material->flags & e3_FLAG_AUXILIARY) && !keep.count(material);
        // A mesh whose faces all have their own can still name one for the whole mesh.
        material->replacement = isUnused ? defaultMaterial : nullptr;
        unused += isUnused;
    }
    if (unused)
        DoMergeMaterials(0);
    return unused;
}

e3_COLLECTION* TSCENE3D::GetUsedMaterialsList()
{
    constexpr uint32_t ALL = 255;
    e3_PTR<e3_COLLECTION> result(e3_COLLECTION::Create());
    const e3_PTR<e3_COLLECTION> ofObject(e3_COLLECTION::Create());
    std::unordered_set<MATERIAL3D*> found;
    ForRenderables(this, [&](e3_NODE* node, e3_RENDERABLE* object) {
        if (node->flags & e3_FLAG_AUXILIARY)
            return;
        object->GetUsedMaterialsList(ofObject.get(), ALL);
        for (MATERIAL3D* material : e3Each<MATERIAL3D>(ofObject.get()))
            if (found.insert(material).second)
                result->Insert(material);
        ofObject->DeleteAll();
    });
    return found.empty() ? nullptr : result.release();
}

// --- Equal materials become one. MATERIAL3D::replacement is what a duplicate gives way to.

int TSCENE3D::CanMergeMaterials()
{
    if (materials->count < 3)
        return 0;
    int duplicates = 0;
    const auto ofLabels = MaterialsOfLabels(this);
    LOOKS different;
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials)) {
        material->replacement = nullptr;
        if (material == defaultMaterial || material->flags & e3_FLAG_AUXILIARY ||
            ofLabels.count(material))
            continue;
        material->replacement = different.FindEqual(material);
        if (material->replacement)
            ++duplicates;
        else
            different.Add(material);
    }
    return duplicates;
}

bool TSCENE3D::DoMergeMaterials(int first)
{
    std::unordered_set<e3_RENDERABLE*> objects; // each tells all its nodes
    ForRenderables(this, [&](e3_NODE*, e3_RENDERABLE* object) {
        if (objects.insert(object).second)
            object->ReplaceMaterials();
    });
    std::vector<MATERIAL3D*> replaced;
    for (int i = first; i < materials->count; ++i)
        if (auto* material = static_cast<MATERIAL3D*>(materials->At(i)); material->replacement)
            replaced.push_back(material);
    for (MATERIAL3D* material : replaced)
        DeleteMaterial(material);
    return true;
}

int TSCENE3D::MergeMaterials()
{
    const int duplicates = CanMergeMaterials();
    if (duplicates)
        DoMergeMaterials(1);
    return duplicates;
}

void TSCENE3D::ShareMaterials(const e3_COLLECTION* known, int first)
{
    const auto ofLabels = MaterialsOfLabels(this);
    const auto canShare = [&](const MATERIAL3D* material) {
        return !(material->flags & e3_FLAG_AUXILIARY) && !ofLabels.count(material);
    };
    LOOKS looks;
    for (int i = known->count; i-- > first;) { // the last of equal ones is the one to use
        auto* const material = static_cast<MATERIAL3D*>(known->items[i]);
        if (canShare(material))
            looks.Add(material);
    }
    bool hasEqual = false;
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials))
        material->replacement = nullptr;
    for (int i = first; i < materials->count; ++i) {
        auto* const material = static_cast<MATERIAL3D*>(materials->At(i));
        if (canShare(material))
            material->replacement = looks.FindEqual(material);
        hasEqual = hasEqual || material->replacement;
    }
    if (defaultMaterial->replacement)
        defaultMaterial = defaultMaterial->replacement;
    if (hasEqual)
        DoMergeMaterials(first);
}

// --- Their look

void TSCENE3D::SetDefaultMaterial(bool on)
{
    bool hasChanged = static_cast<bool>(sceneFlags & SCENE_FLAG_DEFAULTMATERIALS) != on;
    if (hasChanged)
        sceneFlags ^= SCENE_FLAG_DEFAULTMATERIALS;
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials)) {
        if (material->flags & e3_FLAG_AUXILIARY || static_cast<bool>(material->backup) == on)
            continue; // one that came in later has no backup yet
        hasChanged = true;
        if (on) {
            material->Copy(nullptr);
            material->SetDefault();
        } else {
            material->Restore();
            const auto* const picture = static_cast<TPicture*>(material->GetPicture(0));
            if (picture && !picture->handle)
                sceneFlags &= ~SCENE_FLAG_TEXTURESLOADED;
        }
        material->Update(0);
    }
    if (!hasChanged)
        return;
    UpdateMaterialTransparency(nullptr);
    sceneFlags |= SCENE_FLAG_MATERIALSSTALE;
    DoneSmoothGroups();
}

void TSCENE3D::UpdateMaterials()
{
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials))
        material->Update(0);
}

void TSCENE3D::UpdateMaterialTransparency(MATERIAL3D* material)
{
    ForRenderables(this, [&](e3_NODE*, e3_RENDERABLE* object) {
        if (!material || object->IsMaterialUsed(material, 0))
            object->SortFaces();
    });
}

// A sphere for each material, in rows.
void TSCENE3D::CreateMaterialsPreview(e3_CONTEXT* context)
{
    std::vector<MATERIAL3D*> shown;
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials))
        if (material != defaultMaterial && !(material->flags & e3_FLAG_AUXILIARY))
            shown.push_back(material);
    if (shown.empty())
        return;

    constexpr float DISTANCE = 2.4f;
    const int columns = static_cast<int>(std::ceil(std::sqrt(shown.size())));
    for (int i = 0; i < static_cast<int>(shown.size()); ++i) {
        e3_NODE* const node = CreateChild(0, nullptr, "e3_pobj_sphere");
        MATRIX3D place;
        place.SetTranslate(POINT3D(DISTANCE * (i % columns), DISTANCE * (i / columns), 0));
        node->SetMatrix(&place, false);
        wchar_t name[64] = L"";
        shown[i]->GetNameW(name, 64);
        node->SetNameW(name);
        if (!node->object)
            continue;
        // Parameters that the sphere's module gives their meaning.
        constexpr int RADIUS = 32768;
        constexpr std::pair<int, int> SHAPE[] = {{32775, 32}, {32776, 32}, {32870, 1}, {32875, 1}};
        float radius = 1;
        node->object->SetParam(RADIUS, reinterpret_cast<e3_WORD>(&radius), e3_VALUE_FLOAT);
        for (const auto& [id, value] : SHAPE)
            node->object->SetParam(id, value, e3_VALUE_INT);
        if (auto* sphere = static_cast<e3_RENDERABLE*>(node->CastObject(e3_TYPE_RENDERABLE)))
            sphere->SetMaterial(shown[i]);
    }
    UpdateBoundingBox(context);
    gridBox = bounds;
}
