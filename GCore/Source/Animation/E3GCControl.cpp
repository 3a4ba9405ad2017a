#include "Animation/E3GCControl.h"

#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCPointer.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <strings.h>

namespace
{

enum : uint16_t {
    CHUNK_NAME = 0x101,
    CHUNK_TIMES = 0x1001,
    CHUNK_FLAGS = 0x1002,
    CHUNK_SECONDTEXT = 0x1003,
};

void Tell(e3_BASECONTROL* controller, uint32_t message, uint32_t sceneMessage, e3_RANGE* range)
{
    const e3_WORD word = reinterpret_cast<e3_WORD>(range);
    controller->Notify(message, word);
    if (controller->scene)
        controller->scene->Notify(sceneMessage, word);
}

} // namespace

// --- Clips

void e3_MAINRANGE::DeleteThis() { delete this; }

const char* e3_MAINRANGE::GetInterfaceName() { return "e3_mainrange"; }

bool e3_MAINRANGE::IsTypeOf(const char* className)
{
    return !strcasecmp(className, "e3_mainrange") || e3_REFSOURCE::IsTypeOf(className);
}

E3RESULT e3_MAINRANGE::Save(e3_STREAM* stream, e3_CONTEXT*)
{
    name.Save(stream, CHUNK_NAME);
    secondText.Save(stream, CHUNK_SECONDTEXT);
    stream->NewChunk(CHUNK_TIMES);
    for (const float value : {start, end, time, fps})
        stream->WriteFloat(value);
    stream->CloseChunk();
    stream->NewChunk(CHUNK_FLAGS);
    stream->WriteLong(flags);
    stream->CloseChunk();
    return 1;
}

E3RESULT e3_MAINRANGE::Load(e3_STREAM* stream, e3_CONTEXT*)
{
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_NAME:
            name.Load(stream);
            break;
        case CHUNK_SECONDTEXT:
            secondText.Load(stream);
            break;
        case CHUNK_TIMES: {
            for (float* value : {&start, &end, &time})
                if (const float stored = stream->ReadFloat(); std::isfinite(stored))
                    *value = stored;
            const float rate = stream->ReadFloat();
            if (std::isfinite(rate) && rate > 0) // frames of no length or an endless one fit no key
                fps = rate;
            break;
        }
        case CHUNK_FLAGS:
            flags = stream->ReadLong();
            break;
        }
        stream->CloseChunk();
    }
    return 1;
}

// --- Ranges of a controller

e3_RANGE::~e3_RANGE()
{
    if (mainRange)
        --mainRange->uses;
}

void e3_RANGE::DeleteThis() { delete this; }

bool e3_RANGE::ActivateRange() { return controller && controller->ActivateRange(this); }

e3_BASECONTROL::~e3_BASECONTROL()
{
    for (e3_RANGE* range : e3Each<e3_RANGE>(ranges))
        range->Release();
}

e3_RANGE* e3_BASECONTROL::GetRange(e3_MAINRANGE* mainRange)
{
    for (e3_RANGE* range : e3Each<e3_RANGE>(ranges))
        if (range->mainRange == mainRange)
            return range;
    return nullptr;
}

e3_RANGE* e3_BASECONTROL::AddRange(e3_MAINRANGE* mainRange)
{
    if (!mainRange && scene) {
        if (!scene->mainRange)
            scene->AddRange(L"Default");
        mainRange = scene->mainRange;
    }
    if (!mainRange)
        return nullptr;
    if (e3_RANGE* const present = GetRange(mainRange))
        return present;

    const e3_PTR<e3_BASECONTROL> self = e3Share(this); // a listener may take it off its object
    e3_PTR<e3_RANGE> made(NEW_INSTANCE());
    if (!made)
        return nullptr;
    made->mainRange = e3Share(mainRange);
    made->controller = this;
    ++mainRange->uses;
    if (!ranges)
        ranges = e3Take(e3_COLLECTION::Create());
    if (!ranges || ranges->Insert(made.get()) < 0)
        return nullptr;
    e3_RANGE* const range = made.release();
    if (scene)
        scene->OnAnimationAdded();
    Tell(this, e3_MSG_RANGEADDED, e3_MSG_CONTROLRANGEADDED, range);
    if (!ranges || ranges->IndexOf(range) < 0) // a listener has deleted it
        return nullptr;
    if (!activeRange)
        _ACTIVATE(range);
    return range;
}

