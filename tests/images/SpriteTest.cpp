/*
 * Drives a TSPRITE through placing, label drawing, picking, editing and conversion to lines, and
 * compares the outcome with numbers that can be worked out by hand. The fixture joins one sprite
 * to a fake scene and a fake viewport whose lens takes world units as pixels, so no projection
 * enters the sums. A typical test adds points and lines, then calls Update or Render, which turns
 * local places into world places and lays out the label. Drawing ends up in the lists of the
 * viewport and its driver, and picks that the sprite asks for end up in the scene's list.
 */
#include "RunningEngine.h"
#include "TestContext.h"
#include "TestDriver.h"
#include "TestObject.h"
#include "TestScene.h"
#include "TestView.h"

#include <cmath>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

// A pixel is a unit of the world. Everything beyond z = 100 is out of sight.
class PixelLens : public TestLens
{
public:
    using TestLens::Clip;
    // Zero means visible. Only depth is tested, so a point outside the viewport's width or height
    // still counts as visible here.
    int Clip(const POINT3D& point) override { return point.z > 100 ? CLIP_FAR : 0; }
    bool HitPoint(const MATRIX3D*, const POINT3D* point, e3_HITTEST* hit) override
    {
        // The limits are exclusive and apply to each axis: (201, 101) hits a point at (200, 100),
        // but (202, 100) does not.
        return std::abs(point->x - hit->x) < 2 && std::abs(point->y - hit->y) < 2;
    }
    bool HitLine(const MATRIX3D*, const POINT3D* a, const POINT3D* b, e3_HITTEST* hit) override
    {
        // Hits only level lines that run from left to right, ends excluded. A test that wants to
        // pick a line must list its points with rising x.
        return a->y == hit->y && b->y == hit->y && a->x < hit->x && hit->x < b->x;
    }
};

class Driver : public TestDriver
{
public:
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override
    {
        // A float arrives as the address of the number, other types as the word itself. Converting
        // the word of a float directly would record its address.
        const float number =
            type == e3_VALUE_FLOAT ? *reinterpret_cast<float*>(value) : static_cast<float>(value);
        // Rounding gives short texts such as "1003=3". Drawing calls go into the same list, so a
        // test can check that a setting comes before or after them.
        calls.push_back(std::to_string(id) + "=" + std::to_string(std::lround(number)));
        return 1;
    }
};

class View : public e3_VIEWPORT
{
public:
    View()
    {
        lens = e3Share(&pixels);
        driver = &recorder;
        width = 640;
        height = 480;
    }
    // The lens pointer lies in the base class, which is destroyed after the members of View.
    // Clearing it here lets go of pixels while that member still exists.
    ~View() override { lens = nullptr; }

    void g_DrawMarker(const POINT3D* point, uint32_t color) override
    {
        markers.emplace_back(*point, color);
    }

    PixelLens pixels;
    Driver recorder;
    std::vector<std::pair<POINT3D, uint32_t>> markers;
};

class Scene : public TestScene
{
public:
    // The class name is ignored: whatever is asked for, the answer is a new TOBJ3D of this scene.
    e3_OBJECT* CreateObject(const char*) override { return new TOBJ3D(this); }
    bool _IsShowSprites(e3_VIEWPORT*) override { return showSprites; }
    e3_NODE* GetObjectFromPoint(e3_HITTEST* hit) override
    {
        // The flags go into z, so that one POINT3D shows the whole request. The answer is whatever
        // the test has put into found; as long as its node is null, the pick has hit nothing.
        picks.push_back({hit->x, hit->y, static_cast<float>(hit->flags)});
        hit->hit = found;
        return found.node;
    }

    bool showSprites = true;
    std::vector<POINT3D> picks;
    e3_HITTESTITEM found;
};

// Three corners for anchors.
class Triangle : public TestObject
{
public:
    // Follows the vector, so a test can shrink the mesh under an anchor that still holds the index
    // of a lost corner. GetPoint does not check its index, so callers must compare it with this
    // count first.
    uint32_t GetNumberOfPoints(e3_CONTEXT*) override
    {
        return static_cast<uint32_t>(points.size());
    }
    POINT3D GetPoint(uint32_t index) override { return points[index]; }

    std::vector<POINT3D> points{{0, 0, 0}, {6, 0, 0}, {0, 6, 0}};
};

MATRIX3D Translation(float x, float y, float z)
{
    MATRIX3D matrix;
    matrix.SetTranslate(POINT3D(x, y, z));
    return matrix;
}

class Sprite : public testing::Test
{
protected:
    Sprite()
    {
        scene->sceneFlags |= SCENE_FLAG_POSTPROCESSED;
        // With a thousandth as the scale, the measuring texts name their unit "mm".
        scene->unitScale = 0.001f;
    }

    // The order of the calls matters to tests that name a point by its index, as Hit does.
    E3MPOINT* Add(const POINT3D& place, uint32_t flags)
    {
        E3MPOINT* const point = flags & E3MPOINT_ANCHOR ? sprite->AddAnchor() : sprite->AddKnot();
        point->localPos = place;
        point->pointFlags = flags;
        // The index ~0u says that the anchor is tied to no triangle, so its place comes from
        // localPos. A test that wants it on a mesh fills in the three indices afterwards.
        if (flags & E3MPOINT_ANCHOR)
            point->itemIndex[0] = ~0u;
        return point;
    }

