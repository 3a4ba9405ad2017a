/*
 * Converts meshes under many settings and compares the results with the source, corner by corner
 * where it can. A conversion is a pair of calls on one record: Convert fills it with a single
 * result or a list of them, and PostConvert releases these again. The fixture keeps the record and
 * sees to the pairing, so a test only sets limits and flags and reads the meshes it gets. The
 * tests cover welding, splitting by limits or materials, holes, lines, transformation, texture
 * maps, smoothing groups and refusals. Several run both with and without e3_CONVERT_WELDED, since
 * the two ways must agree.
 */
#include "common/Random15.h"
#include "ErrorLog.h"
#include "MeshFixture.h"

#include <array>
#include <map>
#include <numbers>

using testing::ElementsAre;

namespace
{

// Owns the record and remembers whether a conversion is still open. Result pointers belong to the
// record, so a test must not use them after Finish or a further Convert.
class Conversion : public Mesh
{
protected:
    // Runs while the mesh and scene of the base class still exist, so a conversion that a test
    // left open can be closed here.
    ~Conversion() override
    {
        Finish();
        EXPECT_TRUE(scene->errors.empty());
    }

    // The results, which hold until the next conversion.
    std::vector<TOBJ3D*> Convert(uint32_t flags)
    {
        // The record has room for one conversion, so the previous one is ended before its flags
        // are overwritten. The other settings stay as they are from call to call.
        Finish();
        record.flags = flags;
        // Kept apart from the results, because a conversion can succeed without producing a mesh
        // and still needs PostConvert.
        isConverted = mesh->Convert(&record, nullptr);
        std::vector<TOBJ3D*> results;
        // A single mesh arrives in result and several arrive in the list results. Reading both
        // lets the tests treat the two cases alike.
        if (record.result)
            results.push_back(static_cast<TOBJ3D*>(record.result));
        for (TOBJ3D* result : e3Each<TOBJ3D>(record.results))
            results.push_back(result);
        for (TOBJ3D* result : results)
            EXPECT_EQ(MeshFaults(result), "");
        return results;
    }
    void Finish()
    {
        // The exchange clears the flag first, so PostConvert runs once for each successful Convert
        // and Finish may be called repeatedly. The pointers must be null after a refused
        // conversion too.
        if (std::exchange(isConverted, false)) {
            EXPECT_TRUE(mesh->PostConvert(&record));
        }
        EXPECT_EQ(record.state, nullptr);
        EXPECT_EQ(record.result, nullptr);
        EXPECT_EQ(record.results, nullptr);
    }

    // Quads and triangles of a bent ground, in three materials, with a value of its own for almost
    // every corner in every channel.
    void FillGround()
    {
        // Nine points a side make 81 points and 64 cells. The cells in columns 0, 3 and 6 become
        // two triangles each and the others stay quads, which gives 48 triangles and 40 quads, 88
        // faces in all.
        constexpr uint32_t SIDE = 9;
        Random15 random;
        mesh->CreatePoints(SIDE * SIDE, false);
        for (uint32_t i = 0; i < SIDE * SIDE; ++i)
            mesh->points[i] = {float(i % SIDE), float(i / SIDE), float(random() % 4)};
        CORNERS lists;
        for (uint32_t i = 0; i < SIDE * (SIDE - 1); ++i) {
            // The last point of a row has no neighbour to its right, so no cell starts there.
            if (i % SIDE == SIDE - 1)
                continue;
            // For i = 0 the cell has the corners 0, 1, 10, 9, going around it.
            const uint32_t a = i, b = i + 1, c = i + SIDE + 1, d = i + SIDE;
            if (i % 3)
                lists.push_back({a, b, c, d});
            else
                lists.insert(lists.end(), {{a, b, c}, {a, c, d}});
        }
        const auto count = uint32_t(lists.size());
        mesh->CreateFaces(count, -1, false);
        for (uint32_t face = 0; face < count; ++face) {
            // The size must be set before the corners are written, because SetFaceSize leaves a
            // face with a zeroed list.
            mesh->SetFaceSize(face, uint16_t(lists[face].size()));
            std::ranges::copy(lists[face], mesh->faces[face]);
        }
        mesh->CreateFaceMaterials();
        // The material changes after every third face: faces 0 to 2 get the first, 3 to 5 the
        // second, 6 to 8 the third, and face 9 starts over.
        for (uint32_t face = 0; face < count; ++face)
            mesh->facematerials[face] = materials[face / 3 % 3];

        constexpr uint32_t VALUES = 20;
        mesh->CreateCPoints(VALUES, false);
        mesh->CreatePerVertexAlpha();
        mesh->CreateCFaces(true, false);
        for (const int channel : {0, 3}) {
            mesh->CreateTPointsEx(channel, VALUES, false);
            mesh->CreateTFacesEx(channel, true, false);
        }
        // Some values repeat under different indices. Colors 0 and 5 are equal and differ only in
        // their alpha, and in channel 3 the entries 0, 7 and 14 are the same point.
        for (uint32_t i = 0; i < VALUES; ++i) {
            mesh->colorpoints[i] = {float(i % 5), 0.5f, 1};
            mesh->alpha[i] = float(i) / VALUES;
            Texture(*mesh, 0)[i] = {float(i), 0};
            Texture(*mesh, 3)[i] = {float(i % 7), 1};
        }
        // The casts give the ids one common type, as the list in a range-based for needs. The item
        // of a further texture channel has the id of channel 0 plus the channel number.
        for (const int id : {int(e3_ITEM_COLORFACES), int(e3_ITEM_TEXFACES), e3_ITEM_TEXFACES + 3})
            for (uint32_t face = 0; face < count; ++face)
                for (uint32_t k = 0; k < lists[face].size(); ++k)
                    mesh->GetItem(uint16_t(id))->Elements<e3_FACE>()[face][k] = random() % VALUES;
        ASSERT_EQ(MeshFaults(mesh), "");
    }

