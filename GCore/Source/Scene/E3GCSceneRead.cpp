// The road of a model file into a scene: the module of its format fills the scene, and what came in
// is finished for viewing.
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCFileFormat.h"
#include "Foundation/E3GCFileStream.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCMemory.h"
#include "Foundation/E3GCPlatform.h"
#include "Foundation/E3GCPlugin.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"

#include <string>

namespace
{

constexpr int LOADING = 54, PREPARING = 55, LOADEDIN = 56; // texts

FILETYPE* Detect(e3_STREAM* stream, FILETYPE* hint)
{
    FTINFO query;
    query.hint = hint;
    query.flags = FTINFO_READCONTENT | FTINFO_TRYNAME | FTINFO_CHECKCAPABILITY;
    return e3GetFileFormat(stream, &query);
}

TSCENE3D* MakeScene(e3_STREAM* stream, uint32_t createFlags, CREATESCENESTRUCT* info)
{
    auto* const scene = static_cast<TSCENE3D*>(e3_SCENE::Create(info));
    if (!scene)
        return nullptr;
    if (createFlags & CSF_QUIET)
        scene->sceneFlags |= SCENE_FLAG_QUIET;
    if (createFlags & CSF_SCENEFLAG800)
        scene->sceneFlags |= SCENE_FLAG_NOSUBDIVISION;
    if (createFlags & CSF_SCENEFLAG100000)
        scene->sceneFlags |= SCENE_FLAG_OPTION1006;
    if (info && info->sceneParam303)
        scene->SetParam(e3_PARAM_SOURCETEXT, reinterpret_cast<e3_WORD>(info->sceneParam303),
                        e3_VALUE_STRINGW);
    scene->callerText = info ? info->callerText : nullptr;
    scene->fileSize = stream->GetSize();
    long fileTime = 0;
    stream->GetFileTime(fileTime);
    scene->fileTime = static_cast<uint32_t>(fileTime);
    scene->fileName.Set(stream->_GetFileName());
    return scene;
}

// One import into a scene, which may hold something already.
class IMPORT
{
public:
    IMPORT(e3_STREAM* stream, TSCENE3D* scene, e3_CONTEXT* context, uint32_t flags)
        : stream(stream), scene(scene), context(context), flags(flags),
          lastNode(scene->lastListNumber), materialCount(scene->materials->count),
          start(stream->GetPos())
    {
    }

    // Where the module of the type fails, those of other types that take such a name are tried.
    // Answers the type that the file turned out to have.
    FILETYPE* Run(FILETYPE* type)
    {
        stream->Seek(start, e3_SEEK_START);
        if (type && Try(type))
            return type;
        FILETYPE* const other = TryOthers(type);
        return other ? other : type;
    }

    bool HasNodes() const { return scene->GetFirstLoaded(lastNode); }

    E3RESULT GetResult(const FILETYPE* type) const
    {
        if (context->interruptFlags)
            return SCENE_RESULT_INTERRUPTED;
        if (isRefused)
            return SCENE_RESULT_REFUSED;
        const bool isForMaterials = type && (type->flags & E3_FORMAT_KIND) == E3_FORMAT_MATERIALS;
        return HasNodes() || (isForMaterials && scene->materials->count > materialCount)
                   ? 1
                   : E3RESULT(SCENE_RESULT_NOTHING);
    }

    // The nodes stay.
    void DropObjects(e3_TYPE type)
    {
        for (e3_NODE* node : e3Each<e3_NODE>(scene->nodeList))
            if (node->listNumber > lastNode && node->CastObject(type))
                node->SetObject(nullptr);
    }

private:
    // Whether there is nothing left to try.
    bool Try(FILETYPE* type)
    {
        isRefused =
            flags & CSF_PREPARE && type->Func3d(E3_FORMATOP_BEGINSCENE, stream, scene, context);
        return isRefused || type->Func3d(E3_FORMATOP_LOADSCENE, stream, scene, context) ||
               HasNodes() || context->interruptFlags;
    }

    FILETYPE* TryOthers(const FILETYPE* failed)
    {
        const std::wstring path = stream->_GetFileName() ? stream->_GetFileName() : L"";
        const wchar_t *name = nullptr, *extension = nullptr;
        if (path.empty() || !SplitNameEx(path.c_str(), &name, &extension))
            return nullptr;
        for (FILETYPE* type : e3Each<FILETYPE>(api->fileTypes)) {
            if (type == failed || !(type->flags & E3_FORMAT_READ) ||
                (type->flags & E3_FORMAT_KIND) != E3_FORMAT_SCENE ||
                !type->IsFileOfThisType(name, extension))
                continue;
            if (stream->IsTypeOf("E3_FILESTREAM")) // a module may have closed it
                static_cast<E3_FILESTREAM*>(stream)->_OPENFILE();
            stream->Seek(0, e3_SEEK_START);
            if (Try(type))
                return HasNodes() ? type : nullptr;
        }
        return nullptr;
    }

