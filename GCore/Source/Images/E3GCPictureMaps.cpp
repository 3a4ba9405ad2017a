// Pictures made from others for effects: normal maps from heights, cube maps from the picture of a
// mirroring sphere.
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"
#include "Math/E3GCViewMatrix.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

namespace
{

// A face of a cube map, and where it looks: the direction of its first pixel in memory, and how
// that changes along a row and from row to row, each over the whole face. The "y" faces look along
// the engine's z axis, and the "z" faces along its y axis.
struct FACE {
    const wchar_t* name;
    e3_CUBEFACE bit;
    POINT3D first, alongRow, acrossRows;
};

// Each one is linked to the one before it.
constexpr FACE FACES[] = {
    {L"negy", e3_CUBEFACE_NEGY, {0.5f, 0.5f, -0.5f}, {-1, 0, 0}, {0, -1, 0}},
    {L"posy", e3_CUBEFACE_POSY, {-0.5f, 0.5f, 0.5f}, {1, 0, 0}, {0, -1, 0}},
    {L"posx", e3_CUBEFACE_POSX, {0.5f, 0.5f, 0.5f}, {0, 0, -1}, {0, -1, 0}},
    {L"negx", e3_CUBEFACE_NEGX, {-0.5f, 0.5f, -0.5f}, {0, 0, 1}, {0, -1, 0}},
    {L"negz", e3_CUBEFACE_NEGZ, {-0.5f, 0.5f, -0.5f}, {1, 0, 0}, {0, 0, 1}},
    {L"posz", e3_CUBEFACE_POSZ, {-0.5f, -0.5f, 0.5f}, {1, 0, 0}, {0, 0, -1}},
};

// The colour that the sphere shows in a direction. The height of the direction chooses the row, its
// angle the column.
uint32_t NormalToSphere(POINT3D direction, TPicture& picture)
{
    direction.Normalize();
    const double turn = p_GetAngleByXY(direction.z, direction.x) / (2 * std::numbers::pi);
    const auto place = [](int count, double part) {
        return static_cast<int>(count * part) % count;
    };
    return picture.GetTexel(place(picture.width, turn + 0.5),
                            picture.height - 1 - place(picture.height, 0.5 * direction.y + 0.5));
}

// A part of a normal as a byte: 128 is 0.
uint8_t NormalByte(double part) { return static_cast<uint8_t>(128 + std::lrint(127 * part)); }

} // namespace

TPicture* TPicture::CreateCubeMapFromRefMap(int size)
{
    if (!header || !width || !height || size <= 0)
        return nullptr;
    e3_PTR<TPicture> chain;
    for (const FACE& face : FACES) {
        e3_PTR<TPicture> picture(new TPicture);
        if (!picture->Create(24, size, size))
            return nullptr;
        picture->name.Set(face.name);
        e3Parallel(size, 16, [&](uint32_t begin, uint32_t end) {
            for (uint32_t row = begin; row < end; ++row) {
                unsigned char* pixel = picture->GetLine(size - 1 - static_cast<int>(row));
                for (int column = 0; column < size; ++column) {
                    const POINT3D direction = face.first +
                                              face.alongRow * (float(column) / float(size)) +
                                              face.acrossRows * (float(row) / float(size));
                    const uint32_t color = NormalToSphere(direction, *this);
                    *pixel++ = static_cast<uint8_t>(color >> 16);
                    *pixel++ = static_cast<uint8_t>(color >> 8);
                    *pixel++ = static_cast<uint8_t>(color);
                }
            }
        });
        picture->next = chain.release();
        chain = std::move(picture);
    }
    return chain.release();
}

int TPicture::IsCubeMap(int* size)
{
    int found = 0, side = 0;
    for (TPicture* picture = this; picture; picture = picture->next) {
        if (!picture->header || picture->header->bits != header->bits)
            return 0;
        side = std::max({side, picture->width, picture->height});
        for (const FACE& face : FACES)
            if (picture->name.Compare(face.name) == 0)
                found |= face.bit;
    }
    if (size)
        *size = side;
    return side ? found : 0;
}

// Heights are the bytes of an 8-bit picture, else the grey levels. Each pixel is compared with its
// neighbours in the next column and row; behind the last ones come the first. Rows count from the
// top, or from the bottom, and then the result stands on its head.
TPicture* TPicture::CreateNormalMap(float strength, bool topDown)
{
    if (!header)
        return nullptr;
    e3_PTR<TPicture> result(new TPicture);
    if (!result->Create(32, width, height))
        return nullptr;
    const auto readRow = [&](int row, std::vector<unsigned char>& heights) {
        const int y = topDown ? row % height : height - 1 - row % height;
        if (header->bits == 8)
            memcpy(heights.data(), GetScanLine(y), width);
        else
            ConvertScanLine(y, 8, heights.data());
    };
    e3Parallel(height, 64, [&](uint32_t begin, uint32_t end) {
        std::vector<unsigned char> row(width), nextRow(width);
        readRow(static_cast<int>(begin), nextRow);
        for (uint32_t y = begin; y < end; ++y) {
            std::swap(row, nextRow);
            readRow(static_cast<int>(y) + 1, nextRow);
            unsigned char* const out = result->GetLine(static_cast<int>(y));
            int lastX = 256, lastY = 256; // differences of the pixel before
            for (int x = 0; x < width; ++x) {
                unsigned char* const pixel = out + 4 * x;
                const int differenceX = row[x] - row[x + 1 < width ? x + 1 : 0];
                const int differenceY = row[x] - nextRow[x];
                if (differenceX == lastX && differenceY == lastY) {
                    memcpy(pixel, pixel - 4, 4);
                    continue;
                }
                lastX = differenceX;
                lastY = differenceY;
                const double slopeX = differenceX / 255. * strength;
                const double slopeY = differenceY / 255. * strength;
                const double length = std::sqrt(slopeX * slopeX + slopeY * slopeY + 1);
                pixel[0] = NormalByte(1 / length);
                pixel[1] = NormalByte(-slopeX / length);
                pixel[2] = NormalByte(slopeY / length);
                pixel[3] = 255;
            }
        }
    });
    return result.release();
}
