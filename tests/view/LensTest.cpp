#include "TestScene.h"

#include <bit>
#include <cmath>
#include <gmock/gmock.h>
#include <numbers>

using testing::FloatNear;

namespace
{

// A camera at (0, -10, 0) that looks at the origin, in a view of 400 x 200 pixels.
class Lens : public testing::Test
{
protected:
    Lens()
    {
        cameraNode = scene->CreateChild(0, nullptr, nullptr);
        camera = new CAMERA3D(scene.get());
        cameraNode->SetObject(camera);
        camera->Release();
        const POINT3D eye(0, -10, 0), target, up(0, -10, 1);
        camera->SetOrg(&eye);
        camera->SetTarget(&target);
        camera->SetUp(&up);
        camera->SetFOV(std::numbers::pi_v<float> / 3);
        camera->SetFarNearClip(100, 1);
    }

    template<class LENS>
    LENS& Compute(LENS& lens, bool floatScreen = true, int width = 400, int height = 200)
    {
        lens.width = width;
        lens.height = height;
        lens.floatScreen = floatScreen;
        lens.Compute(cameraNode, nullptr);
        return lens;
    }

    // What a record holds after a projection, in pixels and depth.
    static POINT3D Pixels(const CAMERATRANSFORM& lens, const RVert& record)
    {
        if (lens.floatScreen)
            return record;
        return {std::bit_cast<int32_t>(record.x) / 256.0f,
                std::bit_cast<int32_t>(record.y) / 256.0f,
                static_cast<float>(std::bit_cast<int32_t>(record.z))};
    }

    e3_PTR<TestScene> scene{new TestScene};
    e3_NODE* cameraNode = nullptr;
    CAMERA3D* camera = nullptr;
    struct PERSPECTIVE : PLENS {
    } perspective;
    struct ORTHOGRAPHIC : OLENS {
    } orthographic;
};

void ExpectNear(const POINT3D& a, const POINT3D& b, float error)
{
    EXPECT_LT((a - b).Length(), error)
        << a.x << ", " << a.y << ", " << a.z << " instead of " << b.x << ", " << b.y << ", " << b.z;
}

} // namespace

TEST_F(Lens, ProjectsToThePixelsThatAnEyeWouldSee)
{
    for (const bool floatScreen : {true, false}) {
        Compute(perspective, floatScreen);
        const struct {
            POINT3D world;
            float x, y;
        } cases[] = {
            {{0, 0, 0}, 200, 100}, {{1, 0, 1}, 217.32f, 82.68f}, {{-1, 5, 0}, 188.45f, 100}};
        for (const auto& test : cases) {
            POINT3D shown = test.world;
            perspective.WorldToView(shown);
            EXPECT_NEAR(shown.x, test.x, 0.01);
            EXPECT_NEAR(shown.y, test.y, 0.01);

            RVert record;
            perspective.Perspective(&test.world, &record, 1, sizeof record);
            EXPECT_NEAR(Pixels(perspective, record).x, test.x, 0.01);
            MATRIX3D moved;
            moved.SetTranslate(test.world);
            const POINT3D origin;
            perspective.Perspective(&moved, &origin, &record, 1);
            EXPECT_NEAR(Pixels(perspective, record).y, test.y, 0.01);

            perspective.ViewToWorld(shown);
            ExpectNear(shown, test.world, 1e-3f);
        }
    }
}

TEST_F(Lens, GivesDepthsFromTheNearToTheFarDistance)
{
    camera->SetFarNearClip(101, 1);
    Compute(perspective);
    Compute(orthographic);
    const struct {
        float distance, inPerspective, orthographic;
    } cases[] = {{1, 0, 0}, {2, 0.505f, 0.01f}, {101, 1, 1}};
    for (const auto& test : cases) {
        POINT3D a(0, test.distance - 10, 0), b = a;
        perspective.WorldToView(a);
        orthographic.WorldToView(b);
        EXPECT_NEAR(a.z, test.inPerspective, 1e-5);
        EXPECT_NEAR(b.z, test.orthographic, 1e-5);
    }
}