    // A material with a picture of that size as its label.
    void AddLabel(int width, int height)
    {
        const e3_PTR<TPicture> picture(new TPicture(width, height, 1));
        sprite->material = material.get();
        material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_PICTURE),
                           reinterpret_cast<e3_WORD>(picture.get()), e3_VALUE_BOOL);
        sprite->spriteFlags |= e3_SPRITE_OWNPICTURE;
    }

    void Hit(uint16_t kind, int index)
    {
        // Takes the place of a real pick: ApplyTransform and GetWidgetMatrix choose what they act
        // on by the kind and index of the last hit.
        e3_HITTEST hit;
        hit.hit.kind = kind;
        hit.hit.index = index;
        sprite->SetLastHitInfo(&hit);
    }

    // Members are built from top to bottom and destroyed in reverse. So the engine outlives
    // everything below it, and the scene exists before the sprite that is made with it.
    RunningEngine engine;
    e3_PTR<Scene> scene{new Scene};
    e3_PTR<MATERIAL3D> material{new MATERIAL3D(nullptr)};
    View view;
    e3_PTR<TSPRITE> sprite{new TSPRITE(scene.get())};
};

} // namespace

// --- The object

TEST_F(Sprite, IsMadeByItsClassName)
{
    const e3_PTR<e3_EXTENSION> made(api->CreateExtension("e3_sprite"));
    ASSERT_TRUE(made);
    // The name is spelled with other capitals than in the call that made the object, so the two
    // can only agree if case is ignored.
    EXPECT_TRUE(made->IsTypeOf("E3_Sprite"));
    EXPECT_TRUE(sprite->IsTypeOf(e3_TYPE_OBJECT));
    EXPECT_FALSE(sprite->IsTypeOf(e3_TYPE_MESH));
    // The buffer starts with a letter in it, which shows that GetHandler writes to it even when it
    // returns false.
    char handler[8] = "x";
    EXPECT_FALSE(sprite->GetHandler(handler));
    EXPECT_STREQ(handler, "");
    EXPECT_TRUE(sprite->Compare(sprite.get(), 0));
    EXPECT_FALSE(sprite->Compare(static_cast<e3_GENERIC*>(nullptr), 0));
}

TEST_F(Sprite, ForgetsARemovedPointEverywhere)
{
    E3MPOINT* const removed = Add({1, 2, 3}, E3MPOINT_ANCHOR);
    E3MPOINT* const knot = Add({1, 1, 1}, E3MPOINT_OFFSET);
    knot->reference = removed;
    E3MLINE* const line = sprite->AddLine();
    // This makes two slots without points. Asking for the vertex of such a slot gives null, so
    // users of a line must expect gaps.
    line->SetNumKnots(2);
    EXPECT_EQ(line->GetVertex(0), nullptr);
    line->knots = {knot, removed};
    sprite->RemovePoint(removed);
    EXPECT_EQ(knot->reference, nullptr);
    // The slot of the removed point stays in the line as null, and the other knots keep their
    // positions.
    EXPECT_THAT(line->knots, ElementsAre(knot, nullptr));

    e3_HITTEST hit;
    hit.viewport = &view;
    hit.flags = e3_HIT_SPRITES;
    hit.x = 300;
    // Drawing and picking have to cope with the gap in the line. The knot has lost its reference,
    // so its own localPos becomes its world place.
    sprite->Render(&view, nullptr, nullptr);
    EXPECT_FALSE(sprite->HitTest(&hit, nullptr));
    EXPECT_EQ(knot->worldPos, POINT3D(1, 1, 1));
}

// --- Placement

TEST_F(Sprite, PointsFollowNodesAndMeshes)
{
    e3_PTR<e3_NODE> node(e3_NODE::Create(nullptr));
    const e3_PTR<Triangle> mesh(new Triangle);
    node->SetObject(mesh.get());
    const MATRIX3D place = Translation(10, 0, 0);
    node->SetMatrix(&place, false);

    E3MPOINT* const onMesh = Add({9, 9, 9}, E3MPOINT_ANCHOR);
    onMesh->itemIndex[0] = 0;
    onMesh->itemIndex[1] = 1;
    onMesh->itemIndex[2] = 2;
    // The corners (0, 0, 0), (6, 0, 0) and (0, 6, 0) with these weights give (1.5, 1.5, 0), and
    // the node adds 10 to x. The anchor's localPos of (9, 9, 9) has no part in this while all
    // three corners exist.
    onMesh->weights = {0.5f, 0.25f, 0.25f};
    E3MPOINT* const beside = Add({1, 2, 3}, E3MPOINT_ANCHOR);
    E3MPOINT* const offset = Add({0, 0, 2}, E3MPOINT_OFFSET);
    // An offset point starts at the world place of its reference: (11, 2, 3) plus (0, 0, 2) is
    // (11, 2, 5).
    offset->reference = beside;
    for (E3MPOINT* const point : {onMesh, beside, offset})
        point->attachNode = node.get();

    sprite->Update(&view);
    EXPECT_EQ(onMesh->worldPos, POINT3D(11.5f, 1.5f, 0));
    EXPECT_EQ(beside->worldPos, POINT3D(11, 2, 3));
    EXPECT_EQ(offset->worldPos, POINT3D(11, 2, 5));

    // Index 2 is now out of range, and (9, 9, 9) is weighted in its stead: 1.5 + 0.25 * 9 = 3.75
    // for x, and 2.25 for y and z. The node's shift of 10 comes on top.
    mesh->points.resize(2); // the lost corner gives way to the anchor's own place
    sprite->Update(&view);
    EXPECT_EQ(onMesh->worldPos, POINT3D(13.75f, 2.25f, 2.25f));

    // An attached point does not keep its node alive. Once the node is gone, localPos counts as a
    // place in the world.
    node.reset();
    sprite->Update(&view);
    EXPECT_EQ(beside->worldPos, POINT3D(1, 2, 3));
}

