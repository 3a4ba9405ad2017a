// Layers, and the scene's list of them.
#include "View/E3GCLayer.h"

#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>
#include <strings.h>
#include <unordered_set>
#include <vector>

namespace
{

enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_MEMBERS = 0x1001, // all of them, when the stream has them already
    CHUNK_COLOR = 0x1002,
    CHUNK_MEMBER = 0x1003,
};

constexpr uint32_t PUSHED = e3_FLAG_HIDDEN | e3_FLAG_NOTPICKABLE | e3_FLAG_LAYER;

bool HasBaseDefaults(const e3_GENERIC& object)
{
    return !object.objectId && object.flags == e3_FLAG_DEFAULT && !object.name.Length() &&
           !object.info.Length() && !object.params && !object.controllers;
}

bool HasAll(e3_STREAM* stream, const e3_COLLECTION* nodes)
{
    const e3_COLLECTION* const table = stream->GetObjectTable();
    if (!table)
        return false;
    const std::unordered_set<void*> written(table->items, table->items + table->count);
    return std::all_of(nodes->items, nodes->items + nodes->count,
                       [&](void* node) { return written.contains(node); });
}

} // namespace

e3_LAYER::e3_LAYER() : members(e3_COLLECTION::Create()) {}

e3_LAYER* e3_LAYER::Create()
{
    e3_PTR<e3_LAYER> layer(new (std::nothrow) e3_LAYER);
    return layer && layer->members ? layer.release() : nullptr;
}

e3_LAYER::~e3_LAYER()
{
    for (e3_NODE* node : e3Each<e3_NODE>(members))
        node->RemoveRefTarget(this);
    if (members)
        members->Release();
}

void e3_LAYER::DeleteThis() { delete this; }

const char* e3_LAYER::GetInterfaceName() { return "e3_layer"; }

bool e3_LAYER::IsTypeOf(const char* className)
{
    return !strcasecmp(className, "e3_layer") || e3_GENERIC::IsTypeOf(className);
}

e3_TYPE e3_LAYER::GetType() { return e3_TYPE_LAYER; }

bool e3_LAYER::IsTypeOf(e3_TYPE type)
{
    return type == e3_TYPE_LAYER || e3_GENERIC::IsTypeOf(type);
}

int e3_LAYER::GetDisplayNameA(char* buffer, int size)
{
    if (!buffer || size <= 0)
        return 0;
    if (name.Length()) {
        name.Get(buffer, size);
        return static_cast<int>(strlen(buffer));
    }
    const int index = scene && scene->layers ? scene->layers->IndexOf(this) : -1;
    return std::min(snprintf(buffer, size, "layer #%d", index), size - 1);
}

e3_LAYER* e3_LAYER::Clone(uint32_t)
{
    e3_LAYER* const copy = Create();
    if (!copy)
        return nullptr;
    copy->SetScene(scene);
    copy->name = name;
    copy->info = info;
    copy->flags = flags;
    for (e3_NODE* node : e3Each<e3_NODE>(members))
        copy->Add(node);
    return copy;
}

// --- Members. The layer listens to them and to nobody else, so a node that it listens to already
// is one.

bool e3_LAYER::Add(e3_NODE* node)
{
    if (!node || !node->AddRefTarget(this))
        return false;
    if (members->Insert(node) < 0) {
        node->RemoveRefTarget(this);
        if (scene)
            scene->OnError(E3_OUTOFMEMORY);
        return false;
    }
    Notify(e3_MSG_LAYERNODEADDED, reinterpret_cast<e3_WORD>(node));
    return true;
}

bool e3_LAYER::Delete(e3_NODE* node)
{
    if (members->IndexOf(node) < 0)
        return false;
    const e3_PTR<e3_LAYER> self = e3Share(this);
    const e3_PTR<e3_NODE> held = e3Share(node);
    Notify(e3_MSG_LAYERNODEREMOVING, reinterpret_cast<e3_WORD>(node));
    if (!members->DeleteItem(node)) // a listener has done it
        return true;
    node->RemoveRefTarget(this);
    Notify(e3_MSG_LAYERNODEREMOVED, reinterpret_cast<e3_WORD>(node));
    return true;
}

