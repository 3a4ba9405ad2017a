// Sprites in scene files. Values that are as in a new sprite are left out. Points stand in front of
// the lines, which name them by their places.
#include "Images/E3GCSprite.h"

#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{

enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_FLAGS = 0x1001,
    CHUNK_TEXTURE = 0x1002,
    CHUNK_SPARE = 0x1003,
    CHUNK_MATERIAL = 0x1004,
    CHUNK_MARKUPKIND = 0x1005,
    CHUNK_SHAPESTYLE = 0x1006,
    CHUNK_EXTENT = 0x1007,
    CHUNK_COLORS = 0x1008,
    CHUNK_TEXT = 0x1009,
    CHUNK_FONT = 0x100A,
    CHUNK_ANCHOR = 0x100B,
    CHUNK_KNOT = 0x100C,
    CHUNK_LINE = 0x1015,
    CHUNK_SIZE = 0x1019,
    CHUNK_POSITION = 0x101A,
    CHUNK_HANDLER = 0x101C,

    // Inside a point
    CHUNK_NODE = 0x100D,
    CHUNK_COLOR = 0x100E, // of a line, too
    CHUNK_POINTMODE = 0x100F,
    CHUNK_WEIGHTS = 0x1010,
    CHUNK_ANCHORPLACE = 0x1011,
    CHUNK_CORNERS = 0x1012,
    CHUNK_KNOTPLACE = 0x1013,
    CHUNK_REFERENCE = 0x1014,

    // Inside a line
    CHUNK_KNOTS = 0x1011,
    CHUNK_MARKERSIZE = 0x1016,
    CHUNK_STARTMARKER = 0x1017,
    CHUNK_ENDMARKER = 0x1018,
    CHUNK_LINEWIDTH = 0x101B,
};

constexpr POINT3D ONES(1, 1, 1);

void WriteValue(e3_STREAM* stream, uint16_t id, uint32_t value, uint32_t usual = 0)
{
    if (value == usual)
        return;
    stream->NewChunk(id);
    stream->WriteLong(value);
    stream->CloseChunk();
}

void WriteFloat(e3_STREAM* stream, uint16_t id, float value)
{
    if (value == 0)
        return;
    stream->NewChunk(id);
    stream->WriteFloat(value);
    stream->CloseChunk();
}

void WriteUnlessOnes(e3_STREAM* stream, uint16_t id, const POINT3D& value)
{
    if (value != ONES)
        value.Save(stream, id);
}

void WriteFloats(e3_STREAM* stream, uint16_t id, const POINT2D& a, const POINT2D& b)
{
    stream->NewChunk(id);
    for (const float value : {a.x, a.y, b.x, b.y})
        stream->WriteFloat(value);
    stream->CloseChunk();
}

void ReadFloats(e3_STREAM* stream, POINT2D& a, POINT2D& b)
{
    for (float* const value : {&a.x, &a.y, &b.x, &b.y})
        *value = stream->ReadFloat();
}

// The numbers and letters of the font have their bytes in the order of the engine's own files,
// whatever the stream's order is.
class FONTORDER
{
public:
    explicit FONTORDER(e3_STREAM* stream) : stream(stream), before(stream->GetBinaryMode())
    {
        stream->SetBinaryMode(E3_BINARY_BIGENDIAN);
    }
    ~FONTORDER() { stream->SetBinaryMode(before); }

private:
    e3_STREAM* const stream;
    const E3_STREAM_BINARY_MODE before;
};

void WriteFont(e3_STREAM* stream, const tagLOGFONTW& font)
{
    stream->NewChunk(CHUNK_FONT);
    {
        const FONTORDER order(stream);
        stream->_WriteData(&font.height, 5, 4);
        stream->_WriteData(&font.italic, 8, 1);
        stream->_WriteData(font.faceName, 32, 4);
    }
    stream->CloseChunk();
}

tagLOGFONTW ReadFont(e3_STREAM* stream)
{
    tagLOGFONTW font;
    const FONTORDER order(stream);
    stream->_ReadData(&font.height, 5, 4);
    stream->_ReadData(&font.italic, 8, 1);
    stream->_ReadData(font.faceName, 32, 4);
    font.faceName[31] = 0;
    return font;
}

} // namespace

// --- Saving

