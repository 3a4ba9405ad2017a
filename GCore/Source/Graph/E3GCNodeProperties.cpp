// The properties of a node: as numbered parameters, in files and in copies.
#include "Animation/E3GCControl.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCPalette.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCProperty.h"
#include "Graph/E3GCTreeWalk.h"
#include "Scene/E3GCPartList.h"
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
    CHUNK_RENDERMODE = 0x1009,
};

constexpr uint32_t WHITE = 0xFFFFFF;

// How a node looks, in the order in which it is stored.
constexpr e3_PROPERTY<e3_NODE> ROWS[] = {
    {e3_PARAM_WIRECOLOR, &e3_NODE::wireColor, 0x1006, WHITE},
    {{e3_PARAM_OPACITY, 709}, &e3_NODE::opacity, 0x1007, 1},
    {0, &e3_NODE::drawBias, 0x1008, 0, e3_PROPERTY_LONG | e3_PROPERTY_NOTCOPIED},
};
constexpr e3_PROPERTYTABLE<e3_NODE> PROPERTIES(ROWS);

} // namespace

e3_PARAMETER e3_NODE::FindParameter(int id) { return PROPERTIES.Describe(id); }

e3_WORD e3_NODE::SetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    const auto setFlag = [&](uint32_t flag, bool on) { flags = on ? flags | flag : flags & ~flag; };
    const e3_PTR<e3_NODE> self = e3Share(this);
    switch (id) {
    case e3_PARAM_FLAGS: {
        const uint32_t previous = flags;
        e3_GENERIC::SetParam(id, value, type);
        if ((flags ^ previous) & (e3_FLAG_NOTINBOUNDS | e3_FLAG_RESTISWORLD)) {
            boundsValid = false;
            if (parent)
                parent->InvalidateBoundingBox();
            if (scene)
                scene->partList->Moved(this);
        }
        return 1;
    }
    case e3_PARAM_LOCALMATRIX:
        return type == e3_VALUE_MATRIX && SetMatrix(reinterpret_cast<MATRIX3D*>(value), false);
    case e3_PARAM_VISIBLE: {
        const uint32_t previous = flags;
        if (!(previous & e3_FLAG_HIDDEN) == static_cast<bool>(value))
            return 1;
        UpdateSection(); // what is hidden doesn't count there
        setFlag(e3_FLAG_HIDDEN, !value);
        Notify(e3_MSG_FLAGS, previous);
        InvalidateBoundingBox();
        UpdateSection();
        return 1;
    }
    case e3_PARAM_CALLERSFLAG1:
        setFlag(e3_FLAG_CALLERS1, value);
        return 1;
    case e3_PARAM_CALLERSFLAG2:
        setFlag(e3_FLAG_CALLERS2, value);
        return 1;
    case e3_PARAM_WIRECOLOR: {
        uint32_t color = wireColor;
        if (type == e3_VALUE_POINT3D)
            color = PackColor(*reinterpret_cast<const POINT3D*>(value));
        else if (type == e3_VALUE_INT)
            color = static_cast<uint32_t>(value);
        if (color != wireColor) {
            wireColor = color;
            Notify(e3_MSG_WIRECOLOR, color);
        }
        return 1;
    }
    case e3_PARAM_ROLL:
        return type == e3_VALUE_FLOAT && SetRoll(*reinterpret_cast<const float*>(value));
    case e3_PARAM_RENDERMODE:
        renderMode = static_cast<RENDER_MODE>(value);
        UpdateSection(); // points throw another shadow than faces
        return 1;
    default:
        if (const auto* property = PROPERTIES.Find(id))
            return PROPERTIES.Set(*this, *property, value), 1;
        return e3_GENERIC::SetParam(id, value, type);
    }
}

e3_WORD e3_NODE::GetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    switch (id) {
    case e3_PARAM_LOCALMATRIX:
        return type == e3_VALUE_MATRIX && GetMatrix(reinterpret_cast<MATRIX3D*>(value), false);
    case e3_PARAM_VISIBLE:
        return !(flags & e3_FLAG_HIDDEN);
    case e3_PARAM_CALLERSFLAG1:
        return flags & e3_FLAG_CALLERS1;
    case e3_PARAM_CALLERSFLAG2:
        return flags & e3_FLAG_CALLERS2;
    case e3_PARAM_WIRECOLOR:
        if (type == e3_VALUE_INT)
            return wireColor;
        if (type == e3_VALUE_POINT3D)
            *reinterpret_cast<POINT3D*>(value) = UnpackColor(wireColor);
        return 1;
    case e3_PARAM_ROLL:
        if (type != e3_VALUE_FLOAT)
            return 0;
        *reinterpret_cast<float*>(value) = GetRoll();
        return 1;
    case e3_PARAM_RENDERMODE:
        return renderMode;
    default:
        if (const auto* property = PROPERTIES.Find(id))
            return PROPERTIES.Get(*this, *property, value);
        return e3_GENERIC::GetParam(id, value, type);
    }
}

// --- Files and copies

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
    PROPERTIES.Save(*this, stream);
    if (renderMode) {
        stream->NewChunk(CHUNK_RENDERMODE);
        stream->WriteLong(renderMode);
        stream->CloseChunk();
    }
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
    PROPERTIES.Reset(*this);
    while (stream->CanReadChunk()) {
        MATRIX3D matrix;
        const int chunk = stream->OpenChunk(nullptr);
        switch (chunk) {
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
        case CHUNK_RENDERMODE:
            renderMode = static_cast<RENDER_MODE>(stream->ReadLong());
            break;
        default:
            PROPERTIES.Load(*this, chunk, stream);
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
    PROPERTIES.Copy(*copy, *this);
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