TEST_F(Sprite, PutsTheLabelAtTheCentreOfItsHandles)
{
    E3MPOINT* const a = Add({1, 2, 3}, E3MPOINT_ANCHOR | E3MPOINT_HANDLE);
    Add({4, 6, 3}, E3MPOINT_ANCHOR | E3MPOINT_HANDLE);
    Add({0.5f, 0.5f, 0.5f}, E3MPOINT_OFFSET | E3MPOINT_HANDLE)->reference = a;
    sprite->Update(&view);
    // The offset handle lies at (1.5, 2.5, 3.5), so the three handles add up to (6.5, 10.5, 9.5).
    // The label takes a third of that; six times the result gives whole numbers to compare.
    EXPECT_EQ(sprite->labelPosition * 6, POINT3D(13, 21, 19));
}

TEST_F(Sprite, MirrorsTheLastKnotOfALine)
{
    E3MLINE* const line = sprite->AddLine();
    line->lineFlags = E3MLINE_MIRROR;
    // The last knot's own place is ignored. It becomes the reflection of the first knot in the
    // second, 2 * (1, 0, 0) - (0, 0, 0). The braces make the calls of Add run from left to right.
    line->knots = {Add({0, 0, 0}, 0), Add({1, 0, 0}, 0), Add({9, 9, 9}, E3MPOINT_BYLINE)};
    sprite->Update(&view);
    EXPECT_EQ(*line->GetVertex(2), POINT3D(2, 0, 0));
}

TEST_F(Sprite, WritesWhatItMeasures)
{
    AddLabel(8, 8);
    Add({1, 2, 3}, E3MPOINT_ANCHOR);
    // Update rewrites the text from the points and the kind of markup, so the kind must be set
    // first.
    const auto text = [&](e3_MARKUPKIND kind) {
        sprite->markupKind = kind;
        sprite->Update(&view);
        return std::wstring(sprite->text.GetBuffer());
    };
    EXPECT_EQ(text(e3_MARKUP_DISTANCE), L"Distance 0  mm");
    // The points differ by (3, 4, 0), which makes a distance of 5. With a single point the
    // distance was 0.
    Add({4, 6, 3}, E3MPOINT_ANCHOR);
    EXPECT_EQ(text(e3_MARKUP_DISTANCE), L"Distance 5  mm");
    EXPECT_EQ(text(e3_MARKUP_COORDINATE), L"Coordinate 1,2,3 mm");
    // A scale without a unit name prints "*" in its place; the numbers themselves are not scaled.
    scene->unitScale = 0.3f;
    EXPECT_EQ(text(e3_MARKUP_COORDINATE), L"Coordinate 1,2,3 *");
}

