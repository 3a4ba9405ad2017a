// Adding a file to a scene that shows something already. A merge lets the format's module fill an
// empty scene, and puts the old content back in front of the new.
#include "Animation/E3GCControl.h"
#include "common/Meanwhile.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCMemory.h"
#include "Foundation/E3GCPlatform.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Scene/E3GCPartList.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCUndo.h"
#include "View/E3GCLayer.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <new>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

namespace
{

int Count(const e3_COLLECTION* list) { return list ? list->count : 0; }

template<class T> T* Last(e3_COLLECTION* list)
{
    return static_cast<T*>(list->At(list->count - 1));
}

// Room for so many more items, so that inserting them can't fail.
bool ResizeCollection(e3_COLLECTION* list, int more)
{
    const int count = list->count;
    while (more > 0 && list->Insert(nullptr) >= 0)
        --more;
    list->count = count;
    return !more;
}

void DropScene(e3_SCENE* scene, int firstMaterial)
{
    while (scene->firstChild)
        scene->RemoveChild(scene->firstChild);
    while (scene->materials->count > firstMaterial)
        scene->DeleteMaterial(Last<MATERIAL3D>(scene->materials));
}

auto Values(TSCENE3D* scene)
{
    return std::tie(scene->name, scene->info, scene->flags, scene->constantAmbient,
                    scene->constantLight, scene->lightScale, scene->unitScale, scene->value1068,
                    scene->gridBox, scene->time, scene->fileKind, scene->fileType,
                    scene->formatName, scene->loaderNote, scene->driverName, scene->activeViewport);
}

template<class... T> std::tuple<T...> Copy(const std::tuple<T&...>& values) { return values; }

// What else a module may change in a scene while it loads a file into it.
class STATE
{
public:
    explicit STATE(TSCENE3D* scene)
        : scene(scene), values(Copy(Values(scene))), render(new RENDER(scene->render)),
          sceneFlags(scene->sceneFlags), mainRange(scene->mainRange),
          activeRange(scene->activeRange), rangeCount(Count(scene->ranges)),
          layerCount(Count(scene->layers)), viewportCount(scene->viewports->count),
          lightCount(scene->lights->count), hasClipPlane(scene->clipPlaneNode),
          hasShadow(scene->dropShadow)
    {
    }

    // Around the time at which the new nodes and materials go.
    void DropViews()
    {
        while (scene->viewports->count > viewportCount)
            scene->DeleteViewport(Last<e3_VIEWPORT>(scene->viewports), true);
        if (scene->clipPlaneNode && !hasClipPlane)
            scene->DoneClipPlane();
        if (scene->dropShadow && !hasShadow)
            scene->DoneShadow();
    }
    void Restore()
    {
        while (Count(scene->layers) > layerCount)
            scene->DeleteLayer(Last<e3_LAYER>(scene->layers));
        RestoreRanges();
        Values(scene) = values;
        const int references = scene->render->refCount;
        *scene->render = *render;
        scene->render->refCount = references;
        constexpr uint32_t NEWS = SCENE_FLAG_OUTOFMEMORY | SCENE_FLAG_REPAINTPENDING;
        scene->sceneFlags = sceneFlags | (scene->sceneFlags & NEWS);
        if (scene->lights->count != lightCount)
            scene->SetLight(render->lightScheme);
        if (scene->dropShadow)
            scene->UpdateShadowSize();
        if (hasClipPlane && !scene->clipPlaneNode)
            scene->CreateClipPlane(0);
    }

private:
    void RestoreRanges()
    {
        scene->mainRange = mainRange; // nobody can delete it
        if (activeRange && scene->activeRange != activeRange)
            scene->ActivateRange(activeRange);
        while (Count(scene->ranges) > rangeCount)
            scene->DelRange(Last<e3_MAINRANGE>(scene->ranges));
        scene->activeRange = activeRange;
    }

    TSCENE3D* const scene;
    const decltype(Copy(Values(nullptr))) values;
    const e3_PTR<RENDER> render;
    const uint32_t sceneFlags;
    e3_MAINRANGE* const mainRange;
    e3_MAINRANGE* const activeRange;
    const int rangeCount, layerCount, viewportCount, lightCount;
    const bool hasClipPlane, hasShadow;
};

// The content of a scene while a file is merged into it: the module finds the scene empty. However
// the merge ends, this puts the content back in front of what came in; unless the file is kept, it
// takes that out first, and the scene is as it was.
class CONTENT
{
public:
    // Once the lists are exchanged the destructor puts everything back, also when memory runs out.
    CONTENT(TSCENE3D* scene, bool withDefaultMaterial) : CONTENT(scene, withDefaultMaterial ? 0 : 1)
    {
        if (withDefaultMaterial)
            scene->defaultMaterial = scene->CreateMaterial(0);
        else
            scene->materials->Insert(e3Share(scene->defaultMaterial).release());
    }

