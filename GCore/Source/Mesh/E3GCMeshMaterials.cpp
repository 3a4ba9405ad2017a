// The materials of a mesh: one for the whole mesh, or one for each face and line.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCPalette.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <unordered_set>

namespace
{

constexpr float TINTAMOUNT = 0.7f; // of selected objects
constexpr float EMISSIVETINTAMOUNT = 0.1f;

// Calls use with each material that the entries refer to, or once with the material that all share.
template<class Use>
void VisitMaterials(e3_MATERIAL* const* entries, uint32_t count, e3_MATERIAL* common,
                    const Use& use)
{
    if (!entries && count && IsMaterialObject(common))
        use(static_cast<MATERIAL3D&>(*common), count);
    for (uint32_t i = 0; entries && i < count; ++i)
        if (IsMaterialObject(entries[i]))
            use(static_cast<MATERIAL3D&>(*entries[i]), 1);
}

uint32_t CountUses(e3_MATERIAL* const* entries, uint32_t count, e3_MATERIAL* common,
                   e3_MATERIAL* wanted, bool isOneEnough)
{
    if (!entries)
        return common == wanted ? count : 0;
    if (isOneEnough)
        return std::find(entries, entries + count, wanted) != entries + count;
    return static_cast<uint32_t>(std::count(entries, entries + count, wanted));
}

} // namespace

void MixColors(POINT3D& color, uint32_t rgb, float t)
{
    color = color * (1 - t) + UnpackColor(rgb) * t;
}

e3_MATERIAL* e3_MESH::GetSceneMaterial() const { return scene ? scene->defaultMaterial : nullptr; }

e3_MATERIAL* TOBJ3D::GetMaterial()
{
    return !faces ? nullptr : facematerials ? GetFaceMaterial(0) : material;
}

E3RESULT TOBJ3D::SetMaterial(e3_MATERIAL* newMaterial)
{
    if (!newMaterial)
        return E3_NOTFOUND;
    if (newMaterial == material && !facematerials && !linematerials)
        return 1;
    DeleteItem(e3_ITEM_FACEMATERIALS);
    DeleteItem(e3_ITEM_LINEMATERIALS);
    for (uint32_t i = 0; rvcolors && i < rvcount; ++i)
        rvcolors[i].material = newMaterial;
    material = newMaterial;
    revision = NewRevision();
    Spoil(e3_CACHE_ONLIGHT | e3_CACHE_MATERIALS);
    SortFaces();
    return 1;
}

int TOBJ3D::ReplaceMaterials()
{
    int count = 1;
    const auto replace = [&count](e3_MATERIAL*& reference) {
        MATERIAL3D* const replacement = IsMaterialObject(reference)
                                            ? static_cast<MATERIAL3D*>(reference)->replacement
                                            : nullptr;
        if (!replacement)
            return;
        reference = replacement;
        ++count;
    };
    replace(material);
    for (const uint16_t id : {e3_ITEM_FACEMATERIALS, e3_ITEM_LINEMATERIALS})
        if (UnShareItem(id, COPY))
            std::ranges::for_each(GetItem(id)->Elements<e3_MATERIAL*>(), replace);
    OnPostReplaceMaterials();
    return count;
}

void TOBJ3D::OnPostReplaceMaterials()
{
    constexpr uint32_t SPOILED =
        e3_CACHE_ONLIGHT | e3_CACHE_RENDERVERTICES | e3_CACHE_MATERIALS | e3_CACHE_TRIANGLENORMALS;
    revision = NewRevision();
    FlushGeometryCache(SPOILED);
    Notify(e3_MSG_MATERIALSREPLACED, 0);
    SortFaces();
}

// Materials keep a count, so that each is looked for in the list only once.
bool TOBJ3D::GetUsedMaterialsList(e3_COLLECTION* list, uint32_t)
{
    if (!facecount && !linecount)
        return false;
    const auto forget = [](MATERIAL3D& used, uint32_t) { used.useCount = 0; };
    const bool wasEmpty = !list->count;
    const auto add = [=](MATERIAL3D& used, uint32_t uses) {
        if (!used.useCount && (wasEmpty || list->IndexOf(&used) < 0))
            list->Insert(&used);
        used.useCount += uses;
    };

    VisitMaterials(linematerials, linecount, material, forget);
    VisitMaterials(facematerials, facecount, material, forget);
    VisitMaterials(linematerials, linecount, material, add);
    VisitMaterials(facematerials, facecount, material, add);
    return true;
}

uint32_t TOBJ3D::IsMaterialUsed(e3_MATERIAL* wanted, uint32_t count)
{
    if (!count && wanted == material) // even if every face has another one
        return 1;
    const uint32_t uses = CountUses(facematerials, facecount, material, wanted, !count);
    if (uses && !count)
        return uses;
    return uses + CountUses(linematerials, linecount, material, wanted, !count);
}

bool TOBJ3D::CheckMaterials(e3_MATERIAL** entries, uint32_t count)
{
    e3_COLLECTION* const all = scene ? scene->materials : nullptr;
    std::unordered_set<const void*> known; // a mesh has few of them
    bool allKnown = true;
    const e3_MATERIAL* last = nullptr; // that was found
    for (e3_MATERIAL*& entry : std::span(entries, count)) {
        if (entry && entry == last)
            continue;
        if (IsMaterialObject(entry) && all && (known.contains(entry) || all->IndexOf(entry) >= 0)) {
            known.insert(entry);
            last = entry;
            continue;
        }
        entry = GetSceneMaterial();
        allKnown = false;
    }
    return allKnown;
}

void TOBJ3D::UpdateMaterialsList()
{
    usedmaterials = nullptr;
    if (!faces)
        return;
    usedmaterials = e3Take(e3_COLLECTION::Create());
    if (!usedmaterials)
        throw std::bad_alloc();
    std::unordered_set<const void*> known;
    const e3_MATERIAL* last = nullptr;
    const uint32_t count = facematerials ? facecount : 1;
    for (uint32_t i = 0; i < count; ++i) {
        e3_MATERIAL* const used = GetFaceMaterial(i);
        if (used && used != last && known.insert(used).second)
            usedmaterials->Insert(used);
        last = used;
    }
}

void TOBJ3D::FixMaterialsForCAD(uint32_t request)
{
    constexpr POINT3D MATERIALVALUES::*COLORS[] = {
        &MATERIALVALUES::ambient,
        &MATERIALVALUES::diffuse,
        &MATERIALVALUES::specular,
        &MATERIALVALUES::emissive,
    };
    for (MATERIAL3D* used : e3Each<MATERIAL3D>(usedmaterials)) {
        for (int k = 0; k < 4; ++k) {
            POINT3D& color = used->*COLORS[k];
            if (!request) {
                color = used->savedColors[k];
                continue;
            }
            used->savedColors[k] = color;
            const RENDER& settings = *scene->render;
            if (request & e3_CACHE_TINTCAD)
                MixColors(color, settings.extraColors[k], settings.extraColorAmounts[k]);
            if (request & e3_CACHE_TINTSELECTED)
                MixColors(color, settings.colors[SCENE_COLOR_TINT],
                          COLORS[k] == &MATERIALVALUES::emissive ? EMISSIVETINTAMOUNT : TINTAMOUNT);
        }
        used->Update(0);
    }
}