TEST_F(Sprite, PlacesTheLabelInTheViewport)
{
    AddLabel(128, 32);
    sprite->spriteFlags |= e3_SPRITE_LABEL;
    // With e3_SPRITE_LABEL, x and y are fractions of the viewport: 0.25 * 640 = 160 and 0.75 * 480
    // = 360. The depth of 3 has no effect, as the corners lie at z = 1.
    sprite->labelPosition = {0.25f, 0.75f, 3};
    sprite->hotSpot = {0.125f, 0.375f};
    sprite->texOffset = {0.0625f, 0.03125f};
    scene->exportScale = 1.5f;
    // The size times the export scale is 150 x 30, and the hot spot moves the first corner back by
    // 0.125 * 150 = 18.75 and 0.375 * 30 = 11.25. Doubling stretches the label from that same
    // corner. A size with a zero in it gives way to the picture's pixels times texScale, 64 x 8,
    // without the export scale, though the hot spot still goes by labelSize. The last texture
    // coordinate is texScale plus texOffset.
    const struct {
        const char* name;
        POINT2D size, texScale;
        uint32_t sceneFlags;
        POINT2D first, last, lastTexture;
    } cases[] = {
        {"sized",
         {100, 20},
         {1, 1},
         0,
         {141.25f, 348.75f},
         {291.25f, 378.75f},
         {1.0625f, 1.03125f}},
        {"doubled",
         {100, 20},
         {1, 1},
         SCENE_FLAG_DOUBLESIZE,
         {141.25f, 348.75f},
         {441.25f, 408.75f},
         {1.0625f, 1.03125f}},
        {"as its picture",
         {100, 0},
         {0.5f, 0.25f},
         0,
         {141.25f, 360},
         {205.25f, 368},
         {0.5625f, 0.28125f}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        sprite->labelSize = c.size;
        sprite->texScale = c.texScale;
        scene->sceneFlags = SCENE_FLAG_POSTPROCESSED | c.sceneFlags;
        sprite->Update(&view);
        ASSERT_TRUE(sprite->labelPlaced);
        EXPECT_EQ(sprite->labelQuad[0], POINT3D(c.first.x, c.first.y, 1));
        EXPECT_EQ(sprite->labelQuad[2], POINT3D(c.last.x, c.last.y, 1));
        EXPECT_EQ(sprite->labelTexCoords[2], c.lastTexture);
    }
    // A fraction of 2 lies at x = 1280, outside the viewport, so the label is not placed.
    sprite->labelPosition.x = 2;
    sprite->Update(&view);
    EXPECT_FALSE(sprite->labelPlaced);

    // Without this flag labelPosition is a point of the world and goes through the lens, which
    // rejects z = 101 and accepts z = 50.
    sprite->spriteFlags &= ~e3_SPRITE_LABEL;
    sprite->labelPosition = {10, 10, 101};
    sprite->Update(&view);
    EXPECT_FALSE(sprite->labelPlaced) << "too far away";
    sprite->labelPosition.z = 50;
    sprite->Update(&view);
    EXPECT_TRUE(sprite->labelPlaced);
}

// --- The label's text

TEST_F(Sprite, DrawsItsText)
{
    EXPECT_FALSE(sprite->SetText(L"no material"));
    sprite->material = material.get();
    sprite->labelColor = 0x0000FF;
    EXPECT_TRUE(sprite->SetText(L"Wide text"));
    e3_PICTURE* const label = material->GetPicture(MAP_DIFFUSE);
    ASSERT_TRUE(label);
    EXPECT_GT(label->width, 2 * label->height);
    EXPECT_EQ(sprite->labelSize, POINT2D(float(label->width), float(label->height)));
    EXPECT_TRUE(label->flags & e3_PICTURE_GENERATED);
    EXPECT_TRUE(label->IsAlphaChannelValid());
    // The corner texel has the label's colour, so that colour fills the background behind the
    // letters.
    EXPECT_EQ(label->GetTexel(0, 0), 0x0000FFu);
    // The same text again changes nothing, and false says so.
    EXPECT_FALSE(sprite->SetText(L"Wide text"));

    // The sizes are copied because the next text gets a new picture, after which label must not be
    // used. The later checks ask the material for its picture again.
    const int width = label->width, height = label->height;
    e3_STRING below;
    below.Set(L"and more");
    sprite->SetParam(e3_PARAM_SPRITELINE2, reinterpret_cast<e3_WORD>(&below), e3_VALUE_STRING);
    EXPECT_TRUE(sprite->SetText(L"Wide texts"));
    EXPECT_GT(material->GetPicture(MAP_DIFFUSE)->width, width);
    EXPECT_GT(material->GetPicture(MAP_DIFFUSE)->height, height * 3 / 2);

    tagLOGFONTW font;
    font.height = 100;
    EXPECT_TRUE(sprite->SetFont(&font));
    // Two lines of text are set by now, so a font height of 100 has to give more than 200 pixels.
    EXPECT_GT(material->GetPicture(MAP_DIFFUSE)->height, 200);
    EXPECT_TRUE(sprite->GetFont(&font));
    sprite->SetFont(nullptr);
    EXPECT_FALSE(sprite->GetFont(&font));

    e3_STRING nothing;
    sprite->SetParam(e3_PARAM_SPRITELINE2, reinterpret_cast<e3_WORD>(&nothing), e3_VALUE_STRING);
    sprite->SetText(L"");
    EXPECT_EQ(material->GetPicture(MAP_DIFFUSE), nullptr);
}

namespace
{

// Draws every label as 128 x 32 pixels, of which it uses 100 x 20.
class Helper : public e3_SPRITEHELPER
{
public:
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return "test_helper"; }
    e3_PICTURE* CreateLabelPicture(e3_SPRITE*, float* size) override
    {
        // These are the pixels in use, not the size of the picture. The sprite takes them as its
        // labelSize and derives texScale from them.
        size[0] = 100;
        size[1] = 20;
        // The helper keeps no pointer to the picture, so freeing it is up to the caller.
        return new TPicture(128, 32, 1);
    }
};

e3_WORD MakeHelper(e3_WORD message, e3_WORD name, e3_WORD)
{
    // The name is read as text only after the message is known to be the right one. The cast to
    // e3_EXTENSION comes before the one to a word, because the receiver can only turn the word
    // back into a pointer to that base. Zero leaves the request to others.
    return message == E3DLL_CREATEEXTENSION &&
                   !strcmp(reinterpret_cast<const char*>(name), "test_helper")
               ? reinterpret_cast<e3_WORD>(static_cast<e3_EXTENSION*>(new Helper))
               : 0;
}

} // namespace

TEST_F(Sprite, LetsAHelperDrawTheLabel)
{
    api->AddNotifyCALLBACK(MakeHelper);
    sprite->material = material.get();
    sprite->SetHandler("test_helper");
    EXPECT_TRUE(sprite->SetText(L"Text"));
    EXPECT_EQ(material->GetPicture(MAP_DIFFUSE)->width, 128);
    EXPECT_EQ(sprite->labelSize, POINT2D(100, 20));
    // The used part of the picture: 100 / 128 and 20 / 32.
    EXPECT_EQ(sprite->texScale, POINT2D(0.78125f, 0.625f));

    sprite->SetHandler("nobody"); // so the engine does it
    // The text has to differ too, since SetText returns false for a text that it already has.
    EXPECT_TRUE(sprite->SetText(L"Other text"));
    EXPECT_NE(material->GetPicture(MAP_DIFFUSE)->width, 128);
    // The checks above are EXPECTs, which do not leave the test when they fail, so the callback is
    // taken out again.
    api->RemoveNotifyCALLBACK(MakeHelper);
}

// --- Drawing and picking

