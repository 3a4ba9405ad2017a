#include "Scripting/Modules/V4CWqCollection.h"

#include "Animation/E3GCControl.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCGuid.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCTreeWalk.h"
#include "Scripting/Modules/V4CWqMainAnimation.h"
#include "Scripting/Modules/V4CWqMaterial.h"
#include "Scripting/Modules/V4CWqNode3.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"

using namespace QxCore;

V4CWqClass& V4CWqCollection::Class()
{
    using Self = V4CWqCollection;
    static constexpr Member ROWS[] = {
        {"removeAll", 1, "undefined", Calls<&Self::RemoveAll>()},
        {"removeItem", 2, "undefined,what:Node3", Calls<&Self::RemoveItem>(COUNT_BADARGUMENT)},
        {"removeByIndex", 3, "undefined,what:number",
         Calls<&Self::RemoveByIndex>(COUNT_BADARGUMENT)},
        {"getByGUID", 4, "object,guid:string", Calls<&Self::ByGuid>(COUNT_BADARGUMENT)},
        {"getByID", 5, "object,id:number", Calls<&Self::ById>(COUNT_BADARGUMENT)},
        {"getByIndex", 6, "object,index:number", Calls<&Self::ByIndex>(COUNT_BADARGUMENT)},
        {"getByName", 7, "object,name:string", Calls<&Self::ByName>(COUNT_BADARGUMENT)},
        {"count", 0, "number", Reads<&Self::GetCount>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqCollection::V4CWqCollection(V4CTeruInstance* instance, TSCENE3D* scene, Kind kind)
    : V4CWqObject(Class(), instance), scene(scene), kind(kind)
{
}

// --- The entries

e3_COLLECTION* V4CWqCollection::GetEngineList() const
{
    switch (kind) {
    case NODES:
        return scene->nodeList;
    case MATERIALS:
        return scene->materials;
    case ANIMATIONS:
        return scene->ranges;
    default:
        return nullptr;
    }
}

// The nodes of one kind; each is in one list at most.
void V4CWqCollection::Pick() const
{
    if (!scene || !std::exchange(isStale, false))
        return;
    ++changes;
    picked.clear();
    for (e3_NODE* node : e3Each<e3_NODE>(scene->nodeList)) {
        // A modifier shows a mesh, too.
        const bool isMesh = node->CastObject(e3_TYPE_MESH) || node->CastObject(e3_TYPE_MODIFIER);
        const bool isLight = !isMesh && node->CastObject(e3_TYPE_LIGHT);
        if (kind == MESHES   ? isMesh
            : kind == LIGHTS ? isLight
                             : !isMesh && !isLight && node->CastObject(e3_TYPE_CAMERA))
            picked.push_back(node);
    }
}

int V4CWqCollection::GetCount() const
{
    if (IsPicked()) {
        Pick();
        return static_cast<int>(picked.size());
    }
    const e3_COLLECTION* const list = GetEngineList();
    return list ? list->count : 0;
}

e3_EXTENSION* V4CWqCollection::At(int index) const
{
    if (IsPicked())
        return picked[index];
    void* const entry = GetEngineList()->At(index);
    return kind == ANIMATIONS ? static_cast<e3_EXTENSION*>(static_cast<e3_MAINRANGE*>(entry))
                              : static_cast<e3_GENERIC*>(entry);
}

V4CWqCollection::Found V4CWqCollection::Show(e3_EXTENSION* entry) const
{
    V4CTeruInstance* const instance = GetInstance();
    if (!entry)
        return OK;
    if (kind == ANIMATIONS)
        return Found(V4CNew<V4CWqMainAnimation>(instance, static_cast<e3_MAINRANGE*>(entry)).get());
    if (kind == MATERIALS)
        return Found(V4CNew<V4CWqMaterial>(instance, static_cast<e3_MATERIAL*>(entry)).get());
    return Found(V4CWqNode3::GetLiveObjectForNode(static_cast<e3_NODE*>(entry), instance));
}

// --- Searching

// Answers the last entry that has the wanted value.
template<class Value, class Read>
V4CWqCollection::Found V4CWqCollection::FindLast(SearchTable& table, unsigned valueChanges,
                                                 const Value& wanted, Read read) const
{
    const int last = GetCount() - 1;
    if (kind > NODES)
        ++changes; // nothing tells those of materials and animations
    const int back = table.Find({treeChanges, changes}, valueChanges, last + 1, wanted,
                                [&](int place) -> std::optional<Value> {
                                    e3_EXTENSION* const entry = At(last - place);
                                    return entry ? std::optional(read(entry)) : std::nullopt;
                                });
    return back <= last ? Show(At(last - back)) : Found(OK);
}

V4CWqCollection::Found V4CWqCollection::ByIndex(double number)
{
    const int index = Variant(number).getInteger();
    if (IsIndexValid(index))
        return Show(At(index));
    return IsMissing() ? OK : ERR_BADARGUMENT;
}

V4CWqCollection::Found V4CWqCollection::ByName(String name)
{
    const std::wstring wanted = reinterpret_cast<const wchar_t*>(name.encodeUtf32());
    return FindLast(names, nameChanges, std::wstring_view(wanted), [&](e3_EXTENSION* entry) {
        const e3_STRING& own = kind == ANIMATIONS ? static_cast<e3_MAINRANGE*>(entry)->name
                                                  : static_cast<e3_GENERIC*>(entry)->name;
        return std::wstring_view(own.GetBuffer() ? own.GetBuffer() : L"");
    });
}

V4CWqCollection::Found V4CWqCollection::ById(double number)
{
    if (kind == ANIMATIONS)
        return OK;
    const uint32_t id = Variant(number).getInteger();
    return FindLast(ids, V4CWqSceneObject::idChanges, id,
                    [](e3_EXTENSION* entry) { return static_cast<e3_GENERIC*>(entry)->objectId; });
}

V4CWqCollection::Found V4CWqCollection::ByGuid(String text)
{
    e3_GUID wanted{};
    wanted.FromStr(text.encode(nullptr));
    for (int index = 0; index < GetCount(); ++index) {
        e3_EXTENSION* const entry = At(index);
        e3_GUID guid{};
        if (entry &&
            entry->GetParam(e3_PARAM_GUID, reinterpret_cast<e3_WORD>(&guid), e3_VALUE_GUID) &&
            guid.Compare(wanted))
            return Show(entry);
    }
    return OK;
}

// --- Shortening

namespace
{

// A material or clip that has left the engine's list, and with it the reference that the list had.
// The scene still shows it, so it ends with the scene.
class Removed final : public e3_REFTARGET
{
public:
    explicit Removed(e3_EXTENSION* entry) : entry(entry) {}

    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return "removed by a script"; }
    int OnNotify(e3_REFSOURCE*, uint32_t message, e3_WORD) override
    {
        if (message == e3_MSG_DESTROYED)
            Release();
        return 0;
    }

private:
    const e3_PTR<e3_EXTENSION> entry;
};

} // namespace

void V4CWqCollection::Remove(int index)
{
    ++changes;
    if (IsPicked()) {
        picked.erase(picked.begin() + index);
        return;
    }
    V4CTeruInstance* const instance = GetInstance();
    if (kind != NODES)
        scene->AddRefTarget(new Removed(At(index)));
    else if (V4CWqScene* const owner = instance ? instance->GetWqScene() : nullptr)
        owner->FillCollections(); // the others keep the node
    GetEngineList()->AtDelete(index);
}

void V4CWqCollection::Repaint() const
{
    V4CTeruInstance* const instance = GetInstance();
    if (V4CWqScene* const owner = instance ? instance->GetWqScene() : nullptr)
        owner->UpdateScreen(SCREEN_ALL);
}

void V4CWqCollection::RemoveAll(Rest)
{
    for (int index = GetCount() - 1; index >= 0; --index)
        Remove(index);
    Repaint();
}

ErrorCode V4CWqCollection::RemoveByIndex(double number)
{
    const int index = Variant(number).getInteger();
    if (!IsIndexValid(index))
        return IsMissing() ? OK : ERR_BADARGUMENT;
    Remove(index);
    Repaint();
    return OK;
}

// Picked nodes come back at once: they are looked out anew.
ErrorCode V4CWqCollection::RemoveItem(V4CWqNode3* object)
{
    e3_NODE* const node = object->GetNode();
    if (!node)
        return ERR_BADARGUMENT;
    if (e3_COLLECTION* const list = GetEngineList(); list && kind == NODES) {
        ++changes;
        if (const int index = node->FindInList(); index >= 0)
            list->AtDelete(index);
    }
    V4CTeruInstance* const instance = GetInstance();
    if (V4CWqScene* const owner = instance ? instance->GetWqScene() : nullptr)
        owner->UpdateCollections();
    Repaint();
    return OK;
}