    ~CONTENT()
    {
        if (!isKept) {
            state.DropViews();
            DropScene(scene, firstMaterial);
        }
        PutBackTree();
        ExchangeLists();
        PutBackNodes();
        PutBackMaterials();
        if (!isKept)
            state.Restore();
        scene->sceneFlags &= ~SCENE_FLAG_VIEWVOLUMEVALID;
        scene->InvalidateBoundingBox();
        scene->OnStructureChanged();
        scene->OnModelChanged();
    }

    void ShareMaterials() { scene->ShareMaterials(materials, firstMaterial); }

    // Lets what came in stay; false when it doesn't fit into memory or can't be recorded.
    bool Keep(bool withUndo)
    {
        isKept = ResizeCollection(nodes, scene->nodeList->count) &&
                 ResizeCollection(materials, scene->materials->count) && (!withUndo || Record());
        return isKept;
    }

private:
    CONTENT(TSCENE3D* scene, int firstMaterial)
        : scene(scene), state(scene), firstMaterial(firstMaterial),
          lastNumber(scene->lastListNumber), held(Hold(scene->nodeList)), nodes(NewList()),
          materials(NewList()), selection(NewList()), ends(new e3_NODE(nullptr)),
          currentNode(std::exchange(scene->currentNode, nullptr))
    {
        ExchangeLists();
        TakeTree();
    }

    static e3_PTR<e3_COLLECTION> NewList()
    {
        e3_PTR<e3_COLLECTION> list(e3_COLLECTION::Create());
        return list ? std::move(list) : throw std::bad_alloc();
    }

    static std::vector<e3_PTR<e3_NODE>> Hold(const e3_COLLECTION* list)
    {
        std::vector<e3_PTR<e3_NODE>> held;
        held.reserve(list->count);
        for (e3_NODE* node : e3Each<e3_NODE>(list))
            held.push_back(e3Share(node));
        return held;
    }

    // The scene's lists and those that are kept here.
    void ExchangeLists()
    {
        nodes.reset(std::exchange(scene->nodeList, nodes.release()));
        materials.reset(std::exchange(scene->materials, materials.release()));
        selection.reset(std::exchange(scene->selection, selection.release()));
    }

    // The old nodes stay children of the scene. They form a ring with a node that stands for the
    // ends of their chain: when one is removed meanwhile, such as a light of the lighting scheme,
    // the others stay linked.
    void TakeTree()
    {
        scene->partList->Clear();
        e3_NODE* const first = std::exchange(scene->firstChild, nullptr);
        e3_NODE* const last = std::exchange(scene->lastChild, nullptr);
        ends->next = first ? first : ends.get();
        ends->previous = last ? last : ends.get();
        ends->next->previous = ends->previous->next = ends;
    }

    void PutBackTree()
    {
        scene->partList->Clear();
        e3_NODE* const first = std::exchange(ends->next, nullptr);
        e3_NODE* const last = std::exchange(ends->previous, nullptr);
        if (first == ends)
            return;
        first->previous = nullptr;
        last->next = scene->firstChild;
        (scene->firstChild ? scene->firstChild->previous : scene->lastChild) = last;
        scene->firstChild = first;
    }

    // An old node that has left the scene meanwhile has no number. One that has come back has a new
    // number, and stands among the new ones.
    void PutBackNodes()
    {
        const auto isGone = [this](void* item) {
            const uint32_t number = static_cast<e3_NODE*>(item)->listNumber;
            return !number || number > lastNumber;
        };
        for (const auto& [own, added] :
             {std::pair(scene->nodeList, nodes.get()), {scene->selection, selection.get()}}) {
            void** const end = std::remove_if(own->items, own->items + own->count, isGone);
            own->count = static_cast<int>(end - own->items);
            for (e3_NODE* node : e3Each<e3_NODE>(added))
                own->Insert(node);
        }
        if (!scene->currentNode && currentNode && currentNode->listNumber)
            scene->currentNode = currentNode;
    }

