// A node in files, and copies of it.
#include "Animation/E3GCControl.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCTreeWalk.h"
#include "Scene/E3GCScene.h"

namespace
{

enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_CHILD = 0x1001,
    CHUNK_OBJECT = 0x1002,
    CHUNK_LOCALMATRIX = 0x1003,
    CHUNK_EXTRAMATRIX = 0x1004,
    CHUNK_RESTMATRIX = 0x1005,
    CHUNK_WIRECOLOR = 0x1006,
    CHUNK_OPACITY = 0x1007,
    CHUNK_DRAWBIAS = 0x1008,
    CHUNK_RENDERMODE = 0x1009,
};

constexpr uint32_t WHITE = 0xFFFFFF; // the wire colour of a record without one

void WriteLongChunk(e3_STREAM* stream, uint16_t id, uint32_t value, uint32_t unwritten)
{
    if (value == unwritten)
        return;
    stream->NewChunk(id);
    stream->WriteLong(value);
    stream->CloseChunk();
}

} // namespace

// The stream writes a child or an object the first time that it is referred to, so branches lie
// inside each other. It refuses a tree that is nested deeper than a reader would follow.
E3RESULT e3_NODE::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    if (context) {
        int position = 0, total = 0;
        context->GetProgress(&position, &total);
        context->SetProgress(position + 1, total, 0);
    }
    stream->NewChunk(CHUNK_BASE);
    E3RESULT result = e3_GENERIC::Save(stream, context);
    stream->CloseChunk();
    for (e3_NODE* child = firstChild; child && result >= 0; child = child->next) {
        if (!(child->flags & e3_FLAG_NOTSAVED))
            result = stream->Put(child, context, CHUNK_CHILD);
    }
    if (object && result >= 0)
        result = stream->Put(object, context, CHUNK_OBJECT);
    if (localMatrix)
        localMatrix->Save(stream, CHUNK_LOCALMATRIX, false);
    if (extraMatrix)
        extraMatrix->Save(stream, CHUNK_EXTRAMATRIX, false);
    if (restMatrix)
        restMatrix->Save(stream, CHUNK_RESTMATRIX, true);
    WriteLongChunk(stream, CHUNK_WIRECOLOR, wireColor, WHITE);
    if (opacity != 1) {
        stream->NewChunk(CHUNK_OPACITY);
        stream->WriteFloat(opacity);
        stream->CloseChunk();
    }
    WriteLongChunk(stream, CHUNK_DRAWBIAS, drawBias, 0);
    WriteLongChunk(stream, CHUNK_RENDERMODE, renderMode, 0);
    return result < 0 ? result : 1;
}

// One box for a damaged file is enough, however many of its children have two parents.
static void ReportOnce(e3_STREAM* stream)
{
    static e3_LINK<e3_STREAM> reported;
    if (reported == stream)
        return;
    reported = stream;
    e3ASSERT("a child has two parents");
}

// Children and objects may still be loading: a light in one of them can shine at this node, which
// is then read in the middle of it. AddChild refuses those that would come to stand below
// themselves.
E3RESULT e3_NODE::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    wireColor = WHITE;
    while (stream->CanReadChunk()) {
        MATRIX3D matrix;
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_BASE:
            e3_GENERIC::Load(stream, context);
            break;
        case CHUNK_CHILD:
            if (const auto child = e3GetLink<e3_NODE>(stream, context)) {
                if (child->parent)
                    ReportOnce(stream);
                AddChild(child.get());
            }
            break;
        case CHUNK_OBJECT:
            SetObject(e3GetLink<e3_OBJECT>(stream, context).get());
            break;
        case CHUNK_LOCALMATRIX:
            matrix.Load(stream);
            StoreMatrix(&matrix, false); // nobody needs to hear of it yet
            break;
        case CHUNK_EXTRAMATRIX:
            matrix.Load(stream);
            StoreMatrix(&matrix, true);
            break;
        case CHUNK_RESTMATRIX:
            matrix.Load(stream);
            SetRestMatrix(&matrix);
            break;
        case CHUNK_WIRECOLOR:
            wireColor = stream->ReadLong();
            break;
        case CHUNK_OPACITY:
            opacity = stream->ReadFloat();
            break;
        case CHUNK_DRAWBIAS:
            drawBias = static_cast<int32_t>(stream->ReadLong());
            break;
        case CHUNK_RENDERMODE:
            renderMode = static_cast<RENDER_MODE>(stream->ReadLong());
            break;
        }
        stream->CloseChunk();
    }
    InvalidateBoundingBox();
    return 1;
}

e3_NODE* e3_NODE::MakeAlike() { return Create(scene); }

e3_NODE* e3_NODE::CopyWithoutChildren()
{
    e3_NODE* copy = MakeAlike();
    if (!copy)
        return nullptr;
    copy->flags = flags & ~e3_FLAG_SELECTED;
    copy->name = name;
    copy->info = info;
    copy->opacity = opacity;
    copy->wireColor = wireColor;
    if (const float level = e3GetFloat(this, e3_PARAM_LODLEVEL); level != 0)
        e3SetFloat(copy, e3_PARAM_LODLEVEL, level);
    if (restMatrix)
        copy->SetRestMatrix(restMatrix.get());
    if (localMatrix)
        copy->SetMatrix(localMatrix.get(), false);
    if (extraMatrix)
        copy->SetMatrix(extraMatrix.get(), true);
    for (e3_BASECONTROL* controller : e3Each<e3_BASECONTROL>(controllers))
        copy->AddController(e3Share(controller).release());
    copy->SetObject(object);
    return copy;
}

e3_NODE* e3_NODE::Clone(uint32_t cloneFlags)
{
    std::vector<e3_PTR<e3_NODE>> copies; // of this node and those on the way down
    WalkTree(
        this,
        [&](e3_NODE* node) {
            const bool answersItself = node != this && HasOwnOperations(node);
            copies.emplace_back(answersItself ? node->Clone(cloneFlags)
                                              : node->CopyWithoutChildren());
            return copies.back() && !answersItself;
        },
        [&](e3_NODE* node) {
            if (node == this)
                return;
            const e3_PTR<e3_NODE> child = std::move(copies.back());
            copies.pop_back();
            copies.back()->AddChild(child.get());
        });
    return copies.back().release();
}
