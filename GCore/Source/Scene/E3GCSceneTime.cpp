// The scene's time, its animation clips, and times as text.
#include "Animation/E3GCControl.h"
#include "Animation/E3GCModifier.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCLanguage.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCPointer.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <locale>
#include <new>
#include <sstream>
#include <string>
#include <unordered_set>
#include <vector>

namespace
{

constexpr int MAXTIMETEXT = 256; // characters with the terminator
constexpr float DEFAULTFPS = 30;

// Visits the nodes, their objects and what modifiers are made from, as far as they have
// controllers. A file can make a modifier its own source.
template<class Visit> void EachAnimated(const e3_COLLECTION* nodes, Visit visit)
{
    const auto look = [&](e3_GENERIC* element) {
        if (element->controllers)
            visit(element);
    };
    std::unordered_set<e3_OBJECT*> modifiers;
    std::vector<e3_OBJECT*> pending;
    for (e3_NODE* node : e3Each<e3_NODE>(nodes)) {
        look(node);
        pending.assign(1, node->object);
        while (!pending.empty()) {
            e3_OBJECT* const object = pending.back();
            pending.pop_back();
            if (!object)
                continue;
            if (object->IsTypeOf(e3_TYPE_MODIFIER)) {
                if (!modifiers.insert(object).second)
                    continue;
                auto* const modifier = static_cast<e3_MODIFIER*>(object);
                for (int i = 0; i < modifier->GetNumberOfSources(); ++i)
                    pending.push_back(modifier->GetSource(i));
            }
            look(object);
        }
    }
}

template<class Visit> void EachAnimatedMaterial(const e3_COLLECTION* materials, Visit visit)
{
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials))
        if (material->controllers)
            visit(material);
}

// "Animation", "Animation 2", ... in the user's language, whose texts may be missing or lack the
// number.
std::wstring UnusedRangeName(TSCENE3D* scene)
{
    constexpr int ANIMATION = 2825, NUMBEREDANIMATION = 2826; // texts
    std::wstring name = Lstr(ANIMATION);
    for (int number = scene->ranges->count; scene->GetRange(name.c_str()); ++number) {
        wchar_t text[256];
        name = Lsprintf(text, NUMBEREDANIMATION, number) ? text : Lstr(ANIMATION);
        const std::wstring digits = std::to_wstring(number);
        if (name.find(digits) == std::wstring::npos)
            name += L" " + digits;
    }
    return name;
}

// Moves the clip's time; one that isn't repeated stops at its ends.
void Advance(e3_MAINRANGE* range, float step)
{
    const double start = range->start, end = range->end, time = double(range->time) + step;
    const bool isPast = time > end;
    if (!isPast && !(time < start)) {
        range->time = static_cast<float>(time);
    } else if (range->flags & e3_MAINRANGE_LOOP) {
        const double rest = std::fmod(isPast ? time - end : start - time, end - start);
        if (isPast)
            range->time = static_cast<float>(rest > 0 ? start + rest : end);
        else
            range->time = static_cast<float>(rest > 0 ? end - rest : start);
    } else {
        range->time = isPast ? range->end : range->start;
        range->flags &= ~e3_MAINRANGE_PLAYING;
    }
}

bool ReadAfter(char separator, std::istream& in, double& number)
{
    return in.peek() == separator && in.get() && in >> number;
}

} // namespace

float TSCENE3D::GetTime() { return time; }

void TSCENE3D::SetTime(float newTime, uint32_t animateFlags)
{
    const bool isNew = newTime != time;
    time = newTime;
    if (animateFlags) {
        StopAllBKTasks();
        uint32_t changes = Animate(newTime, animateFlags);
        for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials))
            changes |= material->Animate(newTime, animateFlags);
        OnAnimate(changes);
    }
    if (isNew)
        Notify(e3_MSG_TIME, reinterpret_cast<e3_WORD>(&time));
}

void TSCENE3D::OnAnimate(uint32_t changes)
{
    if (!changes)
        return;
    uint32_t stale = SCREEN_CHANGED;
    if (changes & SCENE_CHANGE_LIGHT)
        stale |= SCREEN_OBJECTCOLORS;
    if (changes & SCENE_CHANGE_MATERIAL)
        stale |= SCREEN_MATERIALS;
    if (changes & SCENE_CHANGE_CLIPPLANE) {
        stale |= SCREEN_VIEW;
        if (api)
            api->XForEach(SCENE_BROADCAST_VIEWCHANGED, reinterpret_cast<e3_WORD>(this), 0);
    }
    UpdateScreen(stale, nullptr);
}