TEST_F(Sprite, DrawsMarkersAndLabel)
{
    AddLabel(64, 16);
    sprite->spriteFlags |= e3_SPRITE_ONTOP;
    // Of these three only the last is drawn while nothing is selected: the first is no handle, and
    // the second is a handle without a pointMode.
    Add({1, 1, 1}, 0);
    Add({2, 2, 2}, E3MPOINT_HANDLE);
    E3MPOINT* const ball = Add({3, 3, 3}, E3MPOINT_HANDLE);
    ball->pointMode = 1;
    ball->color = {0.5f, 0.25f, 1};
    sprite->Render(&view, nullptr, nullptr);
    // Red is the lowest byte and fractions are cut off: 0.5 * 255 = 127.5 becomes 0x7F and 0.25 *
    // 255 = 63.75 becomes 0x3F.
    EXPECT_THAT(view.markers, ElementsAre(std::pair(POINT3D(3, 3, 3), 0xFF3F7Fu)));
    // Being on top switches parameter 1001 off just for the label and on again after it, so later
    // drawing is not affected.
    EXPECT_THAT(view.recorder.calls, ElementsAre("1001=0", "DrawSprite", "1001=1"));

    // A selected one shows its other points too, in one colour.
    const e3_PTR<e3_NODE> node(e3_NODE::Create(nullptr));
    node->flags |= e3_FLAG_SELECTED;
    scene->colors[SCENE_COLOR_SELECTION] = 0x040404;
    view.markers.clear();
    sprite->Render(&view, node.get(), nullptr);
    // The handle at (2, 2, 2) stays hidden even now, and the ball loses its own colour.
    EXPECT_THAT(view.markers, ElementsAre(std::pair(POINT3D(1, 1, 1), 0x040404u),
                                          std::pair(POINT3D(3, 3, 3), 0x040404u)));
}

TEST_F(Sprite, DrawsLinesWithMarkersAtTheirEnds)
{
    E3MLINE* const line = sprite->AddLine();
    line->points = {{1, 2, 3}, {6, 9, 3}, {11, 2, 3}};
    line->lineColor = {1, 0, 0};
    line->lineWidth = 3;
    line->startMarker = E3MLINE_STUB; // along the way to the other end
    sprite->Render(&view, nullptr, nullptr);
    // A reference, so it also shows what later calls of Render draw after the list has been
    // cleared.
    const auto& drawn = view.recorder.lines;
    ASSERT_EQ(drawn.size(), 3u);
    EXPECT_EQ(drawn[0].a, POINT3D(1, 2, 3));
    // The stub leads away from the far end of the line. From (1, 2, 3) to (11, 2, 3) the way is
    // along x, so the stub goes back to x = 0 and ignores the slope of the first segment.
    EXPECT_EQ(drawn[0].b, POINT3D(0, 2, 3));
    EXPECT_EQ(drawn[1].b, POINT3D(6, 9, 3));
    EXPECT_EQ(drawn[2].b, POINT3D(11, 2, 3));
    EXPECT_EQ(drawn[2].color, 0xFFu);
    EXPECT_EQ(view.recorder.calls.front(), "1003=3");
    // The width goes back to 0 at the end, so it does not spill over to whatever is drawn next.
    EXPECT_EQ(view.recorder.calls.back(), "1003=0");

    // A circle has 32 sides, and the line begins at it.
    view.recorder.lines.clear();
    scene->exportScale = 2;
    line->startMarker = E3MLINE_CIRCLE;
    line->points = {{100, 100, 0}, {500, 100, 0}};
    line->markerSize = {4, 5, 6};
    sprite->Render(&view, nullptr, nullptr);
    ASSERT_EQ(drawn.size(), 33u);
    EXPECT_EQ(drawn[0].a, POINT3D(260, 100, 0));
    // The circle starts 160 units from the line's start, in the direction of its other end. The
    // visible line is drawn last and begins at that same spot instead of at x = 100.
    EXPECT_EQ(drawn[32].a, POINT3D(260, 100, 0));
}

TEST_F(Sprite, EndsLinesAtARoundLabel)
{
    sprite->shapeStyle = e3_SHAPE_CIRCLE;
    sprite->labelExtent.x = 12.5f;
    // The only handle, so the round label is centred on it. The line aims at x = 100 but ends at
    // the label's rim, 10 units earlier.
    E3MPOINT* const handle = Add({100, 0, 0}, E3MPOINT_HANDLE);
    sprite->AddLine()->knots = {Add({0, 0, 0}, 0), handle};
    sprite->Render(&view, nullptr, nullptr);
    ASSERT_EQ(view.recorder.lines.size(), 1u);
    EXPECT_EQ(view.recorder.lines[0].b, POINT3D(90, 0, 0));
}

TEST_F(Sprite, ClipsLinesByCirclesOnTheScreen)
{
    const struct {
        float distance, x, z;
        bool isClipped;
    } cases[] = {{10, 10, 3, false}, {20, 20, 3, true}, {100, 20, 6.2f, true}};
    for (const auto& c : cases) {
        // The call moves p, so each case needs a fresh one. The circle of radius 20 lies around p,
        // and p goes to where the line leaves it. For a length of 100 that is a fifth of the way,
        // so z becomes 7 - 4 / 5 = 6.2. A line that ends inside moves p to q and gives false; one
        // that ends exactly on the circle gives true.
        POINT3D p(0, 0, 7);
        const POINT3D q(c.distance, 0, 3);
        EXPECT_EQ(ClipLineByCircle(&view, &p, &q, 20, nullptr), c.isClipped);
        EXPECT_FLOAT_EQ(p.x, c.x);
        EXPECT_FLOAT_EQ(p.z, c.z);
    }
}