    static std::span<POINT2D> Texture(TOBJ3D& mesh, int channel)
    {
        return mesh.GetItem(uint16_t(e3_ITEM_TEXPOINTS + channel))->Elements<POINT2D>();
    }

    // All that a corner has.
    using CORNER = std::array<float, 11>;
    // Gathers values instead of indices, because a converted mesh numbers its points anew. Slots 0
    // to 2 hold the position, 3 the color and 4 the alpha, which is found by the color index.
    // Channel 0 goes to slots 5 and 6, channel 3 to 8 and 9, and slots 7 and 10 stay zero.
    static CORNER Corner(TOBJ3D& mesh, uint32_t face, uint32_t k)
    {
        const POINT3D& point = mesh.points[mesh.faces[face][k]];
        const uint32_t color = mesh.colorfaces[face][k];
        CORNER corner = {point.x, point.y, point.z, mesh.colorpoints[color].x, mesh.alpha[color]};
        for (const int channel : {0, 3}) {
            e3_FACE* lists = nullptr;
            POINT2D* points = nullptr;
            EXPECT_EQ(mesh.GetUVChannel(channel, &lists, &points), 1);
            corner[5 + channel] = points[lists[face][k]].x;
            corner[6 + channel] = points[lists[face][k]].y;
        }
        return corner;
    }

    RunningEngine engine;
    const std::vector<e3_PTR<MATERIAL3D>> materials{e3Take(new MATERIAL3D(scene)),
                                                    e3Take(new MATERIAL3D(scene)),
                                                    e3Take(new MATERIAL3D(scene))};
    e3_CONVERT record;
    bool isConverted = false;
};

} // namespace

