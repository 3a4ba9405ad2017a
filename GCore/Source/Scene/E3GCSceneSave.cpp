// The scene, or a part of it, as a file of any format. The format's module reads the scene itself,
// so the scene is changed into what the module shall see. Each change is an object that undoes it,
// whatever happens on the way.
#include "Animation/E3GCKFtm.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCFileStream.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCMemory.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCExport.h"
#include "Scene/E3GCExportTransform.h"
#include "Scene/E3GCPartList.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCLayer.h"
#include "View/E3GCShadow.h"

#include <algorithm>
#include <memory>
#include <new>
#include <utility>
#include <vector>

namespace
{

// Leaves an item out of a list of the scene.
class LISTGAP
{
public:
    LISTGAP(e3_COLLECTION* list, void* item) : list(list), item(item), place(list->IndexOf(item))
    {
        if (place >= 0)
            list->AtDelete(place);
    }
    LISTGAP(const LISTGAP&) = delete;
    ~LISTGAP()
    {
        if (place >= 0)
            list->AtInsert(std::min(place, list->count), item);
    }

    bool IsOpen() const { return place >= 0; }

private:
    e3_COLLECTION* const list;
    void* const item;
    const int place;
};

// Leaves a node out of the scene, without anybody hearing of it; null: none.
class NODEGAP
{
public:
    NODEGAP(TSCENE3D& scene, e3_NODE* node)
        : listed(scene.nodeList, node), node(listed.IsOpen() ? node : nullptr)
    {
        if (!this->node)
            return;
        (node->previous ? node->previous->next : node->parent->firstChild) = node->next;
        (node->next ? node->next->previous : node->parent->lastChild) = node->previous;
    }
    ~NODEGAP()
    {
        if (!node)
            return;
        e3_NODE*& place = node->previous ? node->previous->next : node->parent->firstChild;
        node->next = place;
        (place ? place->previous : node->parent->lastChild) = node;
        place = node;
    }

private:
    const LISTGAP listed;
    e3_NODE* const node;
};

// The drop shadow belongs to the view. Nor is it made anew from what the module sees.
class SHADOWGAP
{
public:
    explicit SHADOWGAP(TSCENE3D& scene)
        : scene(scene),
          material(scene.materials, scene.dropShadow ? scene.dropShadow->material : nullptr),
          node(scene, scene.dropShadow ? scene.dropShadow->node : nullptr),
          shadow(std::exchange(scene.dropShadow, nullptr))
    {
    }
    ~SHADOWGAP() { scene.dropShadow = shadow; }

private:
    TSCENE3D& scene;
    const LISTGAP material;
    const NODEGAP node;
    e3_SHADOW* const shadow;
};

// The default look belongs to the view: files get the materials' own one.
class OWNLOOK
{
public:
    explicit OWNLOOK(TSCENE3D& scene)
        : scene(scene), isHidden(scene.sceneFlags & SCENE_FLAG_DEFAULTMATERIALS)
    {
        scene.SetDefaultMaterial(false);
    }
    OWNLOOK(const OWNLOOK&) = delete;
    ~OWNLOOK()
    {
        try {
            scene.SetDefaultMaterial(isHidden);
        } catch (const std::bad_alloc&) { // some are shown as they are, until there is memory
        }
    }

private:
    TSCENE3D& scene;
    const bool isHidden;
};

// What a module adds to the scene for itself goes again, also when its memory ends.
class ADDITIONS
{
public:
    explicit ADDITIONS(TSCENE3D& scene) : scene(scene) {}
    ADDITIONS(const ADDITIONS&) = delete;
    ~ADDITIONS()
    {
        while (scene.nodeList->count > nodeCount) {
            auto* const last = static_cast<e3_NODE*>(scene.nodeList->At(scene.nodeList->count - 1));
            last->parent->RemoveChild(last);
        }
        while (scene.materials->count > materialCount)
            scene.DeleteMaterial(
                static_cast<MATERIAL3D*>(scene.materials->At(scene.materials->count - 1)));
        for (const MATERIAL3D* material : e3Each<MATERIAL3D>(scene.materials))
            for (const MATERIALMAP& map : material->maps)
                for (TPicture* picture = map.picture; picture; picture = picture->next)
                    picture->saveRecord = nullptr;
    }

private:
    TSCENE3D& scene;
    const int nodeCount = scene.nodeList->count, materialCount = scene.materials->count;
};

int __MarkToSave(e3_NODE* node, e3_WORD)
{
    node->flags |= e3_FLAG_MARK;
    return 1;
}

// Leaves only some nodes in the scene. Those that lose their parent stand in the scene itself, at
// their place in the world. The nodes' own listeners hear nothing.
class PARTIALSCENE
{
public:
    PARTIALSCENE(TSCENE3D& scene, uint32_t choice);
    PARTIALSCENE(const PARTIALSCENE&) = delete;
    ~PARTIALSCENE();

private:
    explicit PARTIALSCENE(TSCENE3D& scene); // changes nothing yet

