// Finds the snap under the mouse on the scene engine, while the tool "Measure" is chosen: first on
// the outline of the cross-section, then on the mesh that is hit.
#pragma once

#include "Tools/V4CSnapObserver.h"

#include <vector>

struct e3_HITTESTITEM;
struct RAY3D;
class V4CZQRenderContext;

class V4CZQSnapObserver final : public V4CSnapObserver
{
public:
    V4CZQSnapObserver(V4CTeruInstance* instance, V4CZQRenderContext* context, TSCENE3D* scene);
    ~V4CZQSnapObserver() override;

    void MouseEvent(long x, long y, unsigned long flags) override;
    void ToolEvent(const wchar_t* name) override;
    void KeyEvent(long key, unsigned long flags) override;
    void ProcessPreferenceChange() override;
    void SetActive(bool active) override;
    void SetMarkupSelectEnable(bool enable) override { mMarkupSelectEnabled = enable; }
    e3_NODE* GetHitNode() const override { return mActive ? mHitNode.get() : nullptr; }
    bool IsHidden(const POINT3D& place) const override;

private:
    std::unique_ptr<V4CSnap> FindSnap(long x, long y, bool freePointsOnly);
    std::unique_ptr<V4CSnap> HitTestXSection(float x, float y) const;
    std::vector<e3_HITTESTITEM> HitTest(const POINT2D& place, int tolerance, RAY3D& ray) const;
    bool IsAcceptable(const e3_HITTESTITEM& hit) const;
    long PixelsBetween(POINT3D place, const POINT2D& cursor) const;
    void UpdatePreferences();
    void ClearHint();

    V4CZQRenderContext* const mRenderContext;
    TSCENE3D* const mScene;
    e3_LINK<e3_NODE> mHitNode;
    bool mPreferencesRead = false;
    bool mMarkupSelectEnabled = false;
};
