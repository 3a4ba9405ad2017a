// The state machine of the measure tool: decides what a move or a click means, lets the measuring
// operations build previews and measurements, and owns the measurements that stay.
#pragma once

#include "include/V4CRuntime.h"
#include "Math/E3GCPoint.h"
#include "Tools/V4CMeasureMarkup.h"
#include "Tools/V4CSnap.h"

#include <memory>
#include <vector>

struct BOX3D;
class CAMERATRANSFORM;
class MATERIAL3D;
class TSCENE3D;
class V4CTeruInstance;
class V4CTransientGraphics;
class V4CZQRenderContext;

class V4CMeasureCommandState
{
public:
    enum State : int {
        IDLE = 0,
        PICKING = 1, // the first pick is in mFirstSnap
        PLACING = 4, // the value of the newest measurement follows the mouse
    };

    V4CMeasureCommandState(V4CTeruInstance* instance, V4CZQRenderContext* context, TSCENE3D* scene);
    V4CMeasureCommandState(const V4CMeasureCommandState&) = delete;
    virtual ~V4CMeasureCommandState(); // the scene has gone by then

    void ProcessReset(bool full);
    void ProcessMove(V4CSnap* snap);
    void ProcessMove(float x, float y); // nothing to snap to
    void ProcessSelection(V4CSnap* snap);
    void ProcessSelection(float x, float y);
    void ProcessBackspace();
    void UndoPick();      // the newest one measures nothing
    void ClearOverlays(); // previews and the marks of picks
    void ClearPreview();

    std::shared_ptr<V4CMeasureMarkup> FindMeasureMarkup(e3_NODE* node) const;
    void RemoveMeasureMarkup(std::shared_ptr<V4CMeasureMarkup> markup);
    void RepaintMarkupProcessing(); // before each frame

    // A text that is too long is ignored.
    void SetAddMarkupText(const char16_t* text);
    void SetMarkupUnits(const char16_t* text);
    void SetDegreesString(const char16_t* text);
    void SetFont(const char16_t* text);
    void SetDecimalPointText(const char* text);

    // --- The measuring operations. A preview follows the mouse, anything else completes.
    void type_dispatch(V4CSnap* snap, bool preview);
    void freepoint_freepoint(V4CSnap* snap, bool preview);
    void process_single_snap(float x, float y, bool preview);
    void edge_freepoint(V4CSnap* snap, bool preview);
    void edge_edge(V4CSnap* snap, bool preview);
    void perpendicular_dim(V4CSnap* snap, bool preview, double distance);
    void process_angular_mode(V4CSnap* snap, bool preview);
    bool angular_dim(V4CSnap* snap, bool preview); // false: the edges have no angle
    void process_circular_mode(V4CSnap* snap, bool preview);
    BOX3D get_screen_space_model_bounds();

    // --- The builders that they end in. Each shows a preview, or adds a measurement and lets its
    // value be placed. Delta is the vector between the picks, for the host. Points that aren't
    // const are turned or normalised in place.
    void point_point_markup(bool preview, const POINT3D& p1, const POINT3D& p2, float distance,
                            V4EEditType editType, POINT3D delta);
    void linear_markup(bool preview, const POINT3D& anchor1, const POINT3D& anchor2,
                       POINT3D& direction1, POINT3D& direction2, POINT3D& normal,
                       const POINT3D& valuePoint, const POINT3D& cursorPoint, float distance,
                       V4EEditType editType, POINT3D delta, int axisFlags);
    void angular_markup(bool preview, const POINT3D& first, const POINT3D& second,
                        const POINT3D& firstDirection, const POINT3D& secondDirection,
                        POINT3D& normal, const POINT3D& valuePoint, float degrees,
                        V4EEditType editType, POINT3D separation);
    void radial_markup(bool preview, const V4CSnapCirArc& arc, const POINT3D& cursorPoint,
                       V4EEditType editType, POINT3D delta, bool drawCircle);
    float process_distance_units(float distance);

    // --- What the builders share
    V4CTransientGraphics* GetOverlays() const; // may be null
    CAMERATRANSFORM* GetLens() const;          // of the active viewport; may be null
    POINT3D WorldToView(POINT3D point) const;  // in pixels, without the depth
    POINT3D MoveInView(POINT3D point, float x, float y) const; // by pixels; y runs down
    // The last step: a preview lasts until the next move, a measurement waits for the place of its
    // value. The host is asked for the outlines of the text, and may end all picks meanwhile.
    void ShowMarkup(std::unique_ptr<V4CMeasureMarkup> markup, bool preview);
    // Tells the host. It may answer with another tool, so this comes after ShowMarkup.
    void Report(V4EMeasureType type, float value, const POINT3D& at, POINT3D delta, bool preview);
    MATERIAL3D* GetLabelMaterial(); // all measurements share it

    // The overlay groups of the tool.
    static constexpr char PREVIEWS[] = "measurement";
    static constexpr char PICKS[] = "snap hilite";

    V4CZQRenderContext* const mRenderContext;
    TSCENE3D* const mScene;
    V4CTeruInstance* const mInstance;
    int mState = IDLE;
    int mMode = V4E_MEASUREMODE_BYPICKS;
    unsigned long mLineColor = 0xFFFFFF; // 0x00BBGGRR
    int mUnits = V4E_UNITS_INCHES;
    double mScaleNumerator = 1;
    double mScaleDenominator = 1;
    bool mAddMarkup = false; // measurements stay
    char16_t mAddMarkupText[512] = {};
    char16_t mMarkupUnits[512] = {};
    char16_t mDegreesString[64] = u"Deg";
    char16_t mDecimalPointText[64] = {};
    char16_t mFont[512] = {};
    float mTextPixelHeight = 20;
    std::unique_ptr<V4CSnap> mFirstSnap;
    std::vector<std::shared_ptr<V4CMeasureMarkup>> mMarkups; // the oldest first

private:
    void Clear(const char* group);
    void ShowPick(V4CSnap& snap);
    void ReportFirstPick(const V4CSnap& snap);
    void PlaceValue(const POINT3D& viewPoint, bool onTop); // of the newest measurement
    void EndPlacing(const POINT3D& viewPoint);

    e3_LINK<MATERIAL3D> mLabelMaterial;
};