    // The old default material stands in both lists, with a reference in each.
    void PutBackMaterials()
    {
        scene->defaultMaterial = static_cast<MATERIAL3D*>(scene->materials->At(0));
        for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials)) {
            if (isKept && material != scene->defaultMaterial)
                scene->materials->Insert(material);
            else
                material->Release();
        }
    }

    bool Record()
    {
        auto* const undo = dynamic_cast<e3_UNDOMANAGER*>(scene->GetUndoManager(true));
        if (!undo || undo->GetInterfaceVersion() < e3_UNDOMANAGER::OLDEST)
            return true;
        undo->OpenGroup();
        bool isRecorded = true;
        for (e3_NODE* node : e3Each<e3_NODE>(scene->nodeList))
            isRecorded = isRecorded && undo->AddedNode(node, 0);
        for (int i = firstMaterial; isRecorded && i < scene->materials->count; ++i)
            isRecorded = undo->AddedMaterial(static_cast<MATERIAL3D*>(scene->materials->At(i)));
        undo->CloseGroup(isRecorded ? "e3_SCENE::LoadObject" : nullptr);
        return isRecorded;
    }

    TSCENE3D* const scene;
    STATE state;
    const int firstMaterial;
    const uint32_t lastNumber;
    const std::vector<e3_PTR<e3_NODE>> held; // a module may remove them
    e3_PTR<e3_COLLECTION> nodes;
    e3_PTR<e3_COLLECTION> materials;
    e3_PTR<e3_COLLECTION> selection;
    const e3_PTR<e3_NODE> ends;
    e3_NODE* const currentNode;
    bool isKept = false;
};

// The scene while a module loads into it. What it allocates there meanwhile lasts as long as this.
class LOADING
{
public:
    explicit LOADING(TSCENE3D* scene)
        : scene(scene), arena(std::exchange(scene->arena, e3_MEM::Create())),
          wasLoading(scene->sceneFlags & SCENE_FLAG_LOADING), viewAngles(scene->viewAngles),
          floorPlane(scene->floorPlane)
    {
        scene->sceneFlags |= SCENE_FLAG_LOADING;
    }
    ~LOADING()
    {
        if (!wasLoading)
            scene->sceneFlags &= ~SCENE_FLAG_LOADING;
        scene->viewAngles = viewAngles;
        scene->floorPlane = floorPlane;
        if (e3_MEM* const own = std::exchange(scene->arena, arena))
            own->Release();
    }

private:
    TSCENE3D* const scene;
    e3_MEM* const arena;
    const bool wasLoading;
    const POINT3D viewAngles;
    const uint8_t floorPlane;
};

E3RESULT Import(TSCENE3D* scene, e3_STREAM* stream, FILETYPE* type, uint32_t loadFlags,
                e3_CONTEXT* context)
{
    constexpr std::pair<uint32_t, uint32_t> FLAGS[] = {
        {LOF_NOPOSTPROCESS | LOF_GROUP1 | LOF_GROUP2, CSF_NOPOSTPROCESS},
        {LOF_NOLIGHTS, CSF_NOLIGHTS},
        {LOF_NOCAMERAS, CSF_NOCAMERAS}};
    uint32_t createFlags = CSF_DETECT;
    for (const auto& [load, create] : FLAGS)
        if (loadFlags & load)
            createFlags |= create;
    if (scene->sceneFlags & SCENE_FLAG_QUIET)
        createFlags |= CSF_QUIET;
    CREATESCENESTRUCT info;
    info.context = context;
    const LOADING loading(scene);
    return scene->arena ? TSCENE3D::Create(stream, type, &scene, createFlags, &info)
                        : E3_OUTOFMEMORY;
}

void RemoveControllers(e3_GENERIC* element)
{
    while (element->controllers &&
           element->RemoveController(static_cast<e3_BASECONTROL*>(element->controllers->At(0)))) {
    }
}

// Puts what came in below one new node. The engine's own nodes stay where it looks for them.
e3_NODE* Group(TSCENE3D* scene, uint32_t lastNumber)
{
    std::vector<e3_NODE*> top;
    for (e3_NODE* node = scene->firstChild; node; node = node->next)
        if (node->listNumber > lastNumber && !(node->flags & e3_FLAG_AUXILIARY))
            top.push_back(node);
    e3_NODE* const group = scene->CreateChild(0, nullptr, nullptr);
    for (size_t i = 0; group && i < top.size(); ++i)
        top[i]->SetParent(group);
    return group;
}

