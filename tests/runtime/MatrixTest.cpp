/*
 * Runs short scripts against matrices, quaternions and vectors and compares what they print, then
 * drives a bounding box and a node's matrix directly from C++. The script tests go through Check,
 * which puts the prelude's variables in front of each case, so m is the identity, t moves by (1,
 * 2, 3) and turn is a quarter turn about Z whenever a case begins. Errors are printed as numbers
 * and compared like results. The last two tests need no script: they check that an object handed
 * out by another one still acts on its source.
 */
#include "RunningEngine.h"
#include "TeruRT.h"
#include "TestHost.h"
#include "TestScene.h"

#include <gtest/gtest.h>

namespace
{

// Points and numbers are printed rounded, so that the last digits of a rotation don't matter.
constexpr char PRELUDE[] =
    "function round(n) { return Math.round(n * 1000) / 1000 + 0 }"
    "function show(v) { if (!v || v.x === undefined) return '' + v;"
    "  return round(v.x) + ',' + round(v.y) + ',' + round(v.z) }"
    "var m = new Matrix4x4, v = new Vector3(1, 2, 3), X = new Vector3(1, 0, 0),"
    "    Z = new Vector3(0, 0, 1), t = new Matrix4x4; t.translateInPlace(v);"
    "var turn = new Matrix4x4().rotateAboutZ(Math.PI / 2), q = new Quaternion(turn);";

// One host serves all the cases of a call, but the prelude runs again before each, so changes made
// in place don't reach the next case. The inner parentheses make a comma expression a single
// argument of show, which prints its last value. A vector comes out as three rounded numbers,
// anything else as its own text.
void Check(const std::vector<std::pair<const char*, const wchar_t*>>& cases)
{
    TestHost host;
    for (const auto& [script, expected] : cases)
        EXPECT_EQ(host.Run(std::string(PRELUDE) + "try { console.print(show((" + script +
                           "))) } catch (e) { console.print('error ' + e.number) }"),
                  expected)
            << script;
}

TEST(ScriptMatrix, OfItsOwn)
{
    // Points are rows multiplied from the left, with the translation in the fourth row. So
    // t.multiply(turn) moves first and then turns (1, 2, 3) into (-2, 1, 3), while
    // turn.multiplyInPlace(t) keeps (1, 2, 3). A half turn about the line through (1, 0, 0) along
    // Z takes the origin to (2, 0, 0). Inverting an all-zero matrix gives the identity. Argument
    // checks differ between near twins: scale refuses the string '3', but scaleInPlace converts it
    // and takes (1, 2, 3) to (2, 6, 12).
    Check({
        {"m", L"\nMatrix4x4: \n(1, 0, 0, 0), \n(0, 1, 0, 0), \n(0, 0, 1, 0), \n(0, 0, 0, 1)"},
        {"m.testPattern(), m.transpose",
         L"\nMatrix4x4: \n(1, 2, 3, 2), \n(2, 3, 7, 4), \n(6, 4, 9, 3), \n(0, 0, 0, 1)"},
        {"new Matrix4x4(t).translation", L"1,2,3"},
        {"new Matrix4x4(v)", L"error 19"},
        {"new Matrix4x4(t, t)", L"error 20"},
        {"m.translate(v).transformPosition(X)", L"2,2,3"},
        {"t.transformDirection(X)", L"1,0,0"},
        {"t.transformPosition(1)", L"error 19"},
        {"t.inverse.translation", L"-1,-2,-3"},
        {"t.invertInPlace(), t.translation", L"-1,-2,-3"},
        {"m.set(0,0,0,0, 0,0,0,0, 0,0,0,0, 0,0,0,0), m.invertInPlace(), m.isEqual(new Matrix4x4)",
         L"true"},
        {"m.isEqual(t)", L"false"},
        {"m.isEqual(v)", L"error 20"},
        {"turn.transformPosition(X)", L"0,1,0"},
        {"t.multiply(turn).translation", L"-2,1,3"}, // the first one applies first
        {"turn.multiplyInPlace(t), turn.translation", L"1,2,3"},
        {"m.multiply(v)", L"error 20"},
        {"m.rotateWithQuaternion(q).transformPosition(X)", L"0,1,0"},
        {"m.rotateWithQuaternion(new Quaternion).isEqual(m)", L"true"},
        {"m.rotateWithQuaternion(v)", L"error 19"},
        {"m.rotateAboutVector(Math.PI / 2, Z).transformPosition(X)", L"0,1,0"},
        {"m.rotateAboutLineInPlace(Math.PI, X, Z), m.transformPosition(new Vector3)", L"2,0,0"},
        {"m.rotateAboutVector('1', Z)", L"error 19"},
        {"m.rotateAboutXInPlace(0.1), m.rotateAboutYInPlace(0.2), m.rotateAboutZInPlace(0.3),"
         "m.getEulerAngles()",
         L"0.1,0.2,0.3"},
        {"turn.getEulerAngles('zyx')", L"1.571,0,0"},
        {"turn.getEulerAngles('XYA')", L"undefined"},
        {"turn.getEulerAngles(1)", L"error 20"},
        {"m.scale(2, 3, 4).determinant", L"24"},
        {"m.scale(2, '3', 4)", L"error 20"},
        {"m.scaleInPlace(2, '3', 4), m.transformPosition(v)", L"2,6,12"},
        {"m.set(t), m.translation", L"1,2,3"},
        {"m.set(v)", L"error 20"},
        {"m.set(0,0,0,0, 0,0,0,0, 0,0,0,0, 0,0,0,'1')", L"error 19"},
        {"t.setIdentity(), t.isEqual(m)", L"true"},
        {"m.translate(1)", L"error 20"},
        {"m.translate(m)", L"error 19"},
        {"m.transposeInPlace(1)", L"error 20"},
        {"m.setView(v, v)", L"error 20"},
    });
}

TEST(ScriptQuaternion, TurnsMatrices)
{
    // Halfway between no turn and a quarter turn is 45 degrees, which takes X to (0.707, 0.707,
    // 0). At 1 the result is the argument, here the identity, so m stays as it was. The variants
    // in place change q and return undefined.
    Check({
        {"m.rotateWithQuaternion(new Quaternion(m).interpolate(q, 0.5)).transformPosition(X)",
         L"0.707,0.707,0"},
        {"q.interpolateInPlace(new Quaternion(m), 1)", L"undefined"},
        {"q.interpolateInPlace(new Quaternion(m), 1), m.rotateWithQuaternion(q).isEqual(m)",
         L"true"},
        {"q.normalize(), m.rotateWithQuaternion(new Quaternion(q)).isEqual(turn)", L"true"},
        {"q.interpolate(m, 0.5)", L"error 20"},
        {"q.interpolate(q, '0.5')", L"error 19"},
        {"new Quaternion(v)", L"error 19"},
        {"new Quaternion(q, q)", L"error 20"},
    });
}

TEST(ScriptBoundingBox, KeepsItsVectors)
{
    const auto box = V4CNew<V4CWqBoundingBox>(BOX3D{{0, 0, 0}, {2, 4, 6}});
    QxCore::Variant min, text;
    ASSERT_EQ(box->get(QxCore::String("min"), min, nullptr), 0);
    // min is a live view of the box and no copy, so this write must show up in the box's text. The
    // centre stays at (1, 2, 3), the middle of the original corners, because it isn't worked out
    // again from the changed one.
    ASSERT_EQ(min.getLiveObject()->put(QxCore::String("x"), QxCore::Variant(5.0), 0, nullptr), 0);
    ASSERT_EQ(box->call(QxCore::String("toString"), QxCore::Array(), text, nullptr), 0);
    EXPECT_STREQ(text.toString().encode(nullptr),
                 "BoundingBox: Center(1, 2, 3), Min(5, 0, 0), Max(2, 4, 6)");
}

TEST(OwnedMatrix, MovesItsNodeAndItsTrack)
{
    // Declared first so that it is destroyed last, after the scene and the script object that use
    // the engine.
    const RunningEngine engine;
    const e3_PTR<TestScene> scene = e3Take(new TestScene);
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    const auto owned = V4CNew<V4CWqMatrix4x4Owned>(nullptr, node);
    MATRIX3D moved, read;
    moved.Offset({1, 2, 3});
    EXPECT_EQ(owned->SetMatrix3D(moved), 0);
    node->Animate(1, 0); // a change of time keeps what the script wrote
    EXPECT_TRUE(node->GetMatrix(&read, false));
    EXPECT_TRUE(read.Equal(moved, 0));
    EXPECT_EQ(owned->GetMatrix3D(read), 0);
    EXPECT_TRUE(read.Equal(moved, 0));
    moved.Offset({4, 5, 6});
    node->SetMatrix(&moved, false); // as a host does
    EXPECT_EQ(owned->GetMatrix3D(read), 0);
    EXPECT_TRUE(read.Equal(moved, 0));
    // The script object outlives its node and must then report an error instead of reading it;
    // node itself may not be used after this line.
    scene->RemoveChild(node);
    EXPECT_EQ(owned->GetMatrix3D(read), QxCore::ERR_INVALIDOBJECT);
}

} // namespace
