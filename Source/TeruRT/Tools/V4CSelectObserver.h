// Who hears of the user's input: the snap observer, and after it the measure tool, which relies on
// the snap that belongs to the same event. The instance owns them, and deletes them when the scene
// has gone already.
#pragma once

class V4CTeruInstance;

class V4CSelectObserver
{
public:
    V4CSelectObserver(const V4CSelectObserver&) = delete;
    virtual ~V4CSelectObserver() = default;

    virtual void MouseEvent(long x, long y, unsigned long flags) = 0; // in the view; V4EMouseFlag
    virtual void ToolEvent(const wchar_t* name) = 0;                  // the host's new tool
    virtual void KeyEvent(long /*key*/, unsigned long /*flags*/) {}
    virtual void ProcessPreferenceChange() {}
    virtual void ProcessPreRepaint() {} // before each frame
    virtual void SetActive(bool active) { mActive = active; }
    virtual bool IsSnapObserver() const { return false; }
    virtual bool IsMeasureObserver() const { return false; }

protected:
    explicit V4CSelectObserver(V4CTeruInstance* instance) : mInstance(instance) {}

    bool mActive = false; // reacts to events
    V4CTeruInstance* const mInstance;
};
