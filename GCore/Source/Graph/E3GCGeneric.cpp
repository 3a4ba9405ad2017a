#include "Graph/E3GCGeneric.h"

#include "Animation/E3GCControl.h"
#include "Animation/E3GCParamControl.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCParam.h"
#include "Graph/E3GCPointer.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <strings.h>
#include <utility>

namespace
{

enum : uint16_t {
    CHUNK_NAME = 0x101,
    CHUNK_INFO = 0x201,
    CHUNK_ID = 0x202,
    CHUNK_PARAMS = 0x205,
    CHUNK_CONTROLLER = 0x206,
};

// From the first number to the last.
constexpr std::pair<int, int> CUSTOMPARAMS[] = {
    {e3_PARAM_GUID, e3_PARAM_SPRITELINE2},
    {e3_PARAM_SOURCETEXT, e3_PARAM_SOURCETEXT},
    {2000, e3_PARAM_EXPORTMATRIX},
    {2006, 2006},
    {e3_PARAM_CUSTOM, INT_MAX},
};

bool IsCustomParam(int id)
{
    return std::ranges::any_of(
        CUSTOMPARAMS, [id](const auto& range) { return id >= range.first && id <= range.second; });
}

e3_BASECONTROL* NewController(e3_PROPERTIES property)
{
    const char* className = property == e3_PROP_MORPH       ? "e3_controlmorph"
                            : property == e3_PROP_TRANSFORM ? "e3_controltm"
                                                            : "e3_controlparam";
    auto* controller = static_cast<e3_BASECONTROL*>(api->CreateExtension(className));
    if (controller && property != e3_PROP_MORPH && property != e3_PROP_TRANSFORM)
        static_cast<TParamNode*>(controller)->property = property;
    return controller;
}

} // namespace

e3_GENERIC::e3_GENERIC() = default;

e3_GENERIC::~e3_GENERIC()
{
    for (e3_BASECONTROL* controller : e3Each<e3_BASECONTROL>(controllers)) {
        --controller->attachments;
        controller->Release();
    }
}

bool e3_GENERIC::IsTypeOf(const char* className)
{
    return !strcasecmp(className, "e3_generic") || e3_REFSOURCE::IsTypeOf(className);
}

bool e3_GENERIC::IsTypeOf(e3_TYPE type) { return type == e3_TYPE_ANY; }

e3_WORD e3_GENERIC::SetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    switch (id) {
    case e3_PARAM_INFOA:
        return info.Set(reinterpret_cast<const char*>(value));
    case e3_PARAM_INFOW:
        return info.Set(reinterpret_cast<const wchar_t*>(value));
    case e3_PARAM_APPENDINFOA:
        return info.Add(reinterpret_cast<const char*>(value));
    case e3_PARAM_APPENDINFOW:
        return info.Add(reinterpret_cast<const wchar_t*>(value));
    case e3_PARAM_FLAGS: {
        const uint32_t previous = flags;
        flags = static_cast<uint32_t>(value);
        Notify(e3_MSG_FLAGS, previous);
        return 1;
    }
    case e3_PARAM_SHOWHIDDEN:
        flags = value ? flags | e3_FLAG_ALWAYSSHOWHIDDEN : flags & ~e3_FLAG_ALWAYSSHOWHIDDEN;
        return 1;
    }
    if (!IsCustomParam(id)) {
        api->Message(L"warning: e3_GENERIC::SetParam(%d - ignored, custom values should be not "
                     L"less then 0x8000",
                     id);
        return 0;
    }
    if (!params)
        params = e3Take(e3_PARAM::Create());
    return params && params->SetValue(id, value, type);
}

e3_WORD e3_GENERIC::GetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    if (id == e3_PARAM_FLAGS)
        return flags;
    if (id == e3_PARAM_SHOWHIDDEN)
        return (flags & e3_FLAG_ALWAYSSHOWHIDDEN) != 0;
    if (params)
        return params->GetValue(id, value, type);
    return type == e3_VALUE_INT ? value : 0;
}

E3RESULT e3_GENERIC::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->WriteLong(flags);
    if (objectId) {
        stream->NewChunk(CHUNK_ID);
        stream->WriteLong(objectId);
        stream->CloseChunk();
    }
    name.Save(stream, CHUNK_NAME);
    info.Save(stream, CHUNK_INFO);
    E3RESULT result = 1;
    if (params)
        result = stream->Put(params, context, CHUNK_PARAMS);
    for (e3_BASECONTROL* controller : e3Each<e3_BASECONTROL>(controllers))
        if (result >= 0)
            result = stream->Put(controller, context, CHUNK_CONTROLLER);
    return result < 0 ? result : 1;
}

E3RESULT e3_GENERIC::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    flags = stream->ReadLong() & ~e3_FLAG_SELECTED;
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_ID:
            objectId = stream->ReadLong();
            break;
        case CHUNK_NAME:
            name.Load(stream);
            break;
        case CHUNK_INFO:
            info.Load(stream);
            break;
        case CHUNK_PARAMS:
            if (auto block = e3GetReference<e3_PARAM>(stream, context))
                params = std::move(block);
            break;
        case CHUNK_CONTROLLER:
            if (auto controller = e3GetReference<e3_BASECONTROL>(stream, context))
                AddController(controller.release());
            break;
        }
        stream->CloseChunk();
    }
    return 1;
}

