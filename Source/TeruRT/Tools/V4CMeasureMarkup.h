// A measurement in the scene: a sprite node with leader lines, and a flat 3D text node with the
// value. The kinds derive from V4CMeasureMarkup, and their GenerateDisplay says what is drawn: each
// time all of it, into a new sprite.
#pragma once

#include "Graph/E3GCPointer.h"
#include "Images/E3GCSprite.h"
#include "include/V4CRuntime.h"
#include "Math/E3GCPoint.h"

#include <vector>

struct BOX3D;
class e3_NODE;
class V4CMeasureCommandState;
class V4CMeasureSprite;

// How the value follows the mouse while it is placed.
enum V4EEditType : int {
    V4E_EDIT_INPLANE = 0,   // anywhere in the measurement's plane
    V4E_EDIT_LIFTED = 1,    // beside the measured line, towards the viewer
    V4E_EDIT_ALONGLINE = 2, // on the measured line
    V4E_EDIT_SWUNG = 3,     // the dimension line turns about the measured line
};

struct V4CMeasureMarkupDefinition {
    int measureType = 0;
    double normal[3], anchor1[3], direction1[3], anchor2[3], direction2[3], textDirection[3],
        textVertical[3], valuePoint[3];
    double value = 0;
    int units = V4E_UNITS_NONE;
};

// What a measurement says, and where. The kinds tell what their anchors and directions are.
struct V4CMeasurement {
    POINT3D mNormal{}; // of its plane
    POINT3D mAnchor1{};
    POINT3D mDirection1{};
    POINT3D mAnchor2{};
    POINT3D mDirection2{};
    POINT3D mTextDirection{};
    POINT3D mTextVertical{};
    POINT3D mValuePoint{};
    double mValue = 0;
    V4EEditType mEditType = V4E_EDIT_INPLANE;
};

class V4CMeasureMarkup : protected V4CMeasurement
{
public:
    V4CMeasureMarkup(V4CMeasureCommandState* state, const V4CMeasurement& measurement);
    V4CMeasureMarkup(const V4CMeasureMarkup&) = delete;
    virtual ~V4CMeasureMarkup(); // takes the nodes out of the scene

    virtual int GetMeasureType() const { return 4; }
    virtual int GetAnchors(POINT3D& /*first*/, POINT3D& /*second*/) const { return 0; } // how many
    virtual void GenerateDisplay(bool /*reversed*/) {} // reversed: the text reads from behind
    virtual bool ValidateUpdatePoint(POINT3D&) { return true; }

    void OnRepaint(); // before each frame
    void refresh();   // shows it: once it is made, and after mHighlighted has changed
    unsigned long GetMarkupColor() const;                           // 0x00BBGGRR
    void UpdateValuePosition(const POINT3D& viewPoint, bool onTop); // the value follows the mouse
    void GetMarkupDefinition(V4CMeasureMarkupDefinition* out) const;

    e3_LINK<e3_NODE> mSpriteNode; // null until it is displayed, and once the model has gone
    bool mHighlighted = false;    // selected, or under the mouse

protected:
    // --- What GenerateDisplay is made of. It begins with GenerateSprite and ends with EndDisplay.
    // All lines have the measurement's colour.
    POINT2D GenerateSprite(const char16_t* text); // the size of the text in the model
    void AddLeaderLines(const POINT3D& end1, const POINT3D& end2); // from the anchors
    E3MLINE* AddLine(const std::vector<POINT3D>& points, uint32_t startMarker = 0,
                     uint32_t endMarker = 0);                        // E3MLINE_MARKER
    void AddExtensionLine(const POINT3D& end1, const POINT3D& end2); // to a value beyond an end
    void AddText(const POINT3D& position, const char16_t* text, bool reversed);
    void EndDisplay(); // tells those who listen to the sprite

    // The value with its units, and the label while measurements stay. There must be room for
    // capacity + 1 units; what doesn't fit is left out.
    static constexpr int TEXTCAPACITY = 1024;
    void SetupMeasureString(float value, char16_t* out, int capacity) const;
    void SetupValueString(double value, const char16_t* units, char16_t* out, int capacity) const;
    void GetStringBounds(const char16_t* text, float& width, float& height) const; // in the model

    V4CMeasureCommandState* const mCommandState;
    POINT3D mFacingNormal; // decides which side faces the viewer
    const V4EUnits mUnits;
    bool mOnTop = true; // painted over the model
    unsigned long mLineColor;
    e3_LINK<V4CMeasureSprite> mSprite; // of mSpriteNode
    char16_t mLabelText[512] = {};
    char16_t mUnitsText[64] = {};

private:
    friend class V4CMeasureSprite;

    void RemoveSprite();
    void Rebuild(bool reversed);
    bool IsUpsideDown(float slack) const; // by more than the slack, a sine
    void SwingAround(const POINT3D& origin, const POINT3D& direction);
    MATRIX3D GetTextScaling() const; // keeps the text as large on screen as it was built

    bool mReversed = false;         // what the display was built with
    POINT3D mTextPosition;          // these three since AddText
    float mTextHeight = 0;          // in the model
    float mTextViewFraction = 0.1f; // of the viewport's height
};

// Draws the value text at a constant size, hides the measurement when an anchor is cut away, and
// can be hit at its text.
class V4CMeasureSprite final : public TSPRITE
{
public:
    V4CMeasureSprite(e3_NODE* textNode, V4CMeasureMarkup* markup);

    void DeleteThis() override;
    bool HitTest(e3_HITTEST* hit, const MATRIX3D* matrix) override;
    bool Render(e3_VIEWPORT* viewport, e3_NODE* node, e3_CONTEXT* context) override;

    e3_LINK<e3_NODE> mTextNode;
    V4CMeasureMarkup* mMarkup; // null once it has another sprite

protected:
    ~V4CMeasureSprite() override = default;

private:
    bool IsCutAway() const;
    void DrawText(e3_VIEWPORT* viewport) const;
};

// How far the corners of a box lie in front of a point, against the direction; 0 when all lie
// behind it.
float v4c_get_dist_to_front_of_model(const BOX3D& box, const POINT3D& direction,
                                     const POINT3D& origin);