    e3_STREAM* const stream;
    TSCENE3D* const scene;
    e3_CONTEXT* const context;
    const uint32_t flags;    // CREATESCENE_FLAG
    const uint32_t lastNode; // listNumber; materialCount is the number before the import, too
    const int materialCount;
    const int start;
    bool isRefused = false;
};

// A module that is only needed while files come in may go now.
void EndImport(TSCENE3D* scene)
{
    FILETYPE* const type = scene->fileType;
    if (type && type->plugin && type->func &&
        type->Func3d(E3_FORMATOP_ENDSCENE, nullptr, scene, nullptr))
        type->plugin->UnLoad();
}

} // namespace

e3_NODE* TSCENE3D::GetFirstLoaded(uint32_t after)
{
    e3_NODE* first = nullptr;
    for (int i = nodeList->count; i-- > 0;) {
        auto* const node = static_cast<e3_NODE*>(nodeList->items[i]);
        if (node->listNumber <= after)
            break;
        if (!(node->flags & e3_FLAG_AUXILIARY))
            first = node;
    }
    return first;
}

int TSCENE3D::Create(e3_STREAM* stream, FILETYPE* type, TSCENE3D** target, uint32_t createFlags,
                     CREATESCENESTRUCT* info)
{
    const e3_PTR<e3_CONTEXT> context =
        info && info->context ? e3Share(info->context) : e3Take(api->CreateContext(0, 0));
    if (!context)
        return E3_OUTOFMEMORY;
    stream->SetContext(nullptr);
    stream->SetContext(e3Share(context.get()).release());
    const bool isQuiet = createFlags & CSF_QUIET;
    if (!isQuiet)
        context->SetStatusText(0, L"");
    const int start = stream->GetPos();
    if (!type || createFlags & CSF_DETECT)
        type = Detect(stream, type);
    stream->Seek(start, e3_SEEK_START);
    const uint32_t startTime = e3GetTickCount();
    const TWaiting waiting;

    const bool isNew = !*target;
    if (isNew && !(*target = MakeScene(stream, createFlags, info)))
        return E3_OUTOFMEMORY;
    TSCENE3D* const scene = *target;
    context->SetStatusText(-1, L"%s", Lstr(LOADING));
    const bool isFirstFile = !scene->fileType;
    if (isFirstFile)
        scene->fileType = type; // its module may look

    IMPORT import(stream, scene, context, createFlags);
    type = import.Run(type);
    scene->callerText = nullptr;
    context->SetProgress(-1, -1, 0);
    const E3RESULT result = import.GetResult(type);
    // What has come in when somebody stops a load is worth seeing, but nothing to add to a scene.
    if (result < 0 && !(isNew && import.HasNodes())) {
        if (isNew) {
            scene->Release();
            *target = nullptr;
        }
        if (result != SCENE_RESULT_INTERRUPTED)
            context->SetStatusText(-1, L"");
        return result;
    }

    if (isFirstFile)
        scene->fileType = type;
    if (!scene->formatName.Length() && type)
        scene->formatName.Set(type->name);
    if (createFlags & CSF_NOCAMERAS)
        import.DropObjects(e3_TYPE_CAMERA);
    if (createFlags & CSF_NOLIGHTS)
        import.DropObjects(e3_TYPE_LIGHT);
    if (type && type->e3_type != IID_FT_SCENE) // which has kept the colours of its nodes
        scene->SetWireColor(scene->colors[SCENE_COLOR_WIREFRAME]);
    if (!(createFlags & CSF_NOPOSTPROCESS)) {
        if (!isQuiet) {
            context->SetStatusText(-1, L"%s", Lstr(PREPARING));
            api->XForEach(SCENE_BROADCAST_LOADED, reinterpret_cast<e3_WORD>(scene), !isNew);
        }
        scene->PostProcess(context);
    }
    wchar_t text[256] = L"";
    Lsprintf(text, LOADEDIN, static_cast<int>(e3GetTickCount() - startTime));
    context->SetStatusText(0, L"%s", text);
    EndImport(scene);
    if (isNew)
        scene->SetLight(scene->render->lightScheme);
    return 1;
}