// Answers the first node that came in, or the group's, in *loaded. What was there keeps its light
// and its unit, and what came in keeps its size.
E3RESULT Add(TSCENE3D* scene, e3_STREAM* stream, FILETYPE* type, uint32_t loadFlags,
             e3_CONTEXT* context, e3_NODE** loaded)
{
    constexpr uint32_t GROUPS = LOF_GROUP1 | LOF_GROUP2;
    const bool wasEmpty = !scene->GetFirstLoaded(0);
    const POINT3D ambient = scene->constantAmbient, light = scene->constantLight;
    const float unit = scene->unitScale;
    std::optional<CONTENT> content;
    if (loadFlags & LOF_MERGE)
        content.emplace(scene, bool(loadFlags & LOF_NEWDEFAULTMATERIAL));
    const uint32_t lastNumber = scene->lastListNumber;
    const int materialCount = scene->materials->count;

    const E3RESULT result = Import(scene, stream, type, loadFlags, context);
    if (!wasEmpty) {
        scene->constantAmbient = ambient;
        scene->constantLight = light;
    }
    const float scale = unit > 0 && scene->unitScale > 0 ? scene->unitScale / unit : 1;
    if (unit > 0)
        scene->unitScale = unit;
    if (result <= 0)
        return result;
    *loaded = scene->GetFirstLoaded(lastNumber);
    if (loadFlags & LOF_NOANIMATION) {
        for (e3_NODE* node : e3Each<e3_NODE>(scene->nodeList))
            if (node->listNumber > lastNumber)
                RemoveControllers(node);
        for (int i = materialCount; i < scene->materials->count; ++i)
            RemoveControllers(static_cast<MATERIAL3D*>(scene->materials->At(i)));
    }
    const bool needsGroup =
        *loaded && loadFlags & LOF_GROUP2 &&
        (loadFlags & LOF_GROUP1 || scene->GetFirstLoaded((*loaded)->listNumber));
    if (*loaded && (needsGroup || scale != 1)) {
        if (!(*loaded = Group(scene, lastNumber)))
            return E3_OUTOFMEMORY;
        MATRIX3D matrix; // the keys below it stay right
        matrix.SetScale({scale, scale, scale});
        (*loaded)->SetMatrix(&matrix, false);
    }
    if (content && loadFlags & LOF_SHAREMATERIALS)
        content->ShareMaterials();
    if (loadFlags & GROUPS && !(loadFlags & LOF_NOPOSTPROCESS))
        scene->PostProcess(context);
    return !content || content->Keep(loadFlags & LOF_UNDO) ? result : E3_OUTOFMEMORY;
}

} // namespace

e3_NODE* TSCENE3D::LoadObject(e3_STREAM* stream, e3_CONTEXT* caller, uint32_t loadFlags,
                              FILETYPE* type)
{
    const e3_PTR<e3_CONTEXT> context = caller ? e3Share(caller) : e3Take(api->CreateContext(0, 0));
    if (!context)
        return nullptr;
    Enter();
    sceneFlags &= ~SCENE_FLAG_VIEWVOLUMEVALID;
    if (materials->IndexOf(defaultMaterial) < 0) // scripts can take it out
        materials->AtInsert(0, e3Share(defaultMaterial).release());
    e3_NODE* loaded = nullptr;
    E3RESULT result;
    try {
        result = Add(this, stream, type, loadFlags, context, &loaded);
    } catch (const std::bad_alloc&) {
        result = OnError(E3_OUTOFMEMORY);
    }
    Leave();
    if (result > 0)
        return loaded;

    if (loadFlags & LOF_MERGE) {
        constexpr const wchar_t* TEXT = L"An error was occured during loading file, merge canceled";
        const e3_MSGINFO info = {1, 0, hInstance, 0};
        if (caller)
            caller->Message(&info, TEXT);
        else
            api->MessageEx(&info, TEXT);
    }
    return nullptr;
}

e3_NODE* TSCENE3D::LoadObjectW(const wchar_t* file, e3_CONTEXT* context, uint32_t loadFlags,
                               const e3_GUID*)
{
    wchar_t otherName[E3_MAXPATH];
    if (api->PreprocessFileName(file, otherName, nullptr))
        file = otherName;
    const e3_PTR<e3_STREAM> stream(
        e3_STREAM::CreateW(nullptr, file, E3_STREAM_FILE | E3_STREAM_READ | E3_STREAM_SILENT));
    if (!stream) {
        if (context)
            context->Message(nullptr, L"Open error:%s", file);
        return nullptr;
    }
    const Meanwhile name(loadingFileName, file);
    return LoadObject(stream, context, loadFlags, fileType);
}

e3_NODE* TSCENE3D::LoadObjectA(const char* file, e3_CONTEXT* context, uint32_t loadFlags,
                               const e3_GUID* format)
{
    return LoadObjectW(e3Wide(file).c_str(), context, loadFlags, format);
}

// Without a format, the type is found when the file comes in.
e3_NODE* TSCENE3D::LoadObjectEx(e3_STREAM* stream, e3_CONTEXT* context, uint32_t loadFlags,
                                const e3_GUID* format)
{
    return LoadObject(stream, context, loadFlags, GetFileINFO(format, 0));
}