TEST_F(Conversion, KeepsWhatEveryCornerHas)
{
    FillGround();
    constexpr uint32_t ALL = e3_CONVERT_SOURCEFACES | e3_CONVERT_SOURCECORNERS |
                             e3_CONVERT_SOURCEPOINTS | e3_CONVERT_COLORS | e3_CONVERT_TEXTURES |
                             e3_CONVERT_ALLTEXTURES | e3_CONVERT_NORMALS;
    // A result count of 0 means that it is not checked, because it depends on how many points
    // welding leaves. With maxfaces 26 a mesh takes 25 faces, so the 88 faces need four meshes.
    const struct {
        uint32_t flags;
        int maxfacesize, maxfaces, maxpoints, bymaterial;
        size_t results;
    } cases[] = {
        {0, 0, 0, 0, 0, 1},
        {0, 4, 0, 0, 0, 1},
        {0, 3, 0, 0, 1, 3},
        {e3_CONVERT_DROPUNUSED, 4, 0, 0, 0, 1},
        {e3_CONVERT_WELDED, 3, 0, 0, 0, 1},
        {e3_CONVERT_WELDED, 4, 0, 0, 1, 3},
        {e3_CONVERT_WELDED, 4, 26, 0, 0, 4}, // of 25 faces at most
        {e3_CONVERT_WELDED, 3, 0, 30, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << &c - cases);
        record.maxfacesize = c.maxfacesize;
        record.maxfaces = c.maxfaces;
        record.maxpoints = c.maxpoints;
        record.bymaterial = c.bymaterial;
        const auto results = Convert(ALL | c.flags);
        if (c.results) {
            EXPECT_EQ(results.size(), c.results);
        }
        // A face of n corners makes n - 2 triangles however it is cut. Adding this up over the
        // pieces shows whether part of a source face was lost or came out twice.
        std::map<uint32_t, uint32_t> triangles; // of each source face
        for (TOBJ3D* const result : results) {
            const auto faces = Elements<uint32_t>(result, e3_ITEM_SOURCEFACES);
            const auto corners = Lists(result, e3_ITEM_SOURCECORNERS);
            const auto points = Elements<uint32_t>(result, e3_ITEM_SOURCEPOINTS);
            // With maxfacesize 0 the results must consist of triangles, so the bound never falls
            // below 3.
            EXPECT_LE(result->GetMaxFaceSize(), std::max(c.maxfacesize, 3));
            // The limit itself is not allowed: with maxpoints 30 a mesh has 29 points at most.
            EXPECT_TRUE(!c.maxpoints || result->pointcount < uint32_t(c.maxpoints));
            for (uint32_t face = 0; face < result->facecount; ++face) {
                const uint32_t source = faces[face];
                triangles[source] += result->GetFaceSize(face) - 2;
                EXPECT_EQ(result->GetFaceMaterial(face), mesh->GetFaceMaterial(source));
                for (uint32_t k = 0; k < result->GetFaceSize(face); ++k) {
                    // A source corner is a position in the list of the source face, not a point
                    // index. The point comes from looking that position up in mesh->faces.
                    const uint32_t position = corners[face][k];
                    EXPECT_EQ(Corner(*result, face, k), Corner(*mesh, source, position));
                    EXPECT_EQ(points[result->faces[face][k]], mesh->faces[source][position]);
                }
            }
        }
        // Goes over the source faces, not the map, so a face that no result mentions is found with
        // a sum of 0.
        for (uint32_t face = 0; face < mesh->facecount; ++face)
            EXPECT_EQ(triangles[face], mesh->GetFaceSize(face) - 2);
    }
}

TEST_F(Conversion, WeldsVerticesAndClosesFullMeshes)
{
    Fill(4, {{0, 1, 2}, {1, 3, 2}}, 3);
    mesh->points[2] = {1, 1, 0};
    mesh->points[3] = {2, 1, 1}; // bent along the common edge
    record.maxfacesize = 3;
    const auto points = [&](uint32_t flags) {
        std::vector<uint32_t> counts;
        for (const TOBJ3D* result : Convert(flags | e3_CONVERT_WELDED))
            counts.push_back(result->pointcount);
        return counts;
    };
    // Six corners weld to four points, since both corners on the common edge match in the two
    // triangles.
    EXPECT_THAT(points(0), ElementsAre(4u));
    EXPECT_EQ(record.result->name.Length(), 0);
    // With an angle of pi the bend counts as smooth, so the triangles share normals along the edge
    // and can still be welded there.
    mesh->SetSmooth(std::numbers::pi_v<float>);
    EXPECT_THAT(points(e3_CONVERT_NORMALS), ElementsAre(4u));
    // Closes the conversion before the source is changed under it.
    Finish();
    mesh->SetSmooth(0.01f);
    // The bend is sharper than 0.01, so the two points of the edge have a different normal for
    // each triangle and are stored twice: 4 + 2 = 6.
    EXPECT_THAT(points(e3_CONVERT_NORMALS), ElementsAre(6u));

    for (int e3_CONVERT::*const limit : {&e3_CONVERT::maxfaces, &e3_CONVERT::maxpoints}) {
        // Both limits are exclusive. Fewer than 2 faces or fewer than 4 points leaves room for one
        // triangle, so each gets a mesh of its own with three points.
        record.*limit = limit == &e3_CONVERT::maxfaces ? 2 : 4;
        EXPECT_THAT(points(0), ElementsAre(3u, 3u));
        ASSERT_TRUE(record.results);
        EXPECT_TRUE(record.results->GetByNameA("sub01"));
        EXPECT_TRUE(record.results->GetByNameA("sub02"));
        // Lifts this limit again, so that the next round tests the other one alone.
        record.*limit = 0;
    }
}

