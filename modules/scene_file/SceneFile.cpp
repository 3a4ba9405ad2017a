// The system's own file of a saved scene: nothing that a scene holds is lost. This module is also
// the example for whoever adds a format. It needs a function that loads and saves, and a
// description by which the engine finds it.
//
// After the mark come two chunks. References in the scene's chunk are numbers of objects, so the
// class names of all objects stand in front of it, and a reader makes the objects before it loads
// them.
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
};

// --- Saving

bool Save(e3_STREAM* stream, TSCENE3D* scene, e3_CONTEXT* context)
{
    const e3_PTR<e3_STREAM> saved(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_OWNMEMORY));
    if (!saved)
        return false;
    if (context)
        context->SetProgress(0, scene->nodeList->count, 0);
    saved->NewChunk(CHUNK_SCENE);
    const E3RESULT result = scene->Save(saved, context);
    if (!saved->CloseChunk() || result < 0)
        return false;

    std::string names;
    for (e3_REFSOURCE* object : e3Each<e3_REFSOURCE>(saved->GetObjectTable()))
        names.append(object->GetInterfaceName()).push_back(0);
    stream->Write(MARK, MARKSIZE);
    stream->NewChunk(CHUNK_CLASSNAMES);
    stream->Write(names.data(), static_cast<int>(names.size()));
    return stream->CloseChunk() && saved->CopyTo(stream, 0, -1) == saved->GetSize();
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

    stream->SetObjectTable(e3_PTR<e3_COLLECTION>(e3_COLLECTION::Create(32, 16)).get());
    for (size_t place = 0; place < names.size(); place += strlen(&names[place]) + 1) {
        if (!stream->Grant(1, OBJECTSIZE))
            return false;
        stream->GetObjectTable()->Insert(MakeObject(&names[place], scene));
    }
    return true;
}

bool Load(e3_STREAM* stream, TSCENE3D* scene, e3_CONTEXT* context)
{
    char mark[MARKSIZE] = {};
    stream->Read(mark, MARKSIZE);
    if (memcmp(mark, MARK, MARKSIZE))
        return false;
    e3_VIEWPORT* const shown = scene->activeViewport;
    E3RESULT result = E3_FAILED;
    if (LoadObjects(stream, scene)) {
        if (stream->OpenChunk(nullptr) == CHUNK_SCENE)
            result = scene->Load(stream, context);
        stream->CloseChunk();
    }
    stream->SetObjectTable(nullptr);
    if (shown) // in a window, unlike the views of the file
        scene->ActivateViewport(shown);
    return result > 0;
}

e3_WORD Call(e3_WORD operation, e3_WORD p1, e3_WORD p2, e3_WORD p3)
{
    auto* const stream = reinterpret_cast<e3_STREAM*>(p1);
    auto* const scene = reinterpret_cast<TSCENE3D*>(p2);
    auto* const context = reinterpret_cast<e3_CONTEXT*>(p3);
    switch (operation) {
    case E3_FORMATOP_LOADSCENE:
        return Load(stream, scene, context);
    case E3_FORMATOP_SAVESCENE:
        return Save(stream, scene, context);
    default: // those that it has no use for
        return 0;
    }
}

e3_FILETYPE Describe()
{
    e3_FILETYPE type;
    type.flags = E3_FORMAT_SCENE | E3_FORMAT_READ | E3_FORMAT_WRITE;
    type.extensions = const_cast<wchar_t*>(L"scene");
    type.name = const_cast<wchar_t*>(L"Saved scene");
    type.signature = "#signature { \"saved scene\" }";
    type.func = Call;
    type.e3_type = IID_FT_SCENE;
    return type;
}

} // namespace

const E3MODULE e3_module = {.formats = {Describe()}, .startFlags = E3DLL_ONDEMAND};