    struct NODESAVE {
        explicit NODESAVE(e3_NODE* node)
            : node(node), parent(node->parent), next(node->next), previous(node->previous),
              firstChild(node->firstChild), lastChild(node->lastChild)
        {
        }

        e3_NODE* node;
        e3_NODE *parent, *next, *previous, *firstChild, *lastChild;
        bool isMoved = false; // into the scene itself

        // Of a moved node: those that aren't in use.
        std::unique_ptr<MATRIX3D> matrix;
        e3_PTR<e3_BASECONTROL> controller; // null when it needs no other one
    };

    void Mark(uint32_t choice);
    static void DropOtherChildren(e3_NODE* parent);
    static void PrepareMove(NODESAVE& save);
    static void ExchangePlace(NODESAVE& save);
    void MoveToRoot(NODESAVE& save);
    void OnChanged();

    TSCENE3D& scene;
    std::vector<NODESAVE> saves; // the scene, then its nodes in their order
    std::vector<std::pair<e3_COLLECTION*, std::vector<void*>>> layers; // and all their members
};

PARTIALSCENE::PARTIALSCENE(TSCENE3D& scene) : scene(scene)
{
    saves.reserve(scene.nodeList->count + 1);
    saves.emplace_back(&scene);
    for (e3_NODE* node : e3Each<e3_NODE>(scene.nodeList))
        saves.emplace_back(node);
    for (const e3_LAYER* layer : e3Each<e3_LAYER>(scene.layers)) {
        void** const items = layer->members->items;
        layers.emplace_back(layer->members,
                            std::vector<void*>(items, items + layer->members->count));
    }
}

// From here on the destructor puts everything back, also when memory runs out.
PARTIALSCENE::PARTIALSCENE(TSCENE3D& scene, uint32_t choice) : PARTIALSCENE(scene)
{
    Mark(choice);
    const auto isMarked = [](const void* node) {
        return static_cast<const e3_NODE*>(node)->flags & e3_FLAG_MARK;
    };
    const auto losesParent = [&](const NODESAVE& save) {
        return save.parent && isMarked(save.node) && !isMarked(save.parent);
    };
    for (NODESAVE& save : saves)
        if (losesParent(save))
            PrepareMove(save);
    scene.nodeList->DeleteAll();
    for (const NODESAVE& save : saves) {
        DropOtherChildren(save.node);
        if (isMarked(save.node) && save.node != &scene)
            scene.nodeList->Insert(save.node);
    }
    for (const auto& [members, all] : layers) {
        void** const end = std::copy_if(all.begin(), all.end(), members->items, isMarked);
        members->count = static_cast<int>(end - members->items);
    }
    for (NODESAVE& save : saves)
        if (losesParent(save))
            MoveToRoot(save);
    for (const NODESAVE& save : saves)
        save.node->flags &= ~e3_FLAG_MARK; // modules save the flags, too
    OnChanged();
}

PARTIALSCENE::~PARTIALSCENE()
{
    scene.nodeList->DeleteAll();
    for (NODESAVE& save : saves) {
        e3_NODE* const node = save.node;
        node->parent = save.parent;
        node->next = save.next;
        node->previous = save.previous;
        node->firstChild = save.firstChild;
        node->lastChild = save.lastChild;
        if (save.isMoved)
            ExchangePlace(save);
        node->flags &= ~e3_FLAG_MARK;
        if (node != &scene)
            scene.nodeList->Insert(node);
    }
    for (const auto& [members, all] : layers) {
        std::copy(all.begin(), all.end(), members->items);
        members->count = static_cast<int>(all.size());
    }
    OnChanged();
}

void PARTIALSCENE::Mark(uint32_t choice)
{
    for (const NODESAVE& save : saves)
        save.node->flags &= ~e3_FLAG_MARK;
    scene.flags |= e3_FLAG_MARK;
    if (choice == SAVE_SELECTED) {
        for (e3_NODE* node : e3Each<e3_NODE>(scene.selection))
            node->Enum(e3_ENUM_SELF, __MarkToSave, 0);
        return;
    }
    for (e3_NODE* node : e3Each<e3_NODE>(scene.nodeList))
        if (choice == SAVE_VISIBLE ? !(node->flags & e3_FLAG_HIDDEN) : node->flags & e3_FLAG_ZOOM)
            __MarkToSave(node, 0);
}

// What is saved and what isn't are apart: bones and targets of saved nodes may bring their own.
void PARTIALSCENE::DropOtherChildren(e3_NODE* parent)
{
    e3_NODE* last = nullptr;
    for (e3_NODE *child = std::exchange(parent->firstChild, nullptr), *next; child; child = next) {
        next = child->next;
        if ((child->flags ^ parent->flags) & e3_FLAG_MARK)
            continue;
        child->previous = last;
        (last ? last->next : parent->firstChild) = child;
        last = child;
    }
    if (last)
        last->next = nullptr;
    parent->lastChild = last;
}

// The parent stays where it is now, also when it moves itself.
void PARTIALSCENE::PrepareMove(NODESAVE& save)
{
    MATRIX3D matrix;
    if (save.node->GetWorldMatrix(&matrix, 0) && !matrix.IsIdentity(0))
        save.matrix = std::make_unique<MATRIX3D>(matrix);
    auto* const controller = dynamic_cast<TKeyNode*>(save.node->GetController(e3_PROP_TRANSFORM));
    if (controller && save.parent->GetWorldMatrix(&matrix, 0) && !matrix.IsIdentity(0))
        save.controller = controller->CloneWithoutParent(matrix);
}

void PARTIALSCENE::ExchangePlace(NODESAVE& save)
{
    std::swap(save.node->localMatrix, save.matrix);
    e3_BASECONTROL* const present =
        save.controller ? save.node->GetController(e3_PROP_TRANSFORM) : nullptr;
    if (!present)
        return;
    e3_COLLECTION* const all = save.node->controllers;
    --present->attachments;
    ++save.controller->attachments;
    all->items[all->IndexOf(present)] = save.controller.release();
    save.controller = e3Take(present);
}

void PARTIALSCENE::MoveToRoot(NODESAVE& save)
{
    e3_NODE* const node = save.node;
    ExchangePlace(save);
    save.isMoved = true;
    node->parent = &scene;
    node->previous = nullptr;
    node->next = scene.firstChild;
    (node->next ? node->next->previous : scene.lastChild) = node;
    scene.firstChild = node;
}

void PARTIALSCENE::OnChanged()
{
    for (const NODESAVE& save : saves)
        save.node->boundsValid = false;
    scene.partList->Clear();
    scene.sceneFlags &= ~SCENE_FLAG_VIEWVOLUMEVALID;
    scene.OnStructureChanged();
}

// Repaints wait until the scene is whole again.
class SAVESTATE
{
public:
    SAVESTATE(TSCENE3D& scene, bool option1006) : scene(scene), flags(scene.sceneFlags)
    {
        scene.Lock();
        if (option1006)
            scene.sceneFlags |= SCENE_FLAG_OPTION1006;
    }
    SAVESTATE(const SAVESTATE&) = delete;
    ~SAVESTATE()
    {
        scene.sceneFlags =
            (scene.sceneFlags & ~SCENE_FLAG_OPTION1006) | (flags & SCENE_FLAG_OPTION1006);
        scene.UnLock();
    }

private:
    TSCENE3D& scene;
    const uint32_t flags;
};

bool SaveDEF2D(TSCENE3D* scene, const wchar_t* file, const e3_GUID& format, e3_CONTEXT* context)
{
    if (!file)
        return false;
    e3_BMPEXPORT request;
    RestoreBMPEXPORT(request, scene);
    if (format == IID_FT_JPG)
        request.flags |= e3_BMPEXPORT_JPEG;
    const bool isPainted = SaveBMP(scene, &request, context);
    const e3_PTR<TPicture> picture(request.picture);
    return isPainted && SavePicture(picture, file, format, context, request.quality);
}

// An older file stays until the new one is complete.
bool WriteScene(TSCENE3D& scene, const wchar_t* file, FILETYPE& type, e3_CONTEXT* context)
{
    uint32_t mode = E3_STREAM_FILE | E3_STREAM_WRITE | E3_STREAM_REPLACE;
    if (context && !context->CanShowPopup())
        mode |= E3_STREAM_SILENT;
    const e3_PTR<E3_FILESTREAM> stream(new E3_FILESTREAM(file, static_cast<int>(mode)));
    if (stream->GetStatus())
        return false;
    const NODEGAP clipPlane(scene, scene.clipPlaneNode);
    const TTransform transform(&scene, &type.altType, context);
    const TMatTransform look(&scene, &type.altType, context);

    if (!ExportScene(scene, stream, type, context) || (context && context->interruptFlags))
        return false;
    // A module may have written files of its own only.
    if (stream->GetSize() && !stream->Commit())
        return false;
    EXPORTINFO info{stream.get(), &scene, type.e3_type};
    api->XForEach(SCENE_BROADCAST_SAVED, reinterpret_cast<e3_WORD>(&info), 0);
    return true;
}

bool SaveScene(TSCENE3D* scene, const wchar_t* file, const e3_GUID& format, e3_CONTEXT* context)
{
    if (context)
        context->SetRoot(&format);
    FILETYPE* const type = GetFileINFO(&format, E3_FORMAT_WRITE);
    const uint32_t kind = type ? type->flags & E3_FORMAT_KIND : 0;
    const TWaiting waiting;
    if (kind == E3_FORMAT_PICTURE)
        return SaveDEF2D(scene, file, format, context);
    return (kind == E3_FORMAT_SCENE || kind == E3_FORMAT_MATERIALS) &&
           !(type->flags & E3_FORMAT_STATICTEXT) && type->Load() && type->func &&
           WriteScene(*scene, file, *type, context);
}

} // namespace