TEST_F(Conversion, KeepsHolesOrCutsThemOut)
{
    // A square with a hole of five corners, and a separate triangle above them.
    Fill(12, {{0, 1, 2, 3}, {4, 5, 6, 7, 8}, {9, 10, 11}});
    const POINT3D places[] = {{0, 0, 0}, {0, 9, 0}, {9, 9, 0}, {9, 0, 0}, {2, 2, 0}, {6, 2, 0},
                              {7, 4, 0}, {6, 6, 0}, {2, 6, 0}, {0, 0, 5}, {0, 1, 5}, {1, 0, 5}};
    std::ranges::copy(places, mesh->points);
    mesh->CreateFlags();
    mesh->faceflags[1] = e3_FACE_HOLE;
    // Cutting the square around its hole gives 4 + 5 + 2 - 2 = 9 triangles, and the separate
    // triangle makes 10. A kept hole leaves the three faces as they were.
    const struct {
        uint32_t flags;
        int maxfacesize;
        size_t faces;
    } cases[] = {
        {e3_CONVERT_HOLES, 5, 3},
        {e3_CONVERT_HOLES, 4, 10}, // the hole is too large
        {0, 5, 10},
    };
    for (const auto& c : cases) {
        record.maxfacesize = c.maxfacesize;
        const auto results = Convert(c.flags | e3_CONVERT_NORMALS);
        ASSERT_EQ(results.size(), 1u);
        EXPECT_EQ(results[0]->facecount, c.faces);
        const bool isKept = c.faces == 3;
        EXPECT_EQ(results[0]->faceflags[1] & e3_FACE_HOLE, isKept ? e3_FACE_HOLE : 0u);
        // The hole runs around in the opposite direction to the square, yet its normals must point
        // the same way as those of the square.
        for (const POINT3D& normal : Elements<POINT3D>(results[0], e3_ITEM_NORMALPOINTS))
            EXPECT_EQ(normal, POINT3D(0, 0, -1));
        EXPECT_EQ(results[0]->Tesselate(nullptr), 1);
        // The number of triangles is the same whether the hole was cut out by the conversion or
        // only now by Tesselate.
        EXPECT_EQ(results[0]->tricount, 10u);
    }
}

TEST_F(Conversion, CopiesLinesOrCutsThem)
{
    Fill(5, {});
    mesh->DeleteItem(e3_ITEM_FACES);
    mesh->CreateLines(2, -1, false);
    mesh->SetLineSize(0, 4);
    mesh->SetLineSize(1, 2);
    std::ranges::copy(std::vector{0u, 1u, 2u, 3u}, mesh->lines[0]);
    std::ranges::copy(std::vector{3u, 4u}, mesh->lines[1]);
    mesh->CreateLineMaterials();
    mesh->linematerials[0] = materials[0];
    mesh->linematerials[1] = materials[1];
    // The mesh has nothing but lines, and without e3_CONVERT_LINES they do not count, so the
    // conversion is refused.
    EXPECT_TRUE(Convert(0).empty());
    EXPECT_FALSE(isConverted);

    EXPECT_EQ(Lists(Convert(e3_CONVERT_LINES).at(0), e3_ITEM_LINES),
              (CORNERS{{0, 1, 2, 3}, {3, 4}}));
    record.linemode = e3_CONVERTLINES_SEGMENTS;
    const auto segments = Convert(e3_CONVERT_LINES);
    EXPECT_EQ(Lists(segments.at(0), e3_ITEM_LINES), (CORNERS{{0, 1}, {1, 2}, {2, 3}, {3, 4}}));
    // Segment 2 is {2, 3}, the last piece of the first line, and keeps the material of that line.
    EXPECT_EQ(segments[0]->GetLineMaterial(2), materials[0]);
    // The line mode is still set to segments, so the parts hold three segments and one.
    record.bymaterial = 1;
    const auto parts = Convert(e3_CONVERT_LINES);
    ASSERT_EQ(parts.size(), 2u);
    EXPECT_EQ(parts[0]->linecount, 3u);
    EXPECT_EQ(parts[1]->linecount, 1u);
    EXPECT_EQ(parts[1]->GetLineMaterial(0), materials[1]);
}

TEST_F(Conversion, MovesPointsAndNormalsAndLeavesTheSourceAlone)
{
    Fill(3, {{0, 1, 2}}, 3);
    mesh->points[2] = {0, 1, 0};
    MATRIX3D turn;
    turn.SetRotateX(1);
    turn.MoveTo(POINT3D(5, 0, 0));
    // The record keeps only the address, so the matrix has to exist for as long as conversions use
    // it.
    record.matrix = &turn;
    record.maxfacesize = 3;
    for (const uint32_t way : {0u, uint32_t(e3_CONVERT_WELDED)}) {
        const auto results = Convert(way | e3_CONVERT_TRANSFORM | e3_CONVERT_NORMALS);
        const POINT3D* const points = results.at(0)->points;
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(points[i], turn.PointTransform(mesh->points[i]));
        // Worked out anew from the moved points. The normals must follow the rotation but not the
        // shift by 5.
        POINT3D normal;
        CalcFaceNormal(&points[0], &points[1], &points[2], &normal);
        EXPECT_EQ(results[0]->normalpoints[0], normal);
        Finish();
        // The triangles and render vertices built on the source for the conversion must be gone
        // once it is closed.
        EXPECT_FALSE(mesh->tris);
        EXPECT_FALSE(mesh->rverts);
    }
}