TEST_F(Sprite, IsPickedByLabelPointsAndLines)
{
    AddLabel(40, 20);
    Add({100, 100, 0}, 0);
    Add({200, 100, 0}, 0);
    E3MLINE* const line = sprite->AddLine();
    line->points = {{100, 300, 0}, {200, 300, 0}};
    // The label covers (0, 0) to (40, 20), with its first edges included and its last ones
    // excluded. Index counts points or lines in the order they were added; for the label it stays
    // at -1.
    const struct {
        const char* name;
        POINT2D place;
        uint32_t flags;
        int kind, index; // -1: nothing
    } cases[] = {
        {"the label's first corner", {0, 0}, 0, e3_HITKIND_SPRITELABEL, -1},
        {"its last edges", {40, 20}, 0, -1, -1},
        {"a point", {201, 101}, 0, e3_HITKIND_SPRITEPOINT, 1},
        {"a line", {150, 300}, 0, e3_HITKIND_SPRITELINE, 0},
        {"only the label", {150, 300}, e3_HIT_LABELONLY, -1, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        e3_HITTEST hit;
        hit.viewport = &view;
        hit.flags = e3_HIT_SPRITES | c.flags;
        hit.x = c.place.x;
        hit.y = c.place.y;
        // HitTest works without an Update before it, so it has to find the places of the points
        // itself.
        EXPECT_EQ(sprite->HitTest(&hit, nullptr) ? hit.hit.kind : -1, c.kind);
        EXPECT_EQ(hit.hit.index, c.index);
    }
    e3_HITTEST hit;
    hit.viewport = &view;
    hit.flags = e3_HIT_SPRITES;
    // Something must be strictly nearer than the depth already in the record to replace it.
    hit.hit.depth = 0; // as near as the label
    EXPECT_FALSE(sprite->HitTest(&hit, nullptr));
    scene->showSprites = false;
    // Put back so that only the scene's switch can be the reason for the next miss.
    hit.hit.depth = e3_NOHIT;
    EXPECT_FALSE(sprite->HitTest(&hit, nullptr));

    BOX3D box;
    EXPECT_TRUE(sprite->GetLinesBBox(box));
    // The box spans the two points of the sprite. The line's own points at y = 300 are not in it.
    EXPECT_EQ(box, (BOX3D{{100, 100, 0}, {200, 100, 0}}));
}

// --- Editing

TEST_F(Sprite, MovesAndScalesItsLabel)
{
    Hit(e3_HITKIND_SPRITELABEL, 0);
    // Without points the label has no handle to follow, and a move adds the translation directly
    // to this position.
    sprite->labelPosition = {0.25f, 0.5f, 0.75f};
    E3_TRANSFORMINFO drag;
    drag.drag = Translation(10, 20, 30);
    drag.mode = WIDGET_MODE_MOVE;
    EXPECT_TRUE(sprite->ApplyTransform(nullptr, drag));
    EXPECT_EQ(sprite->labelPosition, POINT3D(10.25f, 20.5f, 30.75f));

    drag.drag = MATRIX3D();
    drag.drag.SetScale(POINT3D(2, 3, 4));
    drag.mode = WIDGET_MODE_SCALE;
    EXPECT_FALSE(sprite->ApplyTransform(nullptr, drag)) << "along no axis";
    drag.axes = 1;
    EXPECT_TRUE(sprite->ApplyTransform(nullptr, drag));
    // One factor applies to the whole extent, whatever the axis, so the label keeps its
    // proportions. Axis 1 takes the 2 from x.
    EXPECT_EQ(sprite->labelExtent, POINT3D(5, 5, 2));
    // With several axes the first one set decides: y gives 3, which turns (5, 5, 2) into (15, 15,
    // 6), and the 4 of z is not used.
    drag.axes = 2 | 4;
    EXPECT_TRUE(sprite->ApplyTransform(nullptr, drag));
    EXPECT_EQ(sprite->labelExtent, POINT3D(15, 15, 6));

    // With points the label hangs on its handle.
    E3MPOINT* const handle = Add({0.5f, 0.5f, 0.5f}, E3MPOINT_OFFSET | E3MPOINT_HANDLE);
    handle->reference = Add({1, 2, 3}, E3MPOINT_ANCHOR);
    sprite->Update(&view);
    drag.drag = Translation(10, 20, 30);
    drag.mode = WIDGET_MODE_MOVE;
    EXPECT_TRUE(sprite->ApplyTransform(nullptr, drag));
    // The move changes the handle's offset from its reference, 0.5 + 10 and so on. Changing
    // labelPosition alone would not last, since Update computes it from the handles.
    EXPECT_EQ(handle->localPos, POINT3D(10.5f, 20.5f, 30.5f));
}

TEST_F(Sprite, SetsAnchorsDownWhereThePointerIs)
{
    const e3_PTR<e3_NODE> node(e3_NODE::Create(nullptr));
    const MATRIX3D place = Translation(10, 0, 0);
    node->SetMatrix(&place, false);
    E3MPOINT* const anchor = Add({1, 2, 3}, E3MPOINT_ANCHOR);
    Hit(e3_HITKIND_SPRITEPOINT, 0);
    E3_TRANSFORMINFO drag;
    drag.mode = WIDGET_MODE_MOVE;
    drag.viewport = &view;
    drag.x = 5;
    drag.y = 6;
    // The pick finds no node, yet the drag counts as handled and the anchor keeps its place.
    EXPECT_TRUE(sprite->ApplyTransform(nullptr, drag));
    EXPECT_THAT(scene->picks, ElementsAre(POINT3D(5, 6, 0x1EF)));
    EXPECT_EQ(anchor->localPos, POINT3D(1, 2, 3));

    scene->found.node = node.get();
    scene->found.point = {12, 0, 0};
    EXPECT_TRUE(sprite->ApplyTransform(nullptr, drag));
    EXPECT_EQ(anchor->attachNode, node.get());
    // The hit is a point of the world, but localPos belongs to the node's space: 12 - 10 = 2.
    EXPECT_EQ(anchor->localPos, POINT3D(2, 0, 0));
    // There is no eighth point, so nothing can be moved.
    Hit(e3_HITKIND_SPRITEPOINT, 7);
    EXPECT_FALSE(sprite->ApplyTransform(nullptr, drag));
}

TEST_F(Sprite, GluesAnchorsToTheTriangleThatWasHit)
{
    const e3_PTR<TOBJ3D> mesh(new TOBJ3D(nullptr));
    ASSERT_TRUE(mesh->CreatePoints(4, false) && mesh->CreateFaces(1, 4, true));
    const POINT3D corners[] = {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}};
    for (uint32_t i = 0; i < 4; ++i) {
        mesh->points[i] = corners[i];
        mesh->faces[0][i] = i;
    }
    mesh->tris = MakeRArray<RTri>(1); // the second half of the face
    mesh->tricount = 1;
    mesh->tris[0] = {};
    mesh->tricorners = MakeRArray<uint32_t>(3);
    // Gives the corners 0, 2 and 3. The face lists its points in order, so these are also the
    // numbers of the points.
    for (int i = 0; i < 3; ++i)
        mesh->tricorners[i] = i ? i + 1 : 0;
    e3_PTR<e3_NODE> node(e3_NODE::Create(nullptr));
    node->SetObject(mesh.get());
    const MATRIX3D before = Translation(0, 0, 5), after = Translation(10, 0, 5);
    node->SetMatrix(&before, false);

    e3_HITTEST hit;
    hit.hit.node = node.get();
    hit.hit.index = 0;
    hit.hit.kind = e3_HITKIND_MESHTRIANGLE;
    // In the node's space this is (1, 3, 0), which is 0.25 of corner 0, 0.25 of corner 2 and 0.5
    // of corner 3.
    hit.hit.point = {1, 3, 5};
    E3MPOINT* const anchor = sprite->AddAnchor();
    EXPECT_TRUE(CalcMarkupPoint(scene.get(), anchor, &hit));
    EXPECT_THAT(anchor->itemIndex, ElementsAre(0, 2, 3));
    sprite->Update(&view);
    EXPECT_NEAR((anchor->worldPos - POINT3D(1, 3, 5)).Length(), 0, 1e-5);

    // CalcMarkupPoint is not called again: the stored indices and weights are enough to follow the
    // node and the mesh.
    node->SetMatrix(&after, false);
    sprite->Update(&view);
    EXPECT_NEAR((anchor->worldPos - POINT3D(11, 3, 5)).Length(), 0, 1e-5);
    // With its weight of 0.5, raising this corner by 4 lifts the anchor by 2, from 3 to 5.
    mesh->points[3].y = 8; // the corner that it is nearest to
    sprite->Update(&view);
    EXPECT_NEAR(anchor->worldPos.y, 5, 1e-5);

    // A line of the mesh offers no triangle, so the anchor goes back to having no corners.
    hit.hit.kind = e3_HITKIND_MESHLINE;
    CalcMarkupPoint(scene.get(), anchor, &hit);
    EXPECT_EQ(anchor->itemIndex[0], ~0u);
}