TEST_F(Lens, BindsTheFieldOfViewToAnExtentOfTheView)
{
    const float tangent = std::tan(std::numbers::pi_v<float> / 6);
    const struct {
        int binding, width, height;
        float focalLength, scale; // in half views
    } cases[] = {
        {CAMERA_BINDING_MIN, 400, 200, 100, 100},   {CAMERA_BINDING_MAX, 400, 200, 200, 200},
        {CAMERA_BINDING_WIDTH, 400, 200, 200, 200}, {CAMERA_BINDING_HEIGHT, 400, 200, 100, 100},
        {CAMERA_BINDING_MIN, 200, 400, 100, 100},   {CAMERA_BINDING_HEIGHT, 200, 400, 200, 200},
    };
    for (const auto& test : cases) {
        camera->SetFOVBinding(test.binding);
        Compute(perspective, true, test.width, test.height);
        EXPECT_NEAR(perspective.focalLength, test.focalLength / tangent, 0.01);
        EXPECT_NEAR(std::tan(perspective.GetHFov2()), test.width / 2.0 / perspective.focalLength,
                    1e-5);
        Compute(orthographic, false, test.width, test.height);
        EXPECT_FLOAT_EQ(orthographic.focalLength, 256 * test.scale);
        EXPECT_FLOAT_EQ(orthographic.key.hfov2, test.scale);
    }
}

TEST_F(Lens, KeepsClipDistancesThatMakeSense)
{
    camera->SetFarNearClip(-1, -1);
    const struct {
        BOX3D box;
        float nearClip, farClip;
    } cases[] = {
        {{{-5, -5, -5}, {5, -5, 5}}, 4.5f, 5.5f},       // flat: some room to both sides
        {{{-5, -9.999f, -5}, {5, 990, 5}}, 0.1f, 1000}, // deep: not below a ten-thousandth
        {{{-5, -90, -5}, {5, -50, 5}}, 0.001f, 1},      // all behind the eye
    };
    for (const auto& test : cases) {
        scene->viewBoxes[0] = test.box;
        scene->viewBoxCount = 1;
        Compute(perspective);
        EXPECT_NEAR(perspective.nearClip, test.nearClip, 1e-3);
        EXPECT_NEAR(perspective.farClip, test.farClip, 1e-3);
    }
    camera->SetFarNearClip(200, 0);
    EXPECT_FLOAT_EQ(Compute(perspective).nearClip, 0.02f);
    EXPECT_TRUE(std::isfinite(perspective.depthBias));
    camera->SetFarNearClip(5, 5);
    scene->viewBoxCount = 0;
    Compute(perspective);
    EXPECT_TRUE(std::isfinite(perspective.depthFactor));
}

TEST_F(Lens, TellsWhatLiesOutsideOfTheView)
{
    Compute(perspective);
    const struct {
        BOX3D box;
        int result;
    } cases[] = {
        {{{-1, -1, -1}, {1, 1, 1}}, 0},
        {{{-1, 200, -1}, {1, 300, 1}}, CLIP_OUTSIDE},
        {{{-1000, 0, -1}, {-900, 1, 1}}, CLIP_OUTSIDE},
        {{{-0.01f, -9.5f, -0.01f}, {0.01f, 1, 0.01f}}, CLIP_PARTLY | CLIP_NEAR},
    };
    for (const auto& test : cases)
        EXPECT_EQ(perspective.Clip(nullptr, test.box), test.result);

    RVert record;
    record.clip = CLIP_CALLER;
    const POINT3D beyond(0, 500, 0);
    EXPECT_EQ(perspective.WorldToCameraAndClip(&beyond, &record, 1, sizeof record), CLIP_OUTSIDE);
    EXPECT_EQ(record.clip, CLIP_CALLER | CLIP_FAR);
}

