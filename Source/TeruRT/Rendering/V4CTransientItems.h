// The items of the overlay groups. Each adds points and lines to its group's sprite, and takes them
// away with its end.
#pragma once

#include "Graph/E3GCNode.h"
#include "Images/E3GCSprite.h"
#include "Math/E3GCPoint.h"

#include <memory>
#include <vector>

class TPicture;
class TSCENE3D;
class V4CMeasureMarkup;
class V4CTransientItemGroup;

// Drawing options of lines and arcs.
enum V4ETransientFlag : int {
    V4E_TRANSIENT_VIEWCOORDINATES = 0x02, // the points are in view coordinates
    V4E_TRANSIENT_SHOWFIRSTANCHOR = 0x04, // these two only for lines
    V4E_TRANSIENT_SHOWSECONDANCHOR = 0x08,
    V4E_TRANSIENT_STARTMARKER = 0x10,
    V4E_TRANSIENT_ENDMARKER = 0x20,
};

class V4CTransientItem
{
public:
    V4CTransientItem(V4CTransientItemGroup* group, unsigned long color, int flagsA, int flagsB)
        : group(group), color(color), flagsA(flagsA), flagsB(flagsB)
    {
    }
    V4CTransientItem(const V4CTransientItem&) = delete;
    virtual ~V4CTransientItem() = default;

    V4CTransientItemGroup* const group; // null for a picture
    const unsigned long color;          // 0x00BBGGRR
    const int flagsA;                   // only kept
    const int flagsB;                   // V4ETransientFlag
};

// What is drawn with points and lines of the group's sprite.
class V4CTransientDrawing : public V4CTransientItem
{
public:
    ~V4CTransientDrawing() override;

protected:
    // Makes the sprite, if it is missing. Without one nothing is drawn.
    V4CTransientDrawing(V4CTransientItemGroup* group, TSCENE3D* scene, unsigned long color,
                        int flagsA, int flagsB);

    E3MARKANCHOR* AddAnchor(POINT3D place, bool isShown);
    void AddLine(std::vector<E3MPOINT*> knots, unsigned long lineColor, int markers); // of flagsB
    void Show() const; // after the last change

private:
    const e3_LINK<TSPRITE> sprite; // a script may have taken it out of the scene
    std::vector<E3MARKANCHOR*> anchors;
    std::vector<E3MLINE*> lines;
};

class V4CTransientLine final : public V4CTransientDrawing
{
public:
    V4CTransientLine(V4CTransientItemGroup* group, const POINT3D& p0, const POINT3D& p1,
                     TSCENE3D* scene, unsigned long color, int flagsA, int flagsB);
};

// A part of a circle, as short lines.
class V4CTransientArc final : public V4CTransientDrawing
{
public:
    V4CTransientArc(V4CTransientItemGroup* group, const POINT3D& centre, const POINT3D& start,
                    const POINT3D& end, float radius, TSCENE3D* scene, unsigned long color,
                    int flagsA, int flagsB);
};

class V4CTransientAnchor final : public V4CTransientDrawing
{
public:
    V4CTransientAnchor(V4CTransientItemGroup* group, const POINT3D& point, TSCENE3D* scene,
                       unsigned long color, int flagsA, int flagsB);
};

// A finished measurement, which draws itself.
class V4CTransientNode final : public V4CTransientItem
{
public:
    V4CTransientNode(V4CTransientItemGroup* group, V4CMeasureMarkup* markup); // takes it over
    ~V4CTransientNode() override;

private:
    const std::unique_ptr<V4CMeasureMarkup> markup;
};

// A picture of the host over the view, with a sprite node of its own.
class V4CTransientPicture2D final : public V4CTransientItem
{
public:
    V4CTransientPicture2D(V4CTransientItemGroup* group, TSCENE3D* scene, TPicture* picture);
    ~V4CTransientPicture2D() override;

    void SetPicture(TPicture* picture);
    e3_NODE* GetNode() const { return node; } // null like the sprite
    TSPRITE* GetSprite() const;               // null when a script has taken it out of the scene

private:
    e3_LINK<e3_NODE> node;
};
