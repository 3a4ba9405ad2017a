// The scene as an object: how it is made and ends, the lock of its repaints, and its statistics.
#include "Scene/E3GCScene.h"

#include "Animation/E3GCControl.h"
#include "Animation/E3GCModifier.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCMemory.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCTreeWalk.h"
#include "Images/E3GCPicture.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCPartList.h"
#include "Scene/E3GCRender.h"
#include "View/E3GCDriver.h"
#include "View/E3GCLayer.h"
#include "View/E3GCRenderQueue.h"
#include "View/E3GCShadow.h"
#include "View/E3GCViewport.h"

#include <cstring>
#include <new>
#include <string>

namespace
{

// "1 234 567"
std::wstring Grouped(int number)
{
    std::wstring text = std::to_wstring(number);
    for (int i = static_cast<int>(text.size()) - 3; i > 0; i -= 3)
        text.insert(i, L" ");
    return text;
}

// A line of the statistics; empty when the language has no such text.
template<typename... Arguments> std::wstring Line(int id, Arguments... arguments)
{
    wchar_t text[256] = L"";
    Lsprintf(text, id, arguments...);
    return text;
}

int CountUses(e3_OBJECT* user, const e3_OBJECT* wanted, int depth)
{
    constexpr int DEEPEST = 100; // a file can make a modifier its own source
    int count = user == wanted;
    if (depth < DEEPEST && user->IsTypeOf(e3_TYPE_MODIFIER)) {
        auto* const modifier = static_cast<e3_MODIFIER*>(user);
        for (int i = 0; i < modifier->GetNumberOfSources(); ++i)
            if (e3_OBJECT* const source = modifier->GetSource(i))
                count += CountUses(source, wanted, depth + 1);
    }
    return count;
}

} // namespace

e3_SCENE* e3_SCENE::Create(CREATESCENESTRUCT* info) { return new (std::nothrow) TSCENE3D(info); }

e3_SCENE::e3_SCENE() : e3_NODE(nullptr) {}

e3_SCENE::~e3_SCENE() = default;

TSCENE3D::TSCENE3D(CREATESCENESTRUCT* info) : partList(new e3_PARTLIST(*this))
{
    scene = this;
    render = info && info->render ? e3Share(info->render) : e3Take(new RENDER(nullptr));
    colors = render->colors;
    viewAngles = {render->viewAngle1, render->viewAngle2, 0};
    sortQueue = e3_COLLECTION::Create(128, 128);
    lightCache = e3_COLLECTION::Create();
    lights = e3_COLLECTION::Create();
    nodeList = e3_COLLECTION::Create();
    materials = e3_COLLECTION::Create();
    selection = e3_COLLECTION::Create();
    viewports = e3_COLLECTION::Create();
    for (const e3_COLLECTION* const list :
         {sortQueue, lightCache, lights, nodeList, materials, selection, viewports})
        if (!list)
            throw std::bad_alloc();
    InitMemory();
    defaultMaterial = CreateMaterial(0);
}