TEST_F(Conversion, SendsTextureCoordinatesThroughTheMapOfTheirChannel)
{
    FillGround();
    for (const auto& material : materials) {
        // Slot 2 reads channel 3, so the coordinates of that channel go through the map in this
        // slot. Slot 0 names a channel that the mesh does not have.
        material->maps[0].source = 99;
        material->maps[2].source = 3;
    }
    materials[1]->maps[2].uOffset = 10;
    materials[1]->Update(0xFFFFFFFF);
    record.maxfacesize = 4;
    // Makes sure that the offset has an effect. Otherwise the comparison below would also hold for
    // coordinates that were never mapped.
    POINT2D moved;
    materials[1]->MapPoint({1, 1}, moved, 2);
    ASSERT_NE(moved, POINT2D(1, 1));
    for (const uint32_t way : {0u, uint32_t(e3_CONVERT_WELDED)}) {
        const auto results = Convert(way | e3_CONVERT_ALLTEXTURES | e3_CONVERT_TEXTURES |
                                     e3_CONVERT_COLORS | e3_CONVERT_MAPTEXTURES);
        for (uint32_t face = 0; face < mesh->facecount; ++face) {
            // No face has more than four corners, so none is cut, and face and corner numbers are
            // the same before and after. Slots 8 and 9 are channel 3.
            const CORNER before = Corner(*mesh, face, 1), after = Corner(*results.at(0), face, 1);
            POINT2D mapped;
            materials[face / 3 % 3]->MapPoint({before[8], before[9]}, mapped, 2);
            EXPECT_EQ(POINT2D(after[8], after[9]), mapped);
        }
    }
}

TEST_F(Conversion, GivesSmoothingGroupsOfTheRenderVertices)
{
    Fill(5, {{0, 1, 2}, {2, 1, 3}, {3, 1, 4}}, 3);
    // The first two triangles lie in the plane z = 0 and the third in x = 1, so the angle at the
    // last edge is a right one, well above the 0.5 given to SetSmooth.
    const POINT3D places[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, -1}};
    std::ranges::copy(places, mesh->points); // flat, then a sharp edge
    mesh->SetSmooth(0.5f);
    record.maxfacesize = 3;
    for (const uint32_t way : {0u, uint32_t(e3_CONVERT_WELDED)}) {
        const auto groups =
            Elements<uint32_t>(Convert(way | e3_CONVERT_SMOOTHGROUPS | e3_CONVERT_NORMALS).at(0),
                               e3_ITEM_SMOOTHGROUPS);
        ASSERT_EQ(groups.size(), 3u);
        // Groups are bit sets: a common bit means a smooth edge, none means a sharp one.
        EXPECT_TRUE(groups[0] & groups[1]);
        EXPECT_FALSE(groups[1] & groups[2]);
        // The flags passed in did not contain this bit, so Convert adds it to the record by
        // itself.
        EXPECT_TRUE(record.flags & e3_CONVERT_SOURCETRIANGLES);
    }
}

TEST_F(Conversion, RefusesWhatItCanNotDo)
{
    const ErrorLog errors;
    EXPECT_FALSE(mesh->Convert(&record, nullptr)); // no points
    EXPECT_FALSE(mesh->PostConvert(&record));
    // Neither face encloses an area: one repeats a corner and the other has only two.
    Fill(8, {{5, 5, 7}, {0, 1}});
    EXPECT_TRUE(Convert(e3_CONVERT_DROPDEGENERATE).empty());
    EXPECT_FALSE(isConverted);
    record.maxfaces = 100;
    EXPECT_TRUE(Convert(0).empty());
    // Success without a mesh: the caller still has to call PostConvert.
    EXPECT_TRUE(isConverted);
    Finish();
    record.size = 48;
    EXPECT_FALSE(mesh->Convert(&record, nullptr));
    record.size = sizeof record;
    // More calls are refused above than there are texts, so a refusal need not report an error.
    EXPECT_THAT(errors.texts, ElementsAre("This combination of e3_CONVERT.flags not yet realized",
                                          "e3_CONVERT.size != sizeof(e3_CONVERT)"));
}
