#include "common/Random15.h"
#include "GCore.h"
#include "MeasuringView.h"
#include "Tools/V4CTextInterface.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{

using Contour = std::vector<std::pair<double, double>>;

constexpr short GROUP = 0x80;

// A text stays known for good, so every case has a text of its own.
class TextInScene : public MeasuringView
{
protected:
    TextInScene()
    {
        (*host)->SetTextOutlineHandler(
            [](const short*, const short*, void*& points, void*& operations, void* test) {
                auto& self = *static_cast<TextInScene*>(test);
                ++self.requests;
                points = self.points.data();
                operations = self.steps.data();
                return unsigned(self.steps.size());
            },
            this);
    }

    void SetOutlines(const std::vector<Contour>& contours, bool grouped = true)
    {
        points.clear();
        steps.clear();
        for (const Contour& contour : contours)
            for (const auto& [x, y] : contour) {
                steps.push_back(&x != &contour[0].first ? 1 : steps.empty() && grouped ? GROUP : 0);
                points.insert(points.end(), {x, y});
            }
    }
    e3_PTR<TOBJ3D> Make(const std::u16string& text, bool reversed = false)
    {
        e3_NODE* const node = v4cKQText::GenerateKQMeshFromString(
            instance, scene, text.c_str(), {1, 0, 0}, {1, 0, 0}, {0, 1, 0}, 1, reversed, false);
        return node ? e3Share(static_cast<TOBJ3D*>(node->CastObject(e3_TYPE_MESH))) : nullptr;
    }
    static double Area(const TOBJ3D& mesh)
    {
        double area = 0;
        for (uint32_t i = 0; i < mesh.facecount; ++i) {
            const auto corner = [&](int k) { return mesh.points[mesh.faces[i][k]]; };
            area += Cross(corner(1) - corner(0), corner(2) - corner(0)).Length() / 2;
        }
        return area;
    }

    int requests = 0;

private:
    std::vector<double> points;
    std::vector<short> steps;
};

const Contour SQUARE = {{0, 0}, {4, 0}, {4, 4}, {0, 4}};

TEST_F(TextInScene, FillsOutlinesButNotTheirHoles)
{
    const Contour hole = {{1, 1}, {3, 1}, {3, 3}, {1, 3}},
                  beside = {{5, 0}, {6, 0}, {6, 4}, {5, 4}};
    const struct {
        const char16_t* text;
        std::vector<Contour> contours;
        double area; // of a text that is scaled to the height 1
    } cases[] = {
        {u"square", {SQUARE}, 1},
        {u"ring", {SQUARE, hole}, 0.75},
        {u"ring inside out", {hole, SQUARE}, 0.75},
        {u"two parts", {SQUARE, beside}, 1.25},
        {u"repeated points", {{{0, 0}, {2, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}}, {{0, 0}}}, 1},
        {u"closing move", {SQUARE, {{2, 2}}, {{0, 0}, {4, 4}}}, 1}};
    for (const auto& [text, contours, area] : cases) {
        SetOutlines(contours);
        const auto mesh = Make(text);
        ASSERT_TRUE(mesh);
        EXPECT_NEAR(Area(*mesh), area, 1e-5);
    }
}

TEST_F(TextInScene, LiesBesideItsOriginWhicheverWayItReads)
{
    SetOutlines({{{10, 0}, {18, 0}, {10, 4}}});
    const auto box = [](const TOBJ3D& mesh) {
        BOX3D box;
        for (uint32_t i = 0; i < mesh.pointcount; ++i)
            box += mesh.points[i];
        return box;
    };
    const BOX3D expected{{1, -0.5f, 0}, {3, 0.5f, 0}};
    const auto mesh = Make(u"flag"), reversed = Make(u"flag", true);
    EXPECT_EQ(box(*mesh), expected);
    EXPECT_EQ(box(*reversed), expected);
    EXPECT_EQ(mesh->points[2].x, 1);
    EXPECT_EQ(mesh->points[2].y, -0.5f); // y runs down in outlines
    EXPECT_EQ(reversed->points[2].x, 3);
    float width = 0, height = 0;
    v4cKQText::GetStringBounds(instance, u"flag", 3, width, height);
    EXPECT_EQ(width, 6);
    EXPECT_EQ(height, 3);
    EXPECT_EQ(requests, 1);
}

TEST_F(TextInScene, NeedsUsableOutlines)
{
    const struct {
        const char16_t* text;
        std::vector<Contour> contours;
        bool grouped;
        float width, height;
    } cases[] = {{u"no answer", {}, true, 3, 1},
                 {u"flat", {{{0, 0}, {4, 0}, {2, 0}}}, true, 0, 0},
                 {u"no group", {SQUARE}, false, 3, 1}};
    for (const auto& [text, contours, grouped, width, height] : cases) {
        SetOutlines(contours, grouped);
        EXPECT_FALSE(Make(text));
        float read[2] = {7, 7};
        v4cKQText::GetStringBounds(instance, text, 1, read[0], read[1]);
        EXPECT_EQ(read[0], width);
        EXPECT_EQ(read[1], height);
    }
}

TEST_F(TextInScene, SurvivesAnyOutline)
{
    Random15 random;
    for (int i = 0; i < 200; ++i) {
        std::vector<Contour> contours(1 + random() % 6);
        for (Contour& contour : contours)
            for (int left = i == 0 ? 3000 : 1 + random() % 40; left; --left)
                contour.emplace_back(random() % 12, random() % 12);
        SetOutlines(contours);
        Make(u"random" + std::u16string(i, u'.'));
    }
    // More holes than a letter has, and more points than the start of a contour can tell.
    for (const int rings : {600, 9000}) {
        std::vector<Contour> contours{{{-1, -1}, {1e5, -1}, {1e5, 2}, {-1, 2}}};
        for (int i = 0; i < rings; ++i)
            contours.push_back({{i, 0}, {i + 0.5, 0}, {i + 0.5, 1}, {i, 1}});
        SetOutlines(contours);
        EXPECT_FALSE(Make(u"rings" + std::u16string(rings / 600, u'.')));
    }
}

TEST(Utf16, FitsOrStaysOut)
{
    char16_t text[7] = u"ab";
    EXPECT_EQ(v4cKQText::UTF16StrCat(text, 6, u"cdefg"), text);
    EXPECT_EQ(std::u16string(text), u"ab");
    EXPECT_EQ(v4cKQText::UTF16StrCat(text, 6, u"cdef"), text + 7);
    EXPECT_EQ(std::u16string(text), u"abcdef");
    EXPECT_FALSE(v4cKQText::toUTF16("1234567", text, 7));
    EXPECT_EQ(std::u16string(text), u"abcdef");
    EXPECT_TRUE(v4cKQText::toUTF16("\xE9", text, 2));
    EXPECT_EQ(std::u16string(text), u"\u00E9");
    EXPECT_EQ(v4cKQText::UTF16StrLen(std::u16string(2000, u'x').c_str()), 1024);
}

} // namespace