bool ExportScene(TSCENE3D& scene, e3_STREAM* stream, FILETYPE& type, e3_CONTEXT* context)
{
    const OWNLOOK look(scene);
    const ADDITIONS additions(scene);
    return type.Func3d(E3_FORMATOP_SAVESCENE, stream, &scene, context);
}

bool TSCENE3D::SaveW(const wchar_t* file, const e3_GUID* format, e3_CONTEXT* context,
                     uint32_t saveFlags)
{
    const uint32_t choice = saveFlags & SAVE_NODES;
    if (!format || (choice == SAVE_SELECTED && !selection->count))
        return false;
    try {
        const SAVESTATE state(*this, saveFlags & SAVE_OPTION1006);
        const SHADOWGAP shadow(*this);
        if (choice == SAVE_ALL)
            return SaveScene(this, file, *format, context);
        const PARTIALSCENE part(*this, choice);
        return SaveScene(this, file, *format, context);
    } catch (const std::bad_alloc&) {
        OnError(E3_OUTOFMEMORY);
        return false;
    }
}

bool TSCENE3D::SaveA(const char* file, const e3_GUID* format, e3_CONTEXT* context,
                     uint32_t saveFlags)
{
    return file && SaveW(e3Wide(file).c_str(), format, context, saveFlags);
}

bool TSCENE3D::SaveEx(e3_STREAM*, const e3_GUID*, e3_CONTEXT* context, uint32_t)
{
    if (context)
        context->Message(nullptr, L"TSCENE3D::SaveEx not implementd yet");
    return false;
}
