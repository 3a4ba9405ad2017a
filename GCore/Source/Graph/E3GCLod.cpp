#include "Graph/E3GCLod.h"

#include "Foundation/E3GCStream.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <strings.h>

namespace
{

enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_MODE = 0x1001,
};

// How far a frame moves the level: down on a slow display, up on a fast one.
float StepForRate(float framesPerSecond)
{
    return framesPerSecond < 2    ? -0.1f
           : framesPerSecond < 10 ? -0.05f
           : framesPerSecond > 50 ? 0.1f
           : framesPerSecond > 20 ? 0.05f
                                  : 0;
}

} // namespace

e3_LOD::e3_LOD(e3_SCENE* owner) : e3_NODE(owner) {}

e3_LOD::~e3_LOD() = default;

e3_LOD* e3_LOD::Create(e3_SCENE* owner) { return new (std::nothrow) e3_LOD(owner); }

void e3_LOD::DeleteThis() { delete this; }

const char* e3_LOD::GetInterfaceName() { return "e3_lod"; }

bool e3_LOD::IsTypeOf(const char* className)
{
    return !strcasecmp(className, "e3_lod") || e3_NODE::IsTypeOf(className);
}

e3_TYPE e3_LOD::GetType() { return e3_TYPE_LOD; }

bool e3_LOD::IsTypeOf(e3_TYPE type) { return type == e3_TYPE_LOD || e3_NODE::IsTypeOf(type); }

E3RESULT e3_LOD::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_BASE);
    const E3RESULT result = e3_NODE::Save(stream, context);
    stream->CloseChunk();
    if (mode != E3LOD_SCENE) {
        stream->NewChunk(CHUNK_MODE);
        stream->WriteWord(static_cast<uint16_t>(mode));
        stream->CloseChunk();
    }
    return result;
}

E3RESULT e3_LOD::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_BASE:
            e3_NODE::Load(stream, context);
            break;
        case CHUNK_MODE:
            mode = static_cast<E3LOD_TYPE>(stream->ReadWord());
            break;
        }
        stream->CloseChunk();
    }
    return 1;
}

bool e3_LOD::AddChild(e3_NODE* child)
{
    chosenLevel = -1;
    return e3_NODE::AddChild(child);
}

bool e3_LOD::RemoveChild(e3_NODE* child)
{
    chosenLevel = -1;
    if (child == chosenChild)
        chosenChild = nullptr;
    return e3_NODE::RemoveChild(child);
}

bool e3_LOD::SetLodType(E3LOD_TYPE type)
{
    if (type == mode)
        return true;
    mode = type;
    chosenLevel = -1;
    chosenChild = nullptr;
    if (scene)
        scene->UpdateScreen(SCREEN_CHANGED, nullptr);
    return true;
}

e3_NODE* e3_LOD::ChooseLOD(uint32_t)
{
    float level = chosenLevel;
    switch (mode) {
    case E3LOD_ALL:
        return chosenChild = nullptr;
    case E3LOD_SCENE:
        level = scene ? scene->lodFactor : 1;
        break;
    case E3LOD_FRAMERATE:
        level = level < 0 ? 1 : scene ? level + StepForRate(scene->renderFPS) : level;
        level = std::clamp(level, 0.01f, 1.0f);
        break;
    default:
        return chosenChild = firstChild;
    }
    if (level != chosenLevel || !chosenChild)
        ChooseLevel(level);
    return chosenChild;
}

void e3_LOD::ChooseLevel(float level)
{
    chosenLevel = level;
    chosenChild = nullptr;
    float nearest = 0;
    for (e3_NODE* child = firstChild; child; child = child->next) {
        const float distance = std::abs(e3GetFloat(child, e3_PARAM_LODLEVEL) - level);
        if (!chosenChild || distance < nearest) {
            chosenChild = child;
            nearest = distance;
        }
    }
}

// A pick meets what the last frame has shown.
e3_NODE* e3_LOD::ChooseChild(bool picking)
{
    return picking && chosenChild && mode != E3LOD_ALL ? chosenChild : ChooseLOD(0);
}

e3_NODE* e3_LOD::MakeAlike()
{
    e3_LOD* const lod = Create(scene);
    if (lod)
        lod->mode = mode;
    return lod;
}
