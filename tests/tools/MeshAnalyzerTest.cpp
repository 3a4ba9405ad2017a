#include "MakeParts.h"
#include "TestScene.h"
#include "Tools/V4CMeshAnalyzer.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <set>

namespace
{

struct Analysis : testing::Test {
    e3_PTR<TestScene> scene{new TestScene};

    static std::set<std::set<int>> Sides(const std::vector<std::vector<int>>& outlines)
    {
        std::set<std::set<int>> sides;
        for (const std::vector<int>& outline : outlines)
            for (size_t i = 0; i < outline.size(); ++i)
                sides.insert({outline[i], outline[(i + 1) % outline.size()]});
        return sides;
    }
};

TEST_F(Analysis, GoesRoundRimsFromAnyEdge)
{
    const e3_PTR<TOBJ3D> cylinder = MakeCylinder(scene, 2, Evenly(24));
    MeshAnalyzer analysis(*cylinder, 0.04, 0.01);
    for (const auto& [a, b] : {std::pair(0, 1), {1, 0}, {40, 41}}) {
        analysis.build_edge_loop(a, b);
        ASSERT_EQ(analysis.loops.size(), 1u);
        const MeshAnalyzer::Loop& loop = analysis.loops[0];
        EXPECT_EQ(loop.vertices.size(), 25u);
        EXPECT_EQ(loop.vertices[0], a);
        EXPECT_EQ(loop.vertices[1], b);
        EXPECT_EQ(loop.vertices[24], a);
        EXPECT_NEAR(loop.angle, 2 * std::numbers::pi, 1e-4);
        EXPECT_LT((loop.center - POINT3D(0, 0, a < 24 ? 0 : 1)).Length(), 1e-5f);
    }
    analysis.build_edge_loop(0, 24); // down the side
    EXPECT_TRUE(analysis.loops.empty());
}

// A wavy band: where it turns the other way, or an edge is longer, the arc ends.
TEST_F(Analysis, EndsArcsWhereTheyChange)
{
    const auto band = [&](const std::vector<POINT3D>& line) {
        std::vector<POINT3D> points = line;
        for (const POINT3D& point : line)
            points.push_back(point + POINT3D(0, 0, 5));
        FACES faces;
        const auto n = uint32_t(line.size());
        for (uint32_t i = 0; i + 1 < n; ++i)
            faces.push_back({i, i + 1, i + 1 + n, i + n});
        return MakeMesh(scene, points, faces);
    };
    std::vector<POINT3D> wave, stretched;
    for (int i = 0; i <= 8; ++i) {
        wave.push_back(OnCircle(1, i / 32.0, 0));
        stretched.push_back(OnCircle(1, (i + (i > 5 ? 0.1 : 0)) / 32.0, 0));
    }
    for (int i = 1; i <= 8; ++i)
        wave.push_back(OnCircle(1, (24 - i) / 32.0, 0) + POINT3D(0, 2, 0));
    for (const auto& [line, last] : {std::pair(&wave, 8), {&stretched, 5}}) {
        const e3_PTR<TOBJ3D> mesh = band(*line);
        MeshAnalyzer analysis(*mesh, 0.04, 0.01);
        analysis.build_edge_loop(2, 3);
        ASSERT_EQ(analysis.loops.size(), 1u);
        EXPECT_EQ(analysis.loops[0].vertices.front(), 0);
        EXPECT_EQ(analysis.loops[0].vertices.back(), last);
    }
}

TEST_F(Analysis, FollowsStraightEdgesAndFlatFaces)
{
    const e3_PTR<TOBJ3D> bar = MakeBar(scene, 5); // four points a level, five sides along each edge
    const MeshAnalyzer analysis(*bar, 0.04, 0.01);
    for (const auto& [a, b] : {std::pair(8, 12), {0, 4}, {16, 20}})
        EXPECT_EQ(analysis.propagate_edge(a, b), (std::vector{0, 4, 8, 12, 16, 20}));
    EXPECT_EQ(analysis.propagate_edge(0, 1), (std::vector{0, 1}));

    const auto outlines = analysis.propagate_face(2); // a piece of the side between 0-20 and 1-21
    ASSERT_EQ(outlines.size(), 1u);
    EXPECT_EQ(outlines[0].size(), 12u);
    const std::set<std::set<int>> sides = Sides(outlines);
    EXPECT_TRUE(sides.contains({0, 1}) && sides.contains({20, 21}) && sides.contains({5, 9}));

    EXPECT_TRUE(analysis.is_featured_edge(4, 8));
    EXPECT_FALSE(analysis.is_featured_edge(4, 5));
}

TEST_F(Analysis, LeavesOutFacesWithoutPoints)
{
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    cube->faces[0][2] = 1000000;
    const MeshAnalyzer analysis(*cube, 0.04, 0.01);
    EXPECT_EQ(analysis.vertex_faces(0), (std::vector{2, 4}));
    EXPECT_EQ(analysis.adjacent_vertices(0).size(), 3u);
}

} // namespace