TEST_F(Lens, CutsPolygonsAndLinesAtThePlanes)
{
    Compute(perspective);
    RVertex corners[3], result[CLIP_MAXVERTICES];
    const POINT3D places[3] = {{0, 0, -1}, {1, 0, 3}, {-1, 0, 3}};
    RVertex* polygon[3];
    for (int i = 0; i < 3; ++i) {
        static_cast<POINT3D&>(corners[i]) = places[i];
        corners[i].clip = i ? 0 : CLIP_NEAR | CLIP_CALLER;
        corners[i].red = i ? 0 : 255;
        corners[i].u = i ? 1 : 0;
        polygon[i] = &corners[i];
    }
    int count = 3;
    ASSERT_TRUE(perspective.ClipPlaneT(polygon, count, result));
    ASSERT_EQ(count, 4);
    EXPECT_EQ(POINT3D(result[0]), POINT3D(0.5f, 0, 1));
    EXPECT_EQ(result[0].clip, CLIP_CALLER);
    EXPECT_EQ(result[0].red, 127);
    EXPECT_EQ(result[0].u, 0.5f);
    EXPECT_EQ(POINT3D(result[3]), POINT3D(-0.5f, 0, 1));
    EXPECT_EQ(result[3].clip, 0);

    RVert a{{0, 0, 0.5f}}, b{{0, 0, 500}};
    EXPECT_TRUE(perspective.ClipLine(&a, &b));
    EXPECT_EQ(a.z, 1);
    EXPECT_EQ(b.z, 500); // lines go on behind the far plane
    RVert c{{50, 0, 2}}, d{{60, 0, 2}};
    EXPECT_FALSE(perspective.ClipLine(&c, &d));
    EXPECT_EQ(c.x, 50);
}

TEST_F(Lens, RefusesPolygonsThatOutgrowTheirRoom)
{
    Compute(perspective);
    RVertex corners[CLIP_MAXVERTICES], result[CLIP_MAXVERTICES];
    RVertex* polygon[CLIP_MAXVERTICES];
    for (int i = 0; i < CLIP_MAXVERTICES; ++i) { // a wide ring, cut by all sides
        const float angle = 2 * std::numbers::pi_v<float> * i / CLIP_MAXVERTICES;
        static_cast<POINT3D&>(corners[i]) = {30 * std::cos(angle), 16 * std::sin(angle), 20};
        corners[i].clip = static_cast<uint8_t>(perspective.Clip(corners[i]));
        polygon[i] = &corners[i];
    }
    int count = CLIP_MAXVERTICES;
    if (perspective.ClipPlane(polygon, count, result)) {
        EXPECT_LE(count, CLIP_MAXVERTICES);
    }
    count = CLIP_MAXVERTICES + 1;
    EXPECT_FALSE(perspective.ClipPlane(polygon, count, result));
}

TEST_F(Lens, CutsBehindTheSceneClipPlaneWhileItIsOn)
{
    scene->clipPlaneNode = scene->CreateChild(0, nullptr, nullptr); // keeps what lies below z = 0
    for (CAMERATRANSFORM* lens : {static_cast<CAMERATRANSFORM*>(&perspective),
                                  static_cast<CAMERATRANSFORM*>(&orthographic)}) {
        Compute(*lens);
        const BOX3D above{{-0.1f, 0, 0.5f}, {0.1f, 1, 0.6f}},
            below{{-0.1f, 0, -0.6f}, {0.1f, 1, -0.5f}};
        EXPECT_EQ(lens->Clip(nullptr, above), 0);
        lens->userPlaneOn = true;
        EXPECT_EQ(lens->Clip(nullptr, above), CLIP_OUTSIDE);
        EXPECT_EQ(lens->Clip(nullptr, below), 0);
    }
}

