// The events that scripts' handlers receive. The dispatch fills them; scripts only read.
#pragma once

#include "include/V4CRuntime.h"
#include "Scripting/Modules/V4CWqObject.h"

class V4CWqMatrix4x4;
class V4CWqView;

// What most of them share.
class V4CWqEvent : public V4CWqObject
{
public:
    ~V4CWqEvent() override;

    QxCore::InterfacePtr<V4CWqView> canvas;
    unsigned canvasPixelWidth = 0;
    unsigned canvasPixelHeight = 0;
    QxCore::String currentTool;

protected:
    V4CWqEvent(V4CWqClass& type, V4CTeruInstance* instance, V4CWqView* canvas);
};

class V4CWqMouseEvent final : public V4CWqEvent
{
public:
    static constexpr char mClassName[] = "MouseEvent";
    static V4CWqClass& Class();

    V4CWqMouseEvent(V4CTeruInstance* instance, V4CWqView* canvas);
    void InitEvent(unsigned width, unsigned height, long x, long y, unsigned long flags);

    double mouseX = 0;
    double mouseY = 0;
    bool leftButtonDown = false;
    bool middleButtonDown = false;
    bool rightButtonDown = false;
    bool ctrlKeyDown = false;
    bool shiftKeyDown = false;
    bool isDoubleClick = false;
    bool isMouseDown = false;
    bool isMouseUp = false;
    bool isMouseMove = false;
    bool isMouseHit = false; // these three are for each handler's target
    bool isMouseOver = false;
    bool isMouseOut = false;
    QxCore::Array hits; // HitInfo objects, from near to far
};

class V4CWqKeyEvent final : public V4CWqEvent
{
public:
    static constexpr char mClassName[] = "KeyEvent";
    static V4CWqClass& Class();

    V4CWqKeyEvent(V4CTeruInstance* instance, V4CWqView* canvas);
    void InitEvent(unsigned width, unsigned height, long key, unsigned long flags);

    int characterCode = 0;
    bool ctrlKeyDown = false;
    bool shiftKeyDown = false;
};

class V4CWqTimeEvent final : public V4CWqEvent
{
public:
    static constexpr char mClassName[] = "TimeEvent";
    static V4CWqClass& Class();

    V4CWqTimeEvent(V4CTeruInstance* instance, V4CWqView* canvas);
    void InitEvent(double newTime, double newDelta);

    double time = 0; // seconds
    double deltaTime = 0;
};

class V4CWqMenuEvent final : public V4CWqEvent
{
public:
    static constexpr char mClassName[] = "MenuEvent";
    static V4CWqClass& Class();

    V4CWqMenuEvent(V4CTeruInstance* instance, V4CWqView* canvas);
    void InitEvent(const QxCore::String& name, bool checked);

    QxCore::String menuItemName;
    bool menuItemChecked = false;
};

class V4CWqRenderEvent final : public V4CWqEvent
{
public:
    static constexpr char mClassName[] = "RenderEvent";
    static V4CWqClass& Class();

    V4CWqRenderEvent(V4CTeruInstance* instance, V4CWqView* canvas);
    void InitEvent(unsigned width, unsigned height);
};

class V4CWqToolEvent final : public V4CWqEvent
{
public:
    static constexpr char mClassName[] = "ToolEvent";
    static V4CWqClass& Class();

    V4CWqToolEvent(V4CTeruInstance* instance, V4CWqView* canvas);
    void InitEvent(unsigned width, unsigned height, const QxCore::String& name);

    QxCore::String toolName;
};

class V4CWqCameraEvent final : public V4CWqEvent
{
public:
    static constexpr char mClassName[] = "CameraEvent";
    static V4CWqClass& Class();

    V4CWqCameraEvent(V4CTeruInstance* instance, V4CWqView* canvas);
    ~V4CWqCameraEvent() override;
    void InitEvent(bool newCanvas, const V4CCameraInfo& newInfo);

    bool isNewCanvas = false;
    V4CCameraInfo info;

private:
    template<double V4CCameraInfo::*FIELD> double Info() const { return info.*FIELD; }

    QxCore::String binding; // of the last record with a known one
    QxCore::String projectionType;
    QxCore::InterfacePtr<V4CWqMatrix4x4> transform; // a new one for each event
};
