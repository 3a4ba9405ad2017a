#include "GCore.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

using PICTURE = e3_PTR<TPicture>;

std::vector<int> Pixel(TPicture& picture, int x, int y)
{
    const unsigned char* const at = picture.GetScanLine(y) + 4 * x;
    return {at[0], at[1], at[2], at[3]};
}

} // namespace

TEST(NormalMap, LeansWithTheHeights)
{
    const PICTURE heights(new TPicture);
    heights->Create(8, 4, 4);
    heights->GetScanLine(1)[2] = 255; // one peak
    const PICTURE map(heights->CreateNormalMap(1, true));
    EXPECT_THAT(Pixel(*map, 0, 3), ElementsAre(255, 128, 128, 255)) << "flat";
    EXPECT_THAT(Pixel(*map, 1, 1), ElementsAre(218, 218, 128, 255)) << "left of the peak";
    EXPECT_THAT(Pixel(*map, 2, 0), ElementsAre(218, 128, 38, 255)) << "above it";
    EXPECT_THAT(Pixel(*map, 2, 1), ElementsAre(201, 55, 201, 255)) << "the peak";

    const PICTURE reversed(heights->CreateNormalMap(1, false));
    EXPECT_THAT(Pixel(*reversed, 1, 2), ElementsAre(218, 218, 128, 255));
    EXPECT_THAT(Pixel(*reversed, 2, 1), ElementsAre(218, 128, 38, 255));

    const PICTURE steep(heights->CreateNormalMap(1000, true));
    EXPECT_THAT(Pixel(*steep, 1, 1), ElementsAre(128, 255, 128, 255));
}

TEST(CubeMap, ShowsTheSphereOnSixFaces)
{
    // The sphere's picture: the column tells the angle, the row the height.
    const PICTURE sphere(new TPicture(64, 64, 0));
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x) {
            sphere->GetScanLine(y)[3 * x] = static_cast<uint8_t>(x);
            sphere->GetScanLine(y)[3 * x + 1] = static_cast<uint8_t>(y);
        }
    const PICTURE cube(sphere->CreateCubeMapFromRefMap(6)); // 18 bytes a row need padding
    int size = 0;
    EXPECT_EQ(cube->IsCubeMap(&size), 63);
    EXPECT_EQ(size, 6);

    // The pixel in the middle of each face.
    const struct {
        const wchar_t* name;
        int column, row;
    } faces[] = {{L"posz", 32, 0},  {L"negz", 32, 0},  {L"negx", 16, 32},
                 {L"posx", 48, 32}, {L"posy", 32, 32}, {L"negy", 0, 32}};
    const TPicture* face = cube.get();
    for (const auto& expected : faces) {
        ASSERT_TRUE(face);
        EXPECT_EQ(face->name.Compare(expected.name), 0);
        const unsigned char* const middle = face->pixels + 3 * face->stride + 3 * 3;
        EXPECT_EQ(middle[0], expected.column) << e3Narrow(expected.name);
        EXPECT_EQ(middle[1], expected.row) << e3Narrow(expected.name);
        face = face->next;
    }
    EXPECT_EQ(face, nullptr);
}

TEST(CubeMap, IsKnownByItsNames)
{
    const PICTURE picture(new TPicture(8, 16, 0));
    int size = -1;
    EXPECT_EQ(picture->IsCubeMap(&size), 0);
    EXPECT_EQ(size, 16);
    picture->name.Set(L"posx and more");
    EXPECT_EQ(picture->IsCubeMap(nullptr), 0);
    picture->name.Set(L"posx");
    EXPECT_EQ(picture->IsCubeMap(nullptr), e3_CUBEFACE_POSX);

    picture->next = new TPicture(8, 8, 1);
    size = -1;
    EXPECT_EQ(picture->IsCubeMap(&size), 0) << "with alpha: another format";
    EXPECT_EQ(size, -1);
}