E3RESULT TSPRITE::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    E3RESULT result = 1;
    if (flags != e3_FLAG_DEFAULT || objectId || name.Length() || info.Length() || params ||
        controllers) {
        stream->NewChunk(CHUNK_BASE);
        result = e3_OBJECT::Save(stream, context);
        stream->CloseChunk();
    }
    WriteValue(stream, CHUNK_FLAGS, spriteFlags);
    if (!handler.empty()) {
        stream->NewChunk(CHUNK_HANDLER);
        stream->Write(handler.data(), static_cast<int>(handler.size()));
        stream->CloseChunk();
    }
    labelPosition.Save(stream, CHUNK_POSITION);
    if (hotSpot != POINT2D() || labelSize != POINT2D())
        WriteFloats(stream, CHUNK_SIZE, hotSpot, labelSize);
    if (texOffset != POINT2D() || texScale != POINT2D(1, 1))
        WriteFloats(stream, CHUNK_TEXTURE, texOffset, texScale);
    WriteUnlessOnes(stream, CHUNK_EXTENT, labelExtent);
    WriteFloat(stream, CHUNK_SPARE, spare);
    if (material && result >= 0)
        result = stream->Put(material, context, CHUNK_MATERIAL);
    WriteValue(stream, CHUNK_MARKUPKIND, markupKind);
    WriteValue(stream, CHUNK_SHAPESTYLE, shapeStyle);
    if (labelColor2 || labelColor != USUALCOLOR || labelColor3) {
        stream->NewChunk(CHUNK_COLORS);
        for (const uint32_t color : {labelColor2, labelColor, labelColor3})
            stream->WriteLong(color);
        stream->CloseChunk();
    }
    text.Save(stream, CHUNK_TEXT);
    if (font)
        WriteFont(stream, *font);
    PLACES places;
    for (const E3MPOINT* const point : Points())
        places.emplace(point, static_cast<uint32_t>(places.size()));
    for (const E3MPOINT* const point : Points())
        if (result >= 0)
            result = SavePoint(stream, context, *point, places);
    for (const E3MLINE* const line : Lines())
        SaveLine(stream, *line, places);
    return result < 0 ? result : 1;
}

E3RESULT TSPRITE::SavePoint(e3_STREAM* stream, e3_CONTEXT* context, const E3MPOINT& point,
                            const PLACES& places)
{
    const bool isAnchor = point.pointFlags & E3MPOINT_ANCHOR;
    E3RESULT result = 1;
    stream->NewChunk(isAnchor ? CHUNK_ANCHOR : CHUNK_KNOT);
    stream->WriteLong(point.pointFlags);
    if (point.attachNode)
        result = stream->Put(point.attachNode, context, CHUNK_NODE);
    WriteUnlessOnes(stream, CHUNK_COLOR, point.color);
    WriteValue(stream, CHUNK_POINTMODE, point.pointMode);
    if (isAnchor) {
        point.weights.Save(stream, CHUNK_WEIGHTS);
        point.localPos.Save(stream, CHUNK_ANCHORPLACE);
        stream->NewChunk(CHUNK_CORNERS);
        stream->_WriteData(point.itemIndex, 3, 4);
        stream->CloseChunk();
    } else {
        point.localPos.Save(stream, CHUNK_KNOTPLACE);
        if (const auto found = places.find(point.reference); found != places.end())
            WriteValue(stream, CHUNK_REFERENCE, found->second, NOPOINT);
    }
    stream->CloseChunk();
    return result;
}

void TSPRITE::SaveLine(e3_STREAM* stream, const E3MLINE& line, const PLACES& places)
{
    stream->NewChunk(CHUNK_LINE);
    stream->WriteLong(line.lineFlags);
    if (!line.knots.empty()) {
        stream->NewChunk(CHUNK_KNOTS);
        stream->WriteLong(static_cast<uint32_t>(line.knots.size()));
        for (const E3MPOINT* const knot : line.knots) {
            const auto found = places.find(knot);
            stream->WriteLong(found == places.end() ? NOPOINT : found->second);
        }
        stream->CloseChunk();
    }
    WriteUnlessOnes(stream, CHUNK_COLOR, line.lineColor);
    WriteUnlessOnes(stream, CHUNK_MARKERSIZE, line.markerSize);
    WriteValue(stream, CHUNK_STARTMARKER, line.startMarker);
    WriteValue(stream, CHUNK_ENDMARKER, line.endMarker);
    WriteFloat(stream, CHUNK_LINEWIDTH, line.lineWidth);
    stream->CloseChunk();
}

// --- Loading

