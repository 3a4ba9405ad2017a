// The overlays of a view: snap hints, measurements and the host's pictures, in named groups, so
// that a tool can clear its own without touching the others. A change only marks the registry; once
// the host's event has been handled, one frame is painted for all of them.
#pragma once

#include "Rendering/V4CTransientItems.h"

#include <memory>
#include <string>
#include <vector>

class TPicture;
class TSCENE3D;
class TSPRITE;
class V4CMeasureMarkup;
class V4CZQRenderContext;

class V4CTransientItemGroup
{
public:
    explicit V4CTransientItemGroup(const char* name) : name(name) {}
    V4CTransientItemGroup(const V4CTransientItemGroup&) = delete;
    ~V4CTransientItemGroup();

    // The sprite that draws the group's items. With a scene it is made there when it is missing.
    TSPRITE* GetSprite(TSCENE3D* scene);
    void Clear(); // an empty group has no sprite

    // A node of the scene for overlays, which is no part of the model. The scene owns it.
    static e3_NODE* CreateSpriteNode(TSCENE3D* scene);

    const std::string name;
    std::vector<std::unique_ptr<V4CTransientItem>> items;

private:
    e3_LINK<e3_NODE> spriteNode;
};

class V4CTransientGraphics
{
public:
    V4CTransientGraphics(V4CZQRenderContext* context, TSCENE3D* scene);
    V4CTransientGraphics(const V4CTransientGraphics&) = delete;
    virtual ~V4CTransientGraphics();

    // Names are compared exactly. An unknown group is ignored.
    void AddTransientGroup(const char* name); // unless it exists
    void DeleteTransientGroup(const char* name);
    void ClearTransientGroup(const char* name);
    void ClearLastTransientItem(const char* name);
    V4CTransientItemGroup* GetItemGroup(const char* name);

    // Colours are 0x00BBGGRR; flagsB are V4ETransientFlag, flagsA are only kept.
    void AddLine(const char* name, const POINT3D& p0, const POINT3D& p1, unsigned long color,
                 int flagsA, int flagsB);
    void AddArc(const char* name, const POINT3D& centre, const POINT3D& start, const POINT3D& end,
                float radius, unsigned long color, int flagsA, int flagsB);
    void AddAnchor(const char* name, const POINT3D& point, unsigned long color, int flagsA,
                   int flagsB);
    void AddText(const char* name, const POINT3D& point, const char* text, unsigned long color,
                 int flags);                                        // draws nothing
    void AddMarkupNode(const char* name, V4CMeasureMarkup* markup); // takes it over

    void SetPicture2D(const char* name, TPicture* picture);
    void PositionPicture2D(const char* name, float x, float y); // fractions of the view
    void ShowPicture2D(const char* name, bool show);

    void SetDirty() { dirty = true; }   // somebody changed an item itself
    void ProcessDirtyGraphics();        // paints a frame when something has changed
    void ValidateTransientGraphics() {} // after each frame

private:
    // Adds an item to a group that exists.
    template<class Item, class... Arguments>
    void Add(const char* name, const Arguments&... arguments);
    V4CTransientPicture2D* FindPicture(const char* name); // null: the group has none

    V4CZQRenderContext* const context;
    TSCENE3D* const scene;
    bool dirty = false;
    std::vector<std::unique_ptr<V4CTransientItemGroup>> groups;
};