bool TSCENE3D::PlayAnimation(float step, uint32_t)
{
    if (std::isnan(step)) // clips would never get out of it
        return false;
    bool hasMoved = false;
    for (e3_MAINRANGE* range : e3Each<e3_MAINRANGE>(ranges)) {
        if (!(range->flags & e3_MAINRANGE_PLAYING) || !(range->end > range->start))
            continue;
        const float before = range->time;
        Advance(range, step);
        hasMoved |= range->time != before;
    }
    if (hasMoved)
        SetTime(time, e3_ANIMATE_CLIPTIME);
    return hasMoved;
}

// --- The active clip

float TSCENE3D::GetFPS() { return activeRange ? activeRange->fps : DEFAULTFPS; }

void TSCENE3D::SetFPS(float rate)
{
    if (!activeRange)
        AddRange(L"Default");
    if (activeRange)
        activeRange->fps = rate;
}

float TSCENE3D::GetAnimStart()
{
    if (!activeRange)
        return 0;
    if (activeRange->start > activeRange->end &&
        !GetTimeRange(activeRange->start, activeRange->end, activeRange))
        activeRange->start = activeRange->end = 0;
    return activeRange->start;
}

float TSCENE3D::GetAnimEnd()
{
    GetAnimStart();
    return activeRange ? activeRange->end : 0;
}

float TSCENE3D::GetAnimLength() { return GetAnimEnd() - GetAnimStart(); }

void TSCENE3D::SetAnimStart(float start)
{
    if (!activeRange)
        return;
    activeRange->start = start;
    Notify(e3_MSG_ANIMATIONSTART, 0);
}

void TSCENE3D::SetAnimEnd(float end)
{
    if (!activeRange)
        return;
    activeRange->end = end;
    Notify(e3_MSG_ANIMATIONEND, 0);
}

// --- What is animated

void TSCENE3D::OnAnimationAdded() { animatable = 0; }

int TSCENE3D::Animatable()
{
    constexpr uint8_t SIMPLY = 1, FULLY = 2, NOT = 3;
    if (!animatable) {
        animatable = NOT;
        const auto look = [&](e3_GENERIC* element) {
            if (element->controllers->count > 1)
                animatable = FULLY;
            else if (animatable == NOT)
                animatable = SIMPLY;
        };
        EachAnimated(nodeList, look);
        if (animatable == NOT)
            EachAnimatedMaterial(materials, look);
    }
    return animatable == NOT ? 0 : animatable;
}

bool TSCENE3D::GetTimeRange(float& start, float& end, e3_MAINRANGE* range)
{
    bool hasKeys = false;
    float first = 0, last = 0;
    const auto look = [&](e3_GENERIC* element) {
        for (e3_BASECONTROL* controller : e3Each<e3_BASECONTROL>(element->controllers)) {
            float from = 0, to = 0;
            if (!controller->GetTimeRange(from, to, range))
                continue;
            first = hasKeys ? std::min(first, from) : from;
            last = hasKeys ? std::max(last, to) : to;
            hasKeys = true;
        }
    };
    EachAnimated(nodeList, look);
    EachAnimatedMaterial(materials, look);
    if (hasKeys) {
        start = first;
        end = last;
    }
    return hasKeys;
}

// --- Clips

e3_MAINRANGE* TSCENE3D::GetRange(const wchar_t* wanted)
{
    for (e3_MAINRANGE* range : e3Each<e3_MAINRANGE>(ranges))
        if (!range->name.Compare(wanted))
            return range;
    return nullptr;
}

e3_MAINRANGE* TSCENE3D::AddRange(const wchar_t* newName)
{
    if (e3_MAINRANGE* const present = newName ? GetRange(newName) : nullptr)
        return present;
    if (!ranges)
        ranges = e3_COLLECTION::Create();
    e3_PTR<e3_MAINRANGE> made(new (std::nothrow) e3_MAINRANGE);
    if (!ranges || !made || !made->name.Set(newName ? newName : UnusedRangeName(this).c_str()) ||
        ranges->Insert(made.get()) < 0) {
        OnError(E3_OUTOFMEMORY);
        return nullptr;
    }
    e3_MAINRANGE* const range = made.release();
    range->scene = this;
    animatable = 0;
    if (!mainRange)
        mainRange = range;
    if (!activeRange)
        activeRange = range;
    Notify(e3_MSG_RANGEADDED, reinterpret_cast<e3_WORD>(range));
    return range;
}