// Whoever hears of something's end here may still ask the scene, so lists go only when what they
// held has gone.
TSCENE3D::~TSCENE3D()
{
    Notify(e3_MSG_SCENEDESTROYED, 0);
    if (dropShadow)
        DoneShadow();
    renderQueue.clear();
    StopAllBKTasks();
    if (clipPlaneNode) {
        StoreClipPlanePosition();
        clipPlaneNode = nullptr;
    }
    UpdateXSection();
    if (crossSectionMaterial)
        crossSectionMaterial->Release();
    CloseUndoManager();

    if (api && !(sceneFlags & SCENE_FLAG_QUIET))
        api->XForEach(SCENE_BROADCAST_DESTROYED, reinterpret_cast<e3_WORD>(this), 0);
    if (fileType && fileType->func)
        fileType->Func3d(E3_FORMATOP_SCENEDESTROYED, nullptr, this, nullptr);
    sortQueue->Release();

    for (e3_VIEWPORT* viewport : e3Each<e3_VIEWPORT>(viewports)) {
        if (viewport->driver) {
            driver = viewport->driver;
            LoadTexturesToDriver(false, nullptr);
            driver->OnReleased(DRIVER_RELEASED_SCENE, this);
            driver->Attach(driver->widget, nullptr, 0, 0);
        }
        viewport->Release();
    }
    viewports->Release();
    viewports = nullptr;
    activeViewport = nullptr;
    driver = nullptr;

    nodeList->Release();
    nodeList = nullptr;
    while (firstChild)
        RemoveChild(firstChild);

    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials))
        material->Release();
    materials->Release();
    materials = nullptr;
    RecreateLightCache(false);
    lightCache->Release();
    lightCache = nullptr;
    lights->Release();
    if (ranges) {
        for (e3_MAINRANGE* range : e3Each<e3_MAINRANGE>(ranges))
            range->Release();
        ranges->Release();
        ranges = nullptr;
    }
    selection->Release();
    selection = nullptr;
    while (layers)
        DeleteLayer(static_cast<e3_LAYER*>(layers->At(0)));
    for (e3_COLLECTION* list : {pictures, spriteNodes, widgetNodes})
        if (list)
            list->Release();
    arena->Release();
}

void TSCENE3D::DeleteThis() { delete this; }

const char* TSCENE3D::GetInterfaceName() { return "e3_scene"; }

bool TSCENE3D::IsTypeOf(const char* name)
{
    return strcmp(name, "e3_scene") == 0 || e3_NODE::IsTypeOf(name);
}

e3_TYPE TSCENE3D::GetType() { return e3_TYPE_SCENE; }

bool TSCENE3D::IsTypeOf(e3_TYPE type)
{
    return type == e3_TYPE_SCENE || type == e3_TYPE_NODE || type == e3_TYPE_ANY;
}

e3_OBJECT* TSCENE3D::CreateObject(const char* className)
{
    e3_EXTENSION* const made = api->CreateExtension(className);
    if (!made)
        return nullptr;
    auto* const object = dynamic_cast<e3_OBJECT*>(made);
    if (!object) {
        e3ASSERT(className);
        made->Release();
        return nullptr;
    }
    object->SetScene(this);
    return object;
}

void TSCENE3D::InitMemory()
{
    if (!arena)
        arena = e3_MEM::Create();
}

void* TSCENE3D::Alloc(int size)
{
    if (size <= 0)
        return nullptr;
    InitMemory();
    return arena->GetMem(size);
}

// --- Repaints wait for the end of the outermost lock

void TSCENE3D::Lock() { ++lockCount; }

void TSCENE3D::UnLock()
{
    if (lockCount > 0 && --lockCount == 0 && sceneFlags & SCENE_FLAG_REPAINTPENDING) {
        UpdateScreen(SCREEN_REPAINT, nullptr);
        sceneFlags &= ~SCENE_FLAG_REPAINTPENDING;
    }
}

// All work on a scene runs on the host's thread.
void TSCENE3D::Enter() {}

void TSCENE3D::Leave() {}

// --- Statistics

void TSCENE3D::OnStructureChanged()
{
    ++treeChanges;
    sceneFlags |= SCENE_FLAG_LIGHTSCHANGED | SCENE_FLAG_STRUCTURECHANGED;
    FlushInfoStr();
}

void TSCENE3D::FlushInfoStr()
{
    if (!infoText.Length())
        return;
    infoText.Done();
    Notify(e3_MSG_STATISTICS, 0);
}

