// All nodes below the scene as one flat list that outlives the frame, with the place of each in the
// world and the box of its object there. Frames and picks test the boxes and then touch only the
// nodes that matter; what they do with those, and in which order, is the same as in a walk over the
// tree.
//
// Nodes tell the list what changes. It is brought up to date before it is used, but never while a
// frame is painted: the render queue points into it.
#pragma once

#include "Graph/E3GCInterface.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"

#include <array>
#include <memory>
#include <vector>

class CAMERATRANSFORM;
class e3_CONTEXT;
struct e3_HITTEST;
class e3_NODE;
class e3_VIEWPORT;
struct PLANE3D;
class TreeLevel;
class TSCENE3D;

class e3_PARTLIST
{
public:
    explicit e3_PARTLIST(TSCENE3D& scene) : scene(scene) {}
    e3_PARTLIST(const e3_PARTLIST&) = delete;

    // --- What nodes tell
    void Joined(const e3_NODE* branch);
    void Left(e3_NODE* branch);              // before it leaves the tree
    void Moved(const e3_NODE* node);         // with all below it
    void ObjectChanged(const e3_NODE* node); // another one, or another box
    void Clear();                            // the tree has changed, and nobody has told how

    // --- Before a frame or a pick
    void Update();
    bool IsCurrent() const { return isCurrent; }
    std::vector<e3_NODE*> GetLightsAndSprites(); // in the order of the scene's nodeList

    // Of the parts that count in the scene's bounds: e3_FILTER_RENDERABLES and BONES, with HIDDEN
    // the hidden ones too.
    BOX3D GetBounds(uint32_t filter);

    // Queues what can be seen, and draws the marks of what is selected.
    E3RESULT Draw(e3_VIEWPORT* viewport, e3_CONTEXT* context);

    void HitTest(e3_HITTEST* pick);

    // Meanwhile the list stays as it is, and so do nodes that leave the scene.
    class USE
    {
    public:
        explicit USE(e3_PARTLIST& list);
        USE(const USE&) = delete;
        ~USE();

    private:
        e3_PARTLIST& list;
        const bool isOutermost;
    };

private:
    struct PLACE {
        e3_NODE* node = nullptr; // null: a gap
        int first = 0;           // where the branch begins that ends here
        int parent = -1;         // -1: the scene
        bool isCounted = true;   // in the scene's bounds, when its object is of that kind
        bool isApart = false;    // in the list of that name, like the next two
        bool isMoved = false;
        bool isChanged = false;
        bool isPlaced = false;            // the children have a matrix
        MATRIX3D children;                // from the children to the world
        std::unique_ptr<MATRIX3D> object; // from the object, where that is another

        const MATRIX3D* Children() const { return isPlaced ? &children : nullptr; }
    };
    struct SEEN { // perhaps
        int place;
        bool isInside; // certainly, and wholly
    };
    // How far the nearest and the farthest corner of some boxes lie inside the planes.
    struct DISTANCES {
        static constexpr int COUNT = 1024;
        float nearest[COUNT], farthest[COUNT];
    };

    int Count() const { return static_cast<int>(places.size()); }
    const MATRIX3D* ParentMatrix(const PLACE& place) const
    {
        return place.parent < 0 ? nullptr : places[place.parent].Children();
    }
    int Find(const e3_NODE* node) const;
    void Note(std::vector<int>& list, bool PLACE::*isNoted, const e3_NODE* node);
    void Restart();
    void Append(e3_NODE* branch);
    void SetPlaces(int begin, int top);
    void SetObject(int i, const TreeLevel& level);
    BOX3D GetBox(const PLACE& place, const MATRIX3D* matrix) const;
    void SetBox(int i, const BOX3D& box);
    std::vector<int> GetVisits() const;
    std::vector<int> FindNear(const e3_HITTEST& pick) const;
    DISTANCES Measure(const std::vector<PLANE3D>& planes, int start, int size) const;
    std::vector<SEEN> FindSeen(const CAMERATRANSFORM& lens) const;
    E3RESULT DrawPlace(const PLACE& place, bool isInside, e3_VIEWPORT* viewport,
                       e3_CONTEXT* context);

    TSCENE3D& scene;
    std::vector<PLACE> places; // children before their parent, as a frame draws them
    // Of the objects in the world: min x, y, z, max x, y, z. Empty where there is nothing to see.
    std::array<std::vector<float>, 6> boxes;
    std::vector<float> margins;        // how far the box grows in the world for a tolerance of 1
    std::vector<uint8_t> kinds;        // e3_FILTER of what counts in the scene's bounds; else 0
    float reach = 0;                   // no box lies farther from the origin
    std::vector<int> apart;            // places whose box doesn't tell whether they can be seen
    std::vector<int> moved, changed;   // since the last update
    const e3_NODE* asked = nullptr;    // for its box, by Update
    std::vector<e3_PTR<e3_NODE>> left; // while the list was in use
    size_t gaps = 0;
    bool isInUse = false;
    bool hasWholes = false; // nodes that are one place with all below them
    bool isStale = true;    // must be made anew
    bool isCurrent = false; // nothing has changed
};