TEST_F(Lens, PicksLinesNearThePointer)
{
    Compute(perspective);
    Compute(orthographic);
    const POINT3D a(1, 0, -1), b(1, 0, 1);
    for (CAMERATRANSFORM* lens : {static_cast<CAMERATRANSFORM*>(&perspective),
                                  static_cast<CAMERATRANSFORM*>(&orthographic)}) {
        POINT3D shown(1, 0, 0.25f);
        lens->WorldToView(shown);
        const struct {
            float beside;
            bool isHit;
        } cases[] = {{0, true}, {2.5f, true}, {4, false}};
        for (const auto& test : cases) {
            e3_HITTEST hit;
            hit.x = shown.x + test.beside;
            hit.y = shown.y;
            lens->GetRAY({hit.x, hit.y}, hit.ray);
            lens->InitHitTest(&hit);
            EXPECT_EQ(lens->HitLine(nullptr, &a, &b, &hit), test.isHit) << test.beside;
            if (!test.isHit)
                continue;
            ExpectNear(hit.hit.point, {1, 0, 0.25f}, 0.05f);
            EXPECT_FALSE(lens->HitLine(nullptr, &a, &b, &hit)) << "not nearer than itself";
        }
        e3_HITTEST hit;
        hit.x = shown.x + 1.9f;
        hit.y = shown.y - 1.9f;
        lens->GetRAY({hit.x, hit.y}, hit.ray);
        const POINT3D point(1, 0, 0.25f);
        EXPECT_TRUE(lens->HitPoint(nullptr, &point, &hit));
        EXPECT_EQ(hit.hit.point, point);
        hit.hit = {};
        hit.x = shown.x + 2.1f;
        EXPECT_FALSE(lens->HitPoint(nullptr, &point, &hit));
    }
}

TEST_F(Lens, KeepsItsLastViewWithoutACamera)
{
    Compute(perspective);
    POINT3D before(1, 2, 3), after = before;
    perspective.WorldToView(before);
    perspective.Compute(scene->CreateChild(0, nullptr, nullptr), nullptr);
    perspective.WorldToView(after);
    EXPECT_EQ(before, after);
}

TEST_F(Lens, ShowsAWindowOfALargerView)
{
    for (CAMERATRANSFORM* const lens : {static_cast<CAMERATRANSFORM*>(&perspective),
                                        static_cast<CAMERATRANSFORM*>(&orthographic)}) {
        lens->windowActive = true;
        lens->windowOffsetX = 0.5f;
        lens->windowOffsetY = -0.25f;
        lens->windowScaleX = 2;
        for (const bool floatScreen : {true, false}) {
            Compute(*lens, floatScreen);
            POINT3D shown;
            lens->WorldToView(shown);
            EXPECT_FLOAT_EQ(shown.x, 300);
            EXPECT_FLOAT_EQ(shown.y, 75);

            // What lies outside of the window isn't seen.
            const struct {
                float x, y;
                int code;
            } cases[] = {{1, 1, 0},
                         {399, 199, 0},
                         {-1, 100, CLIP_SIDE0},
                         {401, 1, CLIP_SIDE1},
                         {1, -1, CLIP_SIDE2},
                         {1, 201, CLIP_SIDE3}};
            for (const auto& test : cases) {
                POINT3D place(test.x, test.y, shown.z);
                lens->ViewToWorld(place);
                lens->WorldToCamera(&place, &place);
                EXPECT_EQ(lens->Clip(place), test.code) << test.x << ", " << test.y;
            }
        }
    }
}

TEST(ClosestPoints, LieWhereTwoLinesPassEachOther)
{
    _point3d a, b;
    double alongA = 0, alongB = 0;
    ASSERT_TRUE(
        LineToLineDistance({0, 0, 0}, {2, 0, 0}, {1, 1, 5}, {1, 3, 5}, &a, &b, &alongA, &alongB));
    EXPECT_EQ(a, _point3d(1, 0, 0));
    EXPECT_EQ(b, _point3d(1, 0, 5));
    EXPECT_EQ(alongA, 0.5);
    EXPECT_EQ(alongB, -0.5);
    EXPECT_FALSE(
        LineToLineDistance({0, 0, 0}, {2, 0, 0}, {0, 1, 0}, {2, 1, 0}, &a, &b, &alongA, &alongB));
}

TEST(Angles, AreBroughtIntoOneTurn)
{
    constexpr double TURN = 2 * std::numbers::pi;
    const double cases[][2] = {
        {-1, TURN - 1}, {7, 7 - TURN}, {TURN, TURN}, {-TURN, 0}, {1e300, -1}};
    for (const auto& [angle, expected] : cases) {
        const double normal = NormalizeAngle(angle);
        if (expected >= 0) {
            EXPECT_NEAR(normal, expected, 1e-12);
        }
        EXPECT_TRUE(normal >= 0 && normal <= TURN);
    }
}
