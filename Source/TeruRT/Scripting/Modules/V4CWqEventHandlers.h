// The handlers that scripts construct, set up and add to `runtime`. Each has the function onEvent;
// the mouse and key handlers also say which events they want.
#pragma once

#include "Scripting/Modules/V4CWqObject.h"

class V4CWqEvent;

class V4CWqEventHandler : public V4CWqObject
{
public:
    static V4CWqClass& Class(); // the row that all kinds share

    // Calls onEvent with the event, and answers 0 or a code. What fails in a script is reported.
    int FireEvent(V4CWqEvent& event);
    // Whether its function was that of a script which a reset has ended.
    bool HasEnded() const { return onEvent.getStubObject() && !onEvent.getVarnelEngine(); }
    QxCore::StubObject* getKeptObject() const override { return onEvent.getStubObject(); }

protected:
    explicit V4CWqEventHandler(V4CWqClass& type) : V4CWqObject(type) {}

private:
    QxCore::ErrorCode SetOnEvent(QxCore::Variant function);

    QxCore::Variant onEvent; // a function of a script, or an object of the host
};

class V4CWqMouseEventHandler final : public V4CWqEventHandler
{
public:
    static constexpr char mClassName[] = "MouseEventHandler";
    static V4CWqClass& Class();

    V4CWqMouseEventHandler();
    ~V4CWqMouseEventHandler() override;

    bool onMouseClick = false; // only kept
    bool onMouseDoubleClick = false;
    bool onMouseDown = true;
    bool onMouseUp = false;
    bool onMouseMove = false;
    bool onMouseOver = false;
    bool onMouseOut = false;
    bool onMouseHit = false;
    bool reportAllTargets = true;
    QxCore::InterfacePtr<QxCore::LiveObject> target; // a Mesh, a Node3 or the Background

private:
    QxCore::ErrorCode SetTarget(QxCore::Variant value);
};

class V4CWqKeyEventHandler final : public V4CWqEventHandler
{
public:
    static constexpr char mClassName[] = "KeyEventHandler";
    static V4CWqClass& Class();

    V4CWqKeyEventHandler();

    bool onKeyDown = true;
    bool onKeyUp = false;
};

class V4CWqTimeEventHandler final : public V4CWqEventHandler
{
public:
    static constexpr char mClassName[] = "TimeEventHandler";
    static V4CWqClass& Class();
    V4CWqTimeEventHandler();
};

class V4CWqMenuEventHandler final : public V4CWqEventHandler
{
public:
    static constexpr char mClassName[] = "MenuEventHandler";
    static V4CWqClass& Class();
    V4CWqMenuEventHandler();
};

class V4CWqRenderEventHandler final : public V4CWqEventHandler
{
public:
    static constexpr char mClassName[] = "RenderEventHandler";
    static V4CWqClass& Class();
    V4CWqRenderEventHandler();
};

class V4CWqToolEventHandler final : public V4CWqEventHandler
{
public:
    static constexpr char mClassName[] = "ToolEventHandler";
    static V4CWqClass& Class();
    V4CWqToolEventHandler();
};

class V4CWqCameraEventHandler final : public V4CWqEventHandler
{
public:
    static constexpr char mClassName[] = "CameraEventHandler";
    static V4CWqClass& Class();
    V4CWqCameraEventHandler();
};
