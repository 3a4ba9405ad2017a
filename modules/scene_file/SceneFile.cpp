// The system's own file of a saved scene: nothing that a scene holds is lost. This module is also
// the example for whoever adds a format. It needs a function that loads and saves, and a
// description by which the engine finds it.
//
// After the mark come chunks. References in the scene's chunk are numbers of objects, so the class
// names of all objects stand in front of it, and a reader makes the objects before it loads them.
#include "Foundation/E3GCModule.h"
#include "GCore.h"

#include <cstring>
#include <string>
#include <vector>

namespace
{

constexpr char MARK[] = "saved scene\n";
constexpr int MARKSIZE = sizeof MARK - 1;

enum : uint16_t {
    CHUNK_CLASSNAMES = 0x1001, // each with its terminator
    CHUNK_SCENE = 0x1002,
    CHUNK_LOOK = 0x1003,
};

// What the scene's chunk leaves out of its look, in words.
template<class Move> void MoveLook(TSCENE3D& scene, Move move)
{
    move(&scene.render->switches, 1);
    move(&scene.render->transparencyFactor, 1);
    move(&scene.render->lightIconScale, 1);
    move(scene.colors, SCENE_COLOR_COUNT);
    move(&scene.gridBox, 6);
    move(&scene.lightScale, 1);
    move(&scene.time, 1);
}

// --- Saving

bool Save(const E3FORMATROW&, e3_STREAM* stream, TSCENE3D* scene, e3_CONTEXT* context)
{
    const e3_PTR<e3_STREAM> saved(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_OWNMEMORY));
    if (!saved)
        return false;
    if (context)
        context->SetProgress(0, scene->nodeList->count, 0);
    const bool withLook = !context || context->GetValueI(nullptr, "viewports", 1);
    saved->NewChunk(CHUNK_SCENE);
    const E3RESULT result = scene->SaveAll(saved, context, withLook);
    if (!saved->CloseChunk() || result < 0)
        return false;

    std::string names;
    for (e3_REFSOURCE* object : e3Each<e3_REFSOURCE>(saved->GetObjectTable()))
        names.append(object->GetInterfaceName()).push_back(0);
    stream->Write(MARK, MARKSIZE);
    stream->NewChunk(CHUNK_CLASSNAMES);
    stream->Write(names.data(), static_cast<int>(names.size()));
    stream->CloseChunk();
    if (withLook) {
        stream->NewChunk(CHUNK_LOOK);
        MoveLook(*scene,
                 [&](const void* words, int count) { stream->_WriteData(words, count, 4); });
        stream->CloseChunk();
    }
    return saved->CopyTo(stream, 0, -1) == saved->GetSize();
}

// --- Loading

// Null for an unknown class: its place stays empty.
e3_REFSOURCE* MakeObject(const char* className, TSCENE3D* scene)
{
    const e3_PTR<e3_EXTENSION> made(api->CreateExtension(className));
    if (auto* const element = dynamic_cast<e3_GENERIC*>(made.get()))
        element->SetScene(scene);
    return e3Share(dynamic_cast<e3_REFSOURCE*>(made.get())).release();
}

// Makes the objects that the scene's chunk refers to, and gives them to the stream. False when the
// file asks for more than it can fill.
bool LoadObjects(e3_STREAM* stream, TSCENE3D* scene)
{
    constexpr uint64_t OBJECTSIZE = 1024; // about
    int size = 0;
    std::string names;
    if (stream->OpenChunk(&size) == CHUNK_CLASSNAMES) {
        names.resize(size);
        stream->Read(names.data(), size);
    }
    stream->CloseChunk();

    const e3_PTR<e3_COLLECTION> table(e3_COLLECTION::Create());
    stream->SetObjectTable(table);
    for (size_t place = 0; place < names.size(); place += strlen(&names[place]) + 1) {
        if (!table || !stream->Grant(1, OBJECTSIZE))
            return false;
        table->Insert(MakeObject(&names[place], scene));
    }
    return table;
}

// A scene that the file is added to keeps its own look.
void LoadLook(e3_STREAM* stream, TSCENE3D& scene)
{
    if (!(scene.sceneFlags & SCENE_FLAG_LOADING))
        MoveLook(scene, [&](void* words, int count) { stream->_ReadData(words, count, 4); });
}

bool Load(const E3FORMATROW&, e3_STREAM* stream, TSCENE3D* scene, e3_CONTEXT* context)
{
    char mark[MARKSIZE] = {};
    stream->Read(mark, MARKSIZE);
    if (memcmp(mark, MARK, MARKSIZE))
        return false;
    e3_VIEWPORT* const shown = scene->activeViewport;
    E3RESULT result = E3_FAILED;
    if (LoadObjects(stream, scene)) {
        int chunk = stream->OpenChunk(nullptr);
        if (chunk == CHUNK_LOOK) {
            LoadLook(stream, *scene);
            stream->CloseChunk();
            chunk = stream->OpenChunk(nullptr);
        }
        if (chunk == CHUNK_SCENE)
            result = scene->Load(stream, context);
        stream->CloseChunk();
    }
    stream->SetObjectTable(nullptr);
    if (shown) // in a window, unlike the views of the file
        scene->ActivateViewport(shown);
    return result > 0;
}

constexpr E3FORMATROW FORMATS[] = {
    {IID_FT_SCENE, L"Saved scene", L"scene", "#signature { \"saved scene\" }", E3_FORMAT_WRITE}};

} // namespace

const E3MODULE e3_module = {.formats = e3DescribeFormats<TSCENE3D, FORMATS, Load, Save>(),
                            .startFlags = E3DLL_ONDEMAND};