void TSCENE3D::MakeInfoStr(e3_CONTEXT* context)
{
    pointCount = faceCount = lineCount = objectCount = 0;
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList)) {
        e3_OBJECT* const shown = node->CastObject(e3_TYPE_RENDERABLE);
        if (!shown || node->flags & e3_FLAG_AUXILIARY || node == clipPlaneNode)
            continue;
        ++objectCount;
        if (auto* mesh = static_cast<TOBJ3D*>(node->CastObject(e3_TYPE_MESH))) {
            pointCount += mesh->pointcount;
            faceCount += mesh->facecount;
            lineCount += mesh->linecount;
        } else {
            auto* const renderable = static_cast<e3_RENDERABLE*>(shown);
            pointCount += renderable->GetNumberOfPoints(context);
            faceCount += renderable->GetNumberOfFaces(context);
        }
    }

    std::wstring text = Line(19, Grouped(fileSize).c_str());
    if (fileKind == 1 || fileKind == 2)
        text += Line(19 + fileKind);
    if (fileType && (fileType->flags & E3_FORMAT_KIND) == E3_FORMAT_SCENE) {
        text += Line(22, objectCount);
        if (const int count = GetNumberOfObjects(e3_TYPE_LIGHT))
            text += Line(23, count);
        text += Line(24, Grouped(materials->count).c_str(), Grouped(pointCount).c_str(),
                     Grouped(faceCount).c_str());
        text += L'\n';
        if (lineCount)
            text += Line(25, lineCount);
    }
    infoText.Set(text.c_str());
}

int TSCENE3D::GetObjectUsage(e3_OBJECT* wanted)
{
    int count = 0;
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList))
        if (node->object)
            count += CountUses(node->object, wanted, 0);
    return count;
}

// --- What belongs to nobody else

void TSCENE3D::SetFileTypeName(const wchar_t* name) { formatName.Set(name); }

void TSCENE3D::OnPostLoad01(const wchar_t* file)
{
    constexpr int SIZE = 32; // until the host tells the real one
    if (file)
        fileName.Set(file);
    CreateViewport(nullptr, SIZE, SIZE, e3_VIEWPORT_MODEL);
}

e3_NODE* TSCENE3D::GetDefaultCamera()
{
    return activeViewport ? activeViewport->cameraNode.get() : nullptr;
}

e3_CONTEXT* TSCENE3D::GetContext(e3_CONTEXT*) { return nullptr; }

int TSCENE3D::NR() { return e3Error("Request feature not realized yet"); }

E3RESULT TSCENE3D::OnError(E3RESULT code)
{
    if (code == E3_OUTOFMEMORY && !(sceneFlags & SCENE_FLAG_OUTOFMEMORY)) {
        sceneFlags |= SCENE_FLAG_OUTOFMEMORY;
        if (api)
            api->OnError(code);
    }
    return code;
}

e3_EXTENSION* TSCENE3D::GetUndoManager(bool create)
{
    constexpr int OLDEST = 4;                 // interface version
    constexpr int CANTMAKE = 83, TOOOLD = 84; // texts
    if (undoManager || !create)
        return undoManager;
    undoManager = e3Take(api->CreateExtension("UNDOMGR"));
    if (!undoManager)
        api->MSGBOX(Lstr(CANTMAKE), 0);
    else if (undoManager->GetInterfaceVersion() < OLDEST)
        api->MSGBOX(Lstr(TOOOLD), 0);
    return undoManager;
}

bool TSCENE3D::CloseUndoManager()
{
    if (!undoManager)
        return false;
    undoManager.reset();
    return true;
}

void TSCENE3D::SetDynamicsUp(_GtkWidget* widget)
{
    if (driver)
        driver->SetDynamicsUp(widget);
}

bool TSCENE3D::DynamicsValid(_GtkWidget* widget) { return driver && driver->DynamicsValid(widget); }

void TSCENE3D::DrawTransientLine(_GtkWidget* widget, const POINT3D& a, const POINT3D& b)
{
    if (driver)
        driver->DrawTransientLine(widget, a, b);
}

// --- Dialogs and windows that X hosts bring themselves

bool TSCENE3D::PickNode(e3_WORD, e3_ENUMPROC) { return false; }

bool TSCENE3D::ReplaceRenderWindow(_GtkWidget*, uint32_t) { return false; }

bool TSCENE3D::__ReloadVideo(bool) { return false; }