bool TSCENE3D::DelRange(e3_MAINRANGE* range)
{
    if (!ranges || ranges->IndexOf(range) < 0 || range == mainRange)
        return false;
    animatable = 0;
    if (range == activeRange)
        ActivateRange(mainRange);
    const e3_WORD word = reinterpret_cast<e3_WORD>(range);
    Notify(e3_MSG_RANGEDELETING, word);
    if (range->uses) {
        // Those who hear of it may take controllers away.
        std::vector<e3_PTR<e3_BASECONTROL>> held;
        const auto hold = [&](e3_GENERIC* element) {
            for (e3_BASECONTROL* controller : e3Each<e3_BASECONTROL>(element->controllers))
                held.push_back(e3Share(controller));
        };
        EachAnimated(nodeList, hold);
        EachAnimatedMaterial(materials, hold);
        for (const e3_PTR<e3_BASECONTROL>& controller : held)
            if (e3_RANGE* const keys = controller->GetRange(range))
                controller->DelRange(keys);
    }
    ranges->DeleteItem(range);
    Notify(e3_MSG_RANGEDELETED, word);
    range->scene = nullptr;
    range->Release();
    return true;
}

bool TSCENE3D::ActivateRange(e3_MAINRANGE* range)
{
    if (!ranges || ranges->IndexOf(range) < 0)
        return false;
    if (activeRange)
        Notify(e3_MSG_RANGEACTIVATING, reinterpret_cast<e3_WORD>(activeRange));
    activeRange = range;
    e3_NODE::ActivateRange(range);
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials))
        material->ActivateRange(range);
    Notify(e3_MSG_RANGEACTIVATED, reinterpret_cast<e3_WORD>(range));
    return true;
}

// --- Times as text

namespace
{

double Hundredths(double seconds) { return std::floor(seconds * 100 + 0.5); }

} // namespace

void FormatTime(float seconds, wchar_t* text)
{
    const double minutes = std::floor(Hundredths(seconds) / 6000);
    const double rest = Hundredths(seconds) - minutes * 6000;
    const double part = std::fmod(rest, 100);
    const int length = e3sprintf(text, MAXTIMETEXT, L"%g:%g", minutes, std::floor(rest / 100));
    if (part != 0)
        e3sprintf(text + length, MAXTIMETEXT - length, L",%g", part);
}

void TSCENE3D::TimeToStringW(float shown, wchar_t* text)
{
    const double seconds = shown, rate = GetFPS();
    switch (e3GetTimeFormat()) {
    case SHOWTIME_SECONDS:
        e3sprintf(text, MAXTIMETEXT, L"%g", Hundredths(shown) / 100);
        break;
    case SHOWTIME_MINUTES:
        FormatTime(shown, text);
        break;
    case SHOWTIME_MINUTESFRAMES: {
        double whole = std::floor(seconds);
        double frame = std::floor((seconds - whole) * rate + 0.5);
        if (frame > 0 && frame >= rate) { // rounded up to the next second
            ++whole;
            frame = 0;
        }
        const double minutes = std::floor(whole / 60);
        e3sprintf(text, MAXTIMETEXT, L"%g:%g:%.0f", minutes, whole - minutes * 60, frame);
        break;
    }
    default:
        e3sprintf(text, MAXTIMETEXT, L"%.0f", std::floor(seconds * rate + 0.5));
    }
}

void TSCENE3D::TimeToStringA(float shown, char* text)
{
    wchar_t wide[MAXTIMETEXT];
    TimeToStringW(shown, wide);
    WtoAex(wide, text, MAXTIMETEXT);
}

bool TSCENE3D::StringToTimeA(const char* text, float& result)
{
    std::istringstream in(text);
    in.imbue(std::locale::classic()); // a host's own may read the comma as part of the number
    const double rate = GetFPS();
    double minutes = 0, seconds = 0, part = 0;
    switch (e3GetTimeFormat()) {
    case SHOWTIME_FRAMES:
        if (!(rate > 0) || !(in >> part))
            return false;
        part /= rate;
        break;
    case SHOWTIME_SECONDS:
        if (!(in >> seconds))
            return false;
        break;
    case SHOWTIME_MINUTES:
        if (!(in >> minutes) || !ReadAfter(':', in, seconds))
            return false;
        ReadAfter(',', in, part);
        part /= 100;
        break;
    case SHOWTIME_MINUTESFRAMES:
        if (!(rate > 0) || !(in >> minutes) || !ReadAfter(':', in, seconds) ||
            !ReadAfter(':', in, part))
            return false;
        part /= rate;
        break;
    default:
        return false;
    }
    result = static_cast<float>(minutes * 60 + seconds + part);
    return true;
}

bool TSCENE3D::StringToTimeW(const wchar_t* text, float& result)
{
    char narrow[MAXTIMETEXT];
    WtoAex(text, narrow, MAXTIMETEXT);
    return StringToTimeA(narrow, result);
}