bool e3_BASECONTROL::DelRange(e3_RANGE* range)
{
    const e3_PTR<e3_BASECONTROL> self = e3Share(this);
    Tell(this, e3_MSG_RANGEDELETING, e3_MSG_CONTROLRANGEDELETING, range);
    if (!ranges || !ranges->DeleteItem(range))
        return false;
    if (activeRange == range)
        ActivateRange(nullptr);
    range->controller = nullptr;
    range->Release();
    if (!ranges->count)
        ranges.reset();
    Tell(this, e3_MSG_RANGEDELETED, e3_MSG_CONTROLRANGEDELETED, range);
    return true;
}

bool e3_BASECONTROL::ActivateRange(e3_RANGE* range)
{
    if (!ranges || (range && ranges->IndexOf(range) < 0))
        return false;
    if (scene)
        scene->OnAnimationAdded();
    _ACTIVATE(range);
    return true;
}

void e3_BASECONTROL::_ACTIVATE(e3_RANGE* range) { activeRange = range; }

// --- Ranges in files

E3RESULT e3_BASECONTROL::SaveRanges(e3_STREAM* stream, e3_CONTEXT* context,
                                    const RANGECHUNKS& chunks,
                                    const std::function<E3RESULT(e3_RANGE*)>& saveTracks)
{
    E3RESULT result = 1;
    for (e3_RANGE* range : e3Each<e3_RANGE>(ranges)) {
        stream->NewChunk(range == activeRange ? chunks.active : chunks.other);
        if (result >= 0)
            result = stream->Put(range->mainRange, context, chunks.clip);
        if (result >= 0)
            result = saveTracks(range);
        stream->CloseChunk();
    }
    return result < 0 ? result : 1;
}

void e3_BASECONTROL::LoadRange(e3_STREAM* stream, e3_CONTEXT* context, const RANGECHUNKS& chunks,
                               int chunk, const std::function<void(int, e3_RANGE*)>& loadPart)
{
    if (chunk != chunks.active && chunk != chunks.other)
        return;
    e3_RANGE* range = nullptr;
    while (stream->CanReadChunk()) {
        const int part = stream->OpenChunk(nullptr);
        if (part == chunks.clip)
            range = AddRange(e3GetReference<e3_MAINRANGE>(stream, context).get());
        loadPart(part, range);
        stream->CloseChunk();
    }
    if (range && chunk == chunks.active)
        ActivateRange(range);
}

// --- Snapshots

void e3_BASECONTROL::StoreName(e3_STREAM* stream, const e3_RANGE* range)
{
    const e3_STRING& name = range->mainRange->name;
    const auto length = static_cast<uint16_t>(std::min(name.Length(), 0xFFFF));
    stream->WriteWord(length);
    for (int i = 0; i < length; ++i)
        stream->WriteWord(static_cast<uint16_t>(name.GetBuffer()[i]));
}

std::wstring e3_BASECONTROL::ReStoreName(e3_STREAM* stream)
{
    std::wstring name(stream->ReadWord(), L'\0');
    for (wchar_t& letter : name)
        letter = stream->ReadWord();
    return name;
}

e3_MAINRANGE* e3_BASECONTROL::FindClip(const std::wstring& name)
{
    return scene ? scene->AddRange(name.c_str()) : nullptr;
}

e3_PTR<e3_MAINRANGE> e3_BASECONTROL::GetActiveClip() const
{
    return activeRange ? activeRange->mainRange : nullptr;
}

void e3_BASECONTROL::DelRanges()
{
    while (ranges)
        DelRange(static_cast<e3_RANGE*>(ranges->items[0]));
}

bool e3_BASECONTROL::Optimize(uint32_t) { return false; }
