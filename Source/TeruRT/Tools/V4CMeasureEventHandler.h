// The measure tool as an observer of input: hands moves and clicks to the command state, highlights
// and deletes measurements, and lends the mouse to the navigation while a modifier key is down.
#pragma once

#include "Tools/V4CSelectObserver.h"

#include <memory>

class TSCENE3D;
class V4CMeasureCommandState;
class V4CMeasureMarkup;
class V4CSnapObserver;
class V4CZQRenderContext;

class V4CMeasureEventHandler final : public V4CSelectObserver
{
public:
    V4CMeasureEventHandler(V4CTeruInstance* instance, V4CZQRenderContext* context, TSCENE3D* scene);
    ~V4CMeasureEventHandler() override;

    void MouseEvent(long x, long y, unsigned long flags) override;
    void ToolEvent(const wchar_t* name) override;
    void KeyEvent(long key, unsigned long flags) override;
    void ProcessPreferenceChange() override;
    void ProcessPreRepaint() override;
    bool IsMeasureObserver() const override { return true; }
    void ProcessMeasureSettingsChange(); // the host's settings are others now

    bool IsMeasurementActive() const;                           // a measurement has begun
    std::shared_ptr<V4CMeasureMarkup> IsMarkupSelected() const; // the one under the mouse, or null

private:
    void UpdateMeasureSettings();
    void UpdatePreferences();
    void SetNavigationTool(const wchar_t* name);
    bool HandOff(unsigned long flags, V4CSnapObserver* snaps);
    bool TakeBack(unsigned long flags, V4CSnapObserver* snaps);
    void Press(float x, float y, V4CSnapObserver* snaps);
    void Hover();

    V4CZQRenderContext* const mRenderContext;
    TSCENE3D* const mScene;
    std::unique_ptr<V4CMeasureCommandState> mCommandState;
    std::weak_ptr<V4CMeasureMarkup> mSelectedMarkup;
    std::weak_ptr<V4CMeasureMarkup> mHoveredMarkup;
    bool mNavigationHandOff = false;
};