bool e3_GENERIC::SetNameA(const char* text)
{
    name.Set(text);
    ++nameChanges;
    Notify(e3_MSG_NAME, 0);
    return true;
}

bool e3_GENERIC::SetNameW(const wchar_t* text)
{
    name.Set(text);
    ++nameChanges;
    Notify(e3_MSG_NAME, 0);
    return true;
}

int e3_GENERIC::GetNameA(char* buffer, int size) { return name.Get(buffer, size); }

int e3_GENERIC::GetNameW(wchar_t* buffer, int size) { return name.Get(buffer, size); }

void e3_GENERIC::Update(uint32_t) {}

int e3_GENERIC::GetDisplayNameA(char* buffer, int size)
{
    if (!buffer)
        return 0;
    if (name.Length())
        return name.Get(buffer, size);
    return snprintf(buffer, std::max(size, 0), "e3_GENERIC::GetDisplayNameA is not implemented");
}

int e3_GENERIC::GetDisplayNameW(wchar_t* buffer, int size)
{
    if (!buffer)
        return 0;
    if (name.Length())
        return name.Get(buffer, size);
    char text[256] = "";
    const int length = GetDisplayNameA(text, std::min<int>(size, sizeof text));
    AtoWex(text, buffer, size);
    return length;
}

e3_GENERIC* e3_GENERIC::Clone(uint32_t) { return nullptr; }

bool e3_GENERIC::SetScene(e3_SCENE* owner)
{
    scene = static_cast<TSCENE3D*>(owner);
    for (e3_BASECONTROL* controller : e3Each<e3_BASECONTROL>(controllers))
        controller->scene = scene;
    return true;
}

bool e3_GENERIC::Compare(e3_GENERIC*, uint32_t) { return false; }

e3_BASECONTROL* e3_GENERIC::AddController(e3_PROPERTIES property)
{
    if (e3_BASECONTROL* present = GetController(property))
        return present;
    e3_BASECONTROL* controller = NewController(property);
    return controller && AddController(controller) ? controller : nullptr;
}

// A scene's first controller needs a range to put its keys into.
bool e3_GENERIC::AddController(e3_BASECONTROL* controller)
{
    if (scene && !scene->ranges && !controller->activeRange)
        scene->AddRange(L"Default");
    if (!controllers)
        controllers = e3Take(e3_COLLECTION::Create());
    if (!controllers || controllers->Insert(controller) < 0) {
        controller->Release();
        return false;
    }
    controller->scene = scene;
    if (scene)
        scene->OnAnimationAdded();
    ++controller->attachments;
    Notify(e3_MSG_CONTROLLERADDED, reinterpret_cast<e3_WORD>(controller));
    return true;
}

bool e3_GENERIC::RemoveController(e3_PROPERTIES property)
{
    return RemoveController(GetController(property));
}

e3_BASECONTROL* e3_GENERIC::GetController(e3_PROPERTIES property)
{
    for (e3_BASECONTROL* controller : e3Each<e3_BASECONTROL>(controllers))
        if (controller->GetProp() == property)
            return controller;
    return nullptr;
}

bool e3_GENERIC::RemoveController(e3_BASECONTROL* controller)
{
    if (!controller || !controllers || controllers->IndexOf(controller) < 0)
        return false;
    const e3_PTR<e3_GENERIC> self = e3Share(this);
    const e3_WORD word = reinterpret_cast<e3_WORD>(controller);
    Notify(e3_MSG_CONTROLLERREMOVING, word);
    if (!controllers || !controllers->DeleteItem(controller)) // a listener has done it
        return true;
    const e3_PTR<e3_BASECONTROL> removed(controller);
    --controller->attachments;
    if (!controllers->count)
        controllers.reset();
    Notify(e3_MSG_CONTROLLERREMOVED, word);
    return true;
}

// Those who hear what a controller does may take it, or others, off the object.
std::vector<e3_PTR<e3_BASECONTROL>> e3_GENERIC::HoldControllers() const
{
    std::vector<e3_PTR<e3_BASECONTROL>> held;
    for (e3_BASECONTROL* controller : e3Each<e3_BASECONTROL>(controllers))
        held.push_back(e3Share(controller));
    return held;
}

uint32_t e3_GENERIC::Animate(float time, uint32_t animateFlags)
{
    if (!controllers)
        return 0;
    const e3_PTR<e3_GENERIC> self = e3Share(this);
    uint32_t changes = 0;
    for (const e3_PTR<e3_BASECONTROL>& controller : HoldControllers())
        changes |= controller->Animate(this, time, animateFlags);
    return changes;
}

bool e3_GENERIC::ActivateRange(e3_MAINRANGE* mainRange)
{
    if (!controllers)
        return false;
    for (const e3_PTR<e3_BASECONTROL>& controller : HoldControllers()) {
        e3_RANGE* range = controller->GetRange(mainRange);
        if (range || !mainRange || !(mainRange->flags & e3_MAINRANGE_KEEPOTHERS))
            controller->ActivateRange(range);
    }
    return true;
}