int e3_LAYER::OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD)
{
    if (message == e3_MSG_DESTROYED)
        members->DeleteItem(source);
    return 0;
}

// Those who hear of the new flags may change the members, or end them.
bool e3_LAYER::ApplyToNodes()
{
    std::vector<e3_PTR<e3_NODE>> nodes;
    nodes.reserve(members->count);
    for (e3_NODE* node : e3Each<e3_NODE>(members))
        nodes.push_back(e3Share(node));
    const uint32_t pushed = flags & PUSHED;
    for (const e3_PTR<e3_NODE>& node : nodes)
        node->SetParam(e3_PARAM_FLAGS, (node->flags & ~PUSHED) | pushed, e3_VALUE_INT);
    return true;
}

// --- In files

E3RESULT e3_LAYER::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    E3RESULT result = 1;
    if (!HasBaseDefaults(*this)) {
        stream->NewChunk(CHUNK_BASE);
        result = e3_GENERIC::Save(stream, context);
        stream->CloseChunk();
    }
    const bool isShort = members->count && HasAll(stream, members);
    if (isShort) {
        stream->NewChunk(CHUNK_MEMBERS);
        stream->WriteLong(members->count);
    }
    for (e3_NODE* node : e3Each<e3_NODE>(members))
        if (result >= 0)
            result = stream->Put(node, context, isShort ? 0 : CHUNK_MEMBER);
    if (isShort)
        stream->CloseChunk();
    if (color.x != 1 || color.y != 1 || color.z != 1)
        color.Save(stream, CHUNK_COLOR);
    return result < 0 ? result : 1;
}

E3RESULT e3_LAYER::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    const auto addNext = [&] { Add(e3GetLink<e3_NODE>(stream, context).get()); };
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_BASE:
            e3_GENERIC::Load(stream, context);
            break;
        case CHUNK_MEMBERS:
            if (!stream->GetObjectTable()) // no reference could be read, nor the chunk come to its
                                           // end
                break;
            for (uint32_t left = stream->ReadLong(); left && stream->CanReadChunk(); --left)
                addNext();
            break;
        case CHUNK_COLOR:
            color.Load(stream);
            break;
        case CHUNK_MEMBER:
            addNext();
            break;
        }
        stream->CloseChunk();
    }
    return 1;
}

// --- The scene's layers

e3_LAYER* TSCENE3D::CreateLayer(uint32_t layerFlags)
{
    e3_LAYER* const layer = e3_LAYER::Create();
    if (!layer)
        return nullptr;
    if (layerFlags)
        layer->flags = layerFlags;
    return AddLayer(layer) < 0 ? nullptr : layer;
}

E3RESULT TSCENE3D::AddLayer(e3_LAYER* layer)
{
    if (!layers)
        layers = e3_COLLECTION::Create();
    if (!layers || layers->Insert(layer) < 0) {
        layer->Release();
        return E3_OUTOFMEMORY;
    }
    layer->SetScene(this);
    Notify(e3_MSG_LAYERADDED, reinterpret_cast<e3_WORD>(layer));
    return 1;
}

E3RESULT TSCENE3D::DeleteLayer(e3_LAYER* layer)
{
    if (!layers)
        return E3_NOTHING;
    if (layers->IndexOf(layer) < 0)
        return E3_NOTFOUND;
    const e3_WORD word = reinterpret_cast<e3_WORD>(layer);
    Notify(e3_MSG_LAYERDELETING, word);
    if (!layers || !layers->DeleteItem(layer)) // a listener has done it
        return 1;
    if (!layers->count) {
        layers->Release();
        layers = nullptr;
    }
    layer->Release();
    Notify(e3_MSG_LAYERDELETED, word);
    return 1;
}