TEST_F(Sprite, ChoosesWhatTheWidgetActsOn)
{
    WIDGETSTATE widget;
    scene->widgetState = &widget;
    E3MPOINT* const knot = Add({1, 1, 1}, 0);
    E3MPOINT* const anchor = Add({2, 2, 2}, E3MPOINT_ANCHOR);
    // The gap in the line must not disturb the search for a place or the mean of the points.
    sprite->AddLine()->knots = {knot, nullptr, anchor};
    sprite->Update(&view);
    // Unlike the place of either point, so the results below show which one was chosen.
    sprite->labelPosition = {9, 9, 9};
    // Moving acts on the point that was hit, otherwise on the label. Scaling takes the label even
    // when a point was hit, and rotating takes the anchor whatever was hit. Without a mode the
    // result is the mean of (1, 1, 1) and (2, 2, 2).
    const struct {
        WIDGET_MODE mode;
        uint16_t kind;
        POINT3D place;
    } cases[] = {
        {WIDGET_MODE_MOVE, e3_HITKIND_SPRITELINE, {9, 9, 9}},
        {WIDGET_MODE_MOVE, e3_HITKIND_SPRITEPOINT, {1, 1, 1}},
        {WIDGET_MODE_SCALE, e3_HITKIND_SPRITEPOINT, {9, 9, 9}},
        {WIDGET_MODE_ROTATE, e3_HITKIND_SPRITEPOINT, {2, 2, 2}},
        {WIDGET_MODE_ROTATEBALL, e3_HITKIND_SPRITELINE, {2, 2, 2}},
        {WIDGET_MODE_ROTATE, e3_HITKIND_SPRITELABEL, {2, 2, 2}},
        {WIDGET_MODE_NONE, e3_HITKIND_SPRITELINE, {1.5f, 1.5f, 1.5f}},
    };
    for (const auto& c : cases) {
        widget.mode = c.mode;
        Hit(c.kind, 0);
        MATRIX3D matrix;
        EXPECT_TRUE(sprite->GetWidgetMatrix(nullptr, matrix));
        EXPECT_EQ(matrix.PointTransform(POINT3D()), c.place) << c.mode << " on " << c.kind;
    }
}

