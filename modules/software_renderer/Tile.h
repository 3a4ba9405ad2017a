// A tile of the view: finds what each sample shows, and colours it.
#pragma once

#include "Coverage.h"
#include "Shader.h"

// A translucent facet in one pixel.
struct RASTER::VEIL {
    uint32_t color; // with its opacity
    float depth;
    int facet;
    int next : 28;                  // in the same pixel, or -1
    uint32_t samples : SAMPLECOUNT; // a bit for each that it covers
};

// All of them in a pixel.
struct RASTER::VEILS {
    int latest = -1;
    float through = 1; // what they leave of the light from behind the deepest
    float deepest = -3e38f;
};

// A worker's memory for the pixels of its tile.
struct RASTER::SAMPLES {
    static constexpr int PIXELS = TILESIZE * TILESIZE;

    FLOAT4 depth[PIXELS];
    INT4 shown[PIXELS];                // the facet that each sample shows, or NOTHING
    FLOAT4 color[PIXELS][SAMPLECOUNT]; // once something must be blended
    bool isCovered[PIXELS];            // by overlays
    FLOAT4 lineDepth[PIXELS];          // up to which a line is seen, while lines are shown
    HORIZON horizon;
    VEILS veils[PIXELS];
    std::vector<VEIL> veilList;
};

class TILE
{
public:
    TILE(const RASTER& raster, RASTER::SAMPLES& samples, int number);
    void PaintModel(uint32_t* model);
    void PaintOverlays(const uint32_t* model, uint32_t* frame);

private:
    static constexpr int NOTHING = -1;

    // Pixels are numbered row by row. Behind the view's edges a tile has none.
    template<class Visit> void ForPixels(Visit visit) const;
    uint32_t& At(uint32_t* frame, int pixel) const
    {
        return frame[size_t(area.top + pixel / TILESIZE) * raster.view.width + area.left +
                     pixel % TILESIZE];
    }

    bool Has(LAYER layer) const;
    template<class Visit> void ForFacets(LAYER layer, Visit visit) const;

    void ShowFaces();
    void ShowLines();
    void Show(int pixel, INT4 samples, FLOAT4 depth, int facet);
    FLOAT4 GetLineDepth(int pixel);
    float GetSlack(int facet);

    FLOAT4 GetColor(const SHADER& shader, int pixel, int set) const;
    FLOAT4 GetBackground(int pixel) const;
    template<class Take> void ForColors(int pixel, Take take);
    void Put(uint32_t& pixel, FLOAT4 color) const;

    void CollectVeils();
    void Blend();

    const RASTER& raster;
    RASTER::SAMPLES& s;
    const int number;
    const AREA area; // of the view
    int shaderOf = NOTHING, slackOf = NOTHING;
    std::optional<SHADER> shader; // of the solid facet that was coloured last
    float slack = 0;              // of the one that was asked for last
};
