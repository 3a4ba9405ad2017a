// A tile of the view: finds what each sample shows, and colours it.
#pragma once

#include "Raster.h"

// Where a pixel is sampled, in 1/256 pixel from its corner: no two share a row or a column.
constexpr int SAMPLECOUNT = 4;
constexpr INT4 SAMPLEX = {96, 224, 32, 160}, SAMPLEY = {32, 96, 160, 224};
constexpr int FIRSTSAMPLE = 32, LASTSAMPLE = 224;

// A translucent triangle in one pixel.
struct RASTER::VEIL {
    uint32_t color; // with its opacity
    float depth;
    int number;                     // of job and shape
    int next : 28;                  // in the same pixel, or -1
    uint32_t samples : SAMPLECOUNT; // a bit for each that it covers
};

// All of them in a pixel.
struct RASTER::VEILS {
    int latest = -1;
    float through = 1; // what they leave of the light from behind the deepest
    float deepest = -3e38f;
};

struct RASTER::SAMPLES {
    static constexpr int PIXELS = TILESIZE * TILESIZE;
    static constexpr int BLOCK = 8; // pixels along its sides
    static constexpr int BLOCKS = TILESIZE / BLOCK;

    FLOAT4 depth[PIXELS];
    INT4 shown[PIXELS];                // job and shape of each sample, or NOTHING
    FLOAT4 color[PIXELS][SAMPLECOUNT]; // once something must be blended
    bool isCovered[PIXELS];            // by overlays
    float farthest[BLOCKS * BLOCKS];   // nothing in a block lies deeper
    VEILS veils[PIXELS];
    std::vector<VEIL> veilList;
};

// Gives the colour of one triangle anywhere on the screen.
class SHADER
{
public:
    explicit SHADER(const RASTER& raster) : raster(raster) {}

    void Use(int number); // of job and shape; the last one costs nothing

    // In pixels. Red, green, blue, and the opacity; all 0 to 255.
    FLOAT4 At(float x, float y) const;

    const SURFACE* surface = nullptr;

private:
    FLOAT4 PlacesOf(const VERTEX& corner) const; // in both maps, colour first

    const RASTER& raster;
    int used = -1;
    bool isMapped = false;        // by pictures or dashes
    float x0 = 0, y0 = 0;         // of the first corner
    FLOAT4 base, toRight, toDown; // the colour and the scale, all times the scale
    FLOAT4 textureBase, textureToRight, textureToDown; // the places in the maps, the same way
    float colorDensity = 0, opacityDensity = 0;        // of the maps, where the scale is 1
};

class TILE
{
public:
    TILE(const RASTER& raster, RASTER::SAMPLES& samples, int number);
    void PaintModel(uint32_t* model);
    void PaintOverlays(const uint32_t* model, uint32_t* frame);

private:
    static constexpr int SIZE = RASTER::TILESIZE, NOTHING = -1;

    uint32_t& At(uint32_t* frame, int pixel) const
    {
        return frame[size_t(top + pixel / SIZE) * raster.view.width + left + pixel % SIZE];
    }
    template<class Visit> void ForShapes(LAYER layer, Visit visit);
    bool Has(LAYER layer) const;
    template<bool ISSOLID, class Pixel>
    void Cover(const RASTER::JOB& job, const RASTER::SHAPE& shape, Pixel pixel);
    FLOAT4 Nearness(int at);
    float GetSlack(int number);
    float GetFarthest(int x, int y) const; // depth in the block that begins there
    FLOAT4 Background(int x, int y) const;
    void CollectVeils();
    void Blend();
    template<class Take> void Resolve(Take take);

    const RASTER& raster;
    RASTER::SAMPLES& s;
    const int number, left, top; // in pixels
    const int width, height;     // of its part in the view
    SHADER shader;
    float farthest = 0;   // nothing in the tile lies deeper
    int nearerBlocks = 0; // since that was found out
    int slackOf = NOTHING;
    float slack = 0;
};