TEST_F(Sprite, AsksForOneRepaintWhenAnotherItemIsHit)
{
    // Setting up may have asked for repaints already. The second Hit repeats the first, so it must
    // add none.
    scene->updates.clear();
    Hit(e3_HITKIND_SPRITEPOINT, 1);
    Hit(e3_HITKIND_SPRITEPOINT, 1);
    EXPECT_THAT(scene->updates, ElementsAre(10u));
}

// --- The outline as a mesh

TEST_F(Sprite, TurnsIntoLines)
{
    // EvaluateMesh is given no viewport and lays the outline out in the scene's active one.
    // Without that it returns null, which the lambda below turns into an empty list.
    scene->activeViewport = &view;
    AddLabel(100, 50); // from (0, 0) to (100, 50)
    sprite->labelColor = 0x0000FF;
    const auto outline = [&] {
        std::vector<std::vector<POINT3D>> lines;
        const e3_PTR<e3_MESH> mesh(sprite->EvaluateMesh(0, nullptr));
        for (uint32_t i = 0; mesh && i < mesh->linecount; ++i) {
            lines.emplace_back();
            for (uint32_t k = 0; k < mesh->GetLineSize(i); ++k)
                lines.back().push_back(mesh->points[mesh->lines[i][k]]);
        }
        return lines;
    };
    // The first corner is repeated at the end, as a line of the mesh does not close itself.
    const std::vector<POINT3D> label{{0, 0, 0}, {100, 0, 0}, {100, 50, 0}, {0, 50, 0}, {0, 0, 0}};
    EXPECT_THAT(outline(), ElementsAre(label));

    // The label hides what lies behind it: a line that crosses its edge is cut there, at x = 100
    // or y = 50, and one that lies wholly inside is left out. Visible lines come before the
    // label's outline.
    const struct {
        const char* name;
        std::vector<POINT3D> line, visible;
    } cases[] = {
        {"beside it", {{200, 0, 0}, {200, 90, 0}}, {{200, 0, 0}, {200, 90, 0}}},
        {"into it", {{150, 25, 0}, {50, 25, 0}}, {{150, 25, 0}, {100, 25, 0}}},
        {"out of it", {{50, 25, 0}, {50, 90, 0}}, {{50, 50, 0}, {50, 90, 0}}},
        {"hidden", {{50, 25, 0}, {60, 25, 0}}, {}},
    };
    E3MLINE* const line = sprite->AddLine();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        line->points = c.line;
        if (c.visible.empty())
            EXPECT_THAT(outline(), ElementsAre(label));
        else
            EXPECT_THAT(outline(), ElementsAre(c.visible, label));
    }

    sprite->RemoveLine(line);
    sprite->shapeStyle = e3_SHAPE_CIRCLE;
    // A round label has 32 sides, and its first point comes again at the end.
    EXPECT_THAT(outline(), ElementsAre(testing::SizeIs(33)));
    sprite->shapeStyle = 2;
    EXPECT_THAT(outline(), IsEmpty());
    scene->activeViewport = nullptr;
    EXPECT_EQ(sprite->EvaluateMesh(0, nullptr), nullptr);
}

TEST_F(Sprite, IsConvertedAsItsLinesInTheWorld)
{
    scene->activeViewport = &view;
    AddLabel(100, 50); // from (0, 0) to (100, 50)
    MATRIX3D toWorld = Translation(10, 20, 30);
    // The outline starts at (0, 0, 0) in the world. Without e3_CONVERT_TRANSFORM the inverse of
    // the matrix is applied, giving (-10, -20, -30); with it the points stay as they are. A null
    // matrix also leaves them, but adds a message. Without e3_CONVERT_LINES there is no result, so
    // moved is not looked at.
    const struct {
        const char* name;
        MATRIX3D* matrix;
        uint32_t flags;
        POINT3D moved;
        bool isConverted;
        size_t messages;
    } cases[] = {
        {"back into the object", &toWorld, e3_CONVERT_LINES, {-10, -20, -30}, true, 0},
        {"to the world", &toWorld, e3_CONVERT_LINES | e3_CONVERT_TRANSFORM, {}, true, 0},
        {"without a matrix", nullptr, e3_CONVERT_LINES, {}, true, 1},
        {"in vain", &toWorld, 0, {-10, -20, -30}, false, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestContext context;
        e3_CONVERT record;
        record.matrix = c.matrix;
        record.flags = c.flags;
        EXPECT_EQ(sprite->Convert(&record, &context), c.isConverted);
        if (const auto* const mesh = dynamic_cast<e3_MESH*>(record.result)) {
            EXPECT_EQ(mesh->linecount, 1u);
            EXPECT_EQ(mesh->points[mesh->lines[0][0]], c.moved);
        }
        EXPECT_EQ(record.result != nullptr, c.isConverted);
        // Convert must leave the caller's matrix and flags as they were, even if it uses others in
        // between.
        EXPECT_EQ(record.matrix, c.matrix);
        EXPECT_EQ(record.flags, c.flags);
        EXPECT_EQ(context.messages.size(), c.messages);
        EXPECT_EQ(sprite->PostConvert(&record), c.isConverted);
        EXPECT_EQ(record.state, nullptr);
    }
    // The view is destroyed before the scene, so the scene must not keep its address.
    scene->activeViewport = nullptr;
}