E3RESULT TSPRITE::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    constexpr int TWOCOLORS = 8; // bytes
    REFERENCES references;
    while (stream->CanReadChunk()) {
        int size = 0;
        const int id = stream->OpenChunk(&size);
        switch (id) {
        case CHUNK_BASE:
            e3_OBJECT::Load(stream, context);
            break;
        case CHUNK_FLAGS:
            spriteFlags = stream->ReadLong();
            break;
        case CHUNK_HANDLER:
            handler.resize(std::clamp(size, 0, LONGESTHANDLER));
            stream->Read(handler.data(), static_cast<int>(handler.size()));
            handler.resize(strlen(handler.c_str()));
            break;
        case CHUNK_POSITION:
            labelPosition.Load(stream);
            break;
        case CHUNK_SIZE:
            ReadFloats(stream, hotSpot, labelSize);
            break;
        case CHUNK_TEXTURE:
            ReadFloats(stream, texOffset, texScale);
            break;
        case CHUNK_EXTENT:
            labelExtent.Load(stream);
            break;
        case CHUNK_SPARE:
            spare = stream->ReadFloat();
            break;
        case CHUNK_MATERIAL:
            material = e3GetLink<MATERIAL3D>(stream, context).get();
            break;
        case CHUNK_MARKUPKIND:
            markupKind = stream->ReadLong();
            break;
        case CHUNK_SHAPESTYLE:
            shapeStyle = stream->ReadLong();
            break;
        case CHUNK_COLORS:
            labelColor2 = stream->ReadLong();
            labelColor = stream->ReadLong();
            labelColor3 = size > TWOCOLORS ? stream->ReadLong() : labelColor2;
            break;
        case CHUNK_TEXT:
            text.Load(stream);
            break;
        case CHUNK_FONT: {
            const tagLOGFONTW stored = ReadFont(stream);
            SetFont(&stored);
            break;
        }
        case CHUNK_ANCHOR:
        case CHUNK_KNOT:
            LoadPoint(stream, context, id == CHUNK_ANCHOR, references);
            break;
        case CHUNK_LINE:
            LoadLine(stream);
            break;
        }
        stream->CloseChunk();
    }
    for (const auto& [knot, place] : references)
        if (place < Points().size())
            knot->reference = Points()[place];
    return 1;
}

// What kind of point it is, the chunk tells, not the stored flag.
void TSPRITE::LoadPoint(e3_STREAM* stream, e3_CONTEXT* context, bool isAnchor,
                        REFERENCES& references)
{
    E3MPOINT* const point = isAnchor ? AddAnchor() : AddKnot();
    point->pointFlags = stream->ReadLong() & ~E3MPOINT_ANCHOR;
    if (isAnchor)
        point->pointFlags |= E3MPOINT_ANCHOR;
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_NODE:
            point->attachNode = e3GetLink<e3_NODE>(stream, context).get();
            break;
        case CHUNK_COLOR:
            point->color.Load(stream);
            break;
        case CHUNK_POINTMODE:
            point->pointMode = stream->ReadLong();
            break;
        case CHUNK_ANCHORPLACE:
        case CHUNK_KNOTPLACE:
            point->localPos.Load(stream);
            break;
        case CHUNK_WEIGHTS:
            if (isAnchor)
                point->weights.Load(stream);
            break;
        case CHUNK_CORNERS:
            if (isAnchor)
                stream->_ReadData(point->itemIndex, 3, 4);
            break;
        case CHUNK_REFERENCE:
            if (!isAnchor)
                references.emplace_back(point, stream->ReadLong());
            break;
        }
        stream->CloseChunk();
    }
}

void TSPRITE::LoadLine(e3_STREAM* stream)
{
    E3MLINE* const line = AddLine();
    line->lineFlags = stream->ReadLong();
    while (stream->CanReadChunk()) {
        int size = 0;
        switch (stream->OpenChunk(&size)) {
        case CHUNK_KNOTS: {
            const uint32_t count = stream->ReadLong();
            const uint32_t most = static_cast<uint32_t>(std::max(size, 4)) / 4 - 1;
            line->SetNumKnots(static_cast<int>(std::min(count, most)));
            for (E3MPOINT*& knot : line->knots) {
                const uint32_t place = stream->ReadLong();
                knot = place < Points().size() ? Points()[place] : nullptr;
            }
            break;
        }
        case CHUNK_COLOR:
            line->lineColor.Load(stream);
            break;
        case CHUNK_MARKERSIZE:
            line->markerSize.Load(stream);
            break;
        case CHUNK_STARTMARKER:
            line->startMarker = stream->ReadLong();
            break;
        case CHUNK_ENDMARKER:
            line->endMarker = stream->ReadLong();
            break;
        case CHUNK_LINEWIDTH:
            line->lineWidth = stream->ReadFloat();
            break;
        }
        stream->CloseChunk();
    }
}
