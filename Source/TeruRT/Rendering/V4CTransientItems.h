// The items of the overlay groups. Each adds points and lines to its group's sprite, and takes them
// away with its end.
#pragma once

#include "Graph/E3GCNode.h"
#include "Images/E3GCMarkup.h"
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

class V4CTransientLine final : public V4CTransientItem
{
public:
    V4CTransientLine(V4CTransientItemGroup* group, const POINT3D& p0, const POINT3D& p1,
                     TSCENE3D* scene, unsigned long color, int flagsA, int flagsB);
    ~V4CTransientLine() override;

private:
    E3MARKANCHOR* first = nullptr;
    E3MARKANCHOR* second = nullptr;
    E3MLINE* line = nullptr;
};

// A part of a circle, as short lines.
class V4CTransientArc final : public V4CTransientItem
{
public:
    V4CTransientArc(V4CTransientItemGroup* group, const POINT3D& centre, const POINT3D& start,
                    const POINT3D& end, float radius, TSCENE3D* scene, unsigned long color,
                    int flagsA, int flagsB);
    ~V4CTransientArc() override;

private:
    std::vector<E3MARKANCHOR*> anchors;
    std::vector<E3MLINE*> lines;
};

class V4CTransientAnchor final : public V4CTransientItem
{
public:
    V4CTransientAnchor(V4CTransientItemGroup* group, const POINT3D& point, TSCENE3D* scene,
                       unsigned long color, int flagsA, int flagsB);
    ~V4CTransientAnchor() override;

private:
    E3MARKANCHOR* anchor = nullptr;
};

// A finished measurement, which draws itself.
class V4CTransientNode final : public V4CTransientItem
{
public:
    V4CTransientNode(V4CTransientItemGroup* group, V4CMeasureMarkup* markup); // takes it over
    ~V4CTransientNode() override;

private:
    V4CMeasureMarkup* const markup;
};

// A picture of the host over the view, with a sprite node of its own.
class V4CTransientPicture2D final : public V4CTransientItem
{
public:
    V4CTransientPicture2D(V4CTransientItemGroup* group, TSCENE3D* scene, TPicture* picture);
    ~V4CTransientPicture2D() override;

    void SetPicture(TPicture* picture);
    e3_NODE* GetNode() const { return node; }

private:
    e3_LINK<e3_NODE> node;
};
