// Sprites in scene files. Values that are as in a new sprite are left out. Points stand in front of
// the lines, which name them by their places.
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCProperty.h"
#include "Images/E3GCSprite.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{

// Writes a sprite as a row of chunks and reads it back by their ids. Save sends plain fields
// through three property tables, puts the handler, material and font between them, and then writes
// the points before the lines. Pointers to points become places in Points(), so a reference or a
// knot is stored as a number. Load adds points in the order of their chunks and turns the numbers
// back into pointers: for lines at once, for references between points after the last chunk. The
// points must therefore come before the lines in a stream.
enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_MATERIAL = 0x1004,
    CHUNK_COLORS = 0x1008,
    CHUNK_FONT = 0x100A,
    CHUNK_ANCHOR = 0x100B,
    CHUNK_KNOT = 0x100C,
    CHUNK_LINE = 0x1015,
    CHUNK_HANDLER = 0x101C,

    // Inside a point
    CHUNK_NODE = 0x100D,
    CHUNK_WEIGHTS = 0x1010,
    // Shares its number with CHUNK_KNOTS. The two do not clash, because one is looked for inside a
    // point and the other inside a line.
    CHUNK_ANCHORPLACE = 0x1011,
    CHUNK_CORNERS = 0x1012,
    CHUNK_KNOTPLACE = 0x1013,
    CHUNK_REFERENCE = 0x1014,

    // Inside a line
    CHUNK_KNOTS = 0x1011,
};

// In the order in which they are stored. Between the three groups stand chunks that are no
// properties.
constexpr e3_PROPERTY<TSPRITE> FLAGROWS[] = {
    {0, &TSPRITE::spriteFlags, 0x1001},
};
constexpr e3_PROPERTY<TSPRITE> PLACEROWS[] = {
    {0, &TSPRITE::labelPosition, 0x101A, 0, e3_PROPERTY_ALWAYSSAVED},
    {0, &TSPRITE::hotSpot, 0x1019},
    {0, &TSPRITE::labelSize, 0x1019},
    {0, &TSPRITE::texOffset, 0x1002},
    {0, &TSPRITE::texScale, 0x1002, {1, 1, 1}},
    {0, &TSPRITE::labelExtent, 0x1007, {1, 1, 1}},
    {0, &TSPRITE::spare, 0x1003},
};
// The three colours share one chunk, and labelColor3 must stay the last of them: Load judges by
// the chunk's size whether it was stored.
constexpr e3_PROPERTY<TSPRITE> LABELROWS[] = {
    {0, &TSPRITE::markupKind, 0x1005},
    {0, &TSPRITE::shapeStyle, 0x1006},
    {0, &TSPRITE::labelColor2, CHUNK_COLORS},
    {0, &TSPRITE::labelColor, CHUNK_COLORS, TSPRITE::USUALCOLOR},
    {0, &TSPRITE::labelColor3, CHUNK_COLORS},
    {0, &TSPRITE::text, 0x1009},
};
constexpr e3_PROPERTYTABLE<TSPRITE> FLAGS(FLAGROWS), PLACE(PLACEROWS), LABEL(LABELROWS);

// These ids count only inside a point, so 0x100E can stand for another colour in LINEROWS.
constexpr e3_PROPERTY<E3MPOINT> POINTROWS[] = {
    {0, &E3MPOINT::color, 0x100E, {1, 1, 1}},
    {0, &E3MPOINT::pointMode, 0x100F},
};
constexpr e3_PROPERTYTABLE<E3MPOINT> POINTPROPERTIES(POINTROWS);

constexpr e3_PROPERTY<E3MLINE> LINEROWS[] = {
    {0, &E3MLINE::lineColor, 0x100E, {1, 1, 1}},
    {0, &E3MLINE::markerSize, 0x1016, {1, 1, 1}},
    {0, &E3MLINE::startMarker, 0x1017},
    {0, &E3MLINE::endMarker, 0x1018},
    {0, &E3MLINE::lineWidth, 0x101B},
};
constexpr e3_PROPERTYTABLE<E3MLINE> LINEPROPERTIES(LINEROWS);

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
    // Fetched in the initializer list, before the constructor's body changes the mode. Fetched
    // later, it would already be big endian and the destructor would restore nothing.
    const E3_STREAM_BINARY_MODE before;
};

void WriteFont(e3_STREAM* stream, const tagLOGFONTW& font)
{
    stream->NewChunk(CHUNK_FONT);
    {
        // The block ends before CloseChunk, so the chunk is opened and closed in the stream's own
        // byte order and only the font's data is big endian.
        const FONTORDER order(stream);
        // The calls run on from the member they name into those behind it, so the layout of
        // tagLOGFONTW decides what is stored: 5 * 4 bytes from height, 8 single bytes from italic
        // and 32 * 4 for the name, 156 in all.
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
    // A stored name may fill all 32 places, so the last one is given up for the terminator.
    font.faceName[31] = 0;
    return font;
}

} // namespace

// --- Saving

E3RESULT TSPRITE::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    // A negative result marks a failure. From then on no further object is put into the stream,
    // but the tables, the font and the lines are still written.
    E3RESULT result = SaveChangedBase(stream, context);
    FLAGS.Save(*this, stream);
    if (!handler.empty()) {
        stream->NewChunk(CHUNK_HANDLER);
        stream->Write(handler.data(), static_cast<int>(handler.size()));
        stream->CloseChunk();
    }
    PLACE.Save(*this, stream);
    if (material && result >= 0)
        result = stream->Put(material, context, CHUNK_MATERIAL);
    LABEL.Save(*this, stream);
    if (font)
        WriteFont(stream, *font);
    // Numbers the points from 0 in the order of Points(). The numbers must be complete before the
    // first point is written, because a knot may refer to a point that comes after it.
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
    // Stands before the inner chunks, since LoadPoint reads the flags before it looks for chunks.
    stream->WriteLong(point.pointFlags);
    if (point.attachNode)
        result = stream->Put(point.attachNode, context, CHUNK_NODE);
    POINTPROPERTIES.Save(point, stream);
    if (isAnchor) {
        point.weights.Save(stream, CHUNK_WEIGHTS);
        point.localPos.Save(stream, CHUNK_ANCHORPLACE);
        stream->NewChunk(CHUNK_CORNERS);
        stream->_WriteData(point.itemIndex, 3, 4);
        stream->CloseChunk();
    } else {
        point.localPos.Save(stream, CHUNK_KNOTPLACE);
        // A null reference, or one to a point outside this sprite, is not in places and gets no
        // chunk. A reference to the third point is stored as 2.
        if (const auto found = places.find(point.reference); found != places.end()) {
            stream->NewChunk(CHUNK_REFERENCE);
            stream->WriteLong(found->second);
            stream->CloseChunk();
        }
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
            // A missing knot still takes up its entry, so the knots after it do not move up.
            // UpdateLine, for one, goes by their positions.
            stream->WriteLong(found == places.end() ? NOPOINT : found->second);
        }
        stream->CloseChunk();
    }
    LINEPROPERTIES.Save(line, stream);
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
        case CHUNK_HANDLER:
            // Brings the size into the range from 0 to LONGESTHANDLER, so a chunk cannot make the
            // string longer than that.
            handler.resize(std::clamp(size, 0, LONGESTHANDLER));
            stream->Read(handler.data(), static_cast<int>(handler.size()));
            // Cuts the text at its first zero byte: the letters abc followed by two zeros are read
            // as five bytes and end as a string of length 3.
            handler.resize(strlen(handler.c_str()));
            break;
        case CHUNK_MATERIAL:
            material = e3GetLink<MATERIAL3D>(stream, context).get();
            break;
        case CHUNK_COLORS:
            LABEL.Load(*this, id, stream);
            // A chunk of 8 bytes has room for labelColor2 and labelColor only, and the third
            // colour then follows labelColor2. This has to come after the table's Load, which
            // fills labelColor2.
            if (size <= TWOCOLORS)
                labelColor3 = labelColor2;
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
        default:
            // An id stands in at most one of the tables, so offering it to all three fills nothing
            // twice.
            for (const auto* const table : {&FLAGS, &PLACE, &LABEL})
                table->Load(*this, id, stream);
            break;
        }
        stream->CloseChunk();
    }
    // Waits for the end of the loop because a knot may refer to a point whose chunk comes later. A
    // number beyond the points leaves the reference as AddKnot made it.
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
    // Flag and kind of point must agree, since SavePoint and UpdatePoint go by the flag alone. A
    // knot chunk whose stored flags have the anchor bit loses it here, and an anchor chunk without
    // the bit gains it.
    point->pointFlags = stream->ReadLong() & ~E3MPOINT_ANCHOR;
    if (isAnchor)
        point->pointFlags |= E3MPOINT_ANCHOR;
    while (stream->CanReadChunk()) {
        const int id = stream->OpenChunk(nullptr);
        switch (id) {
        case CHUNK_NODE:
            point->attachNode = e3GetLink<e3_NODE>(stream, context).get();
            break;
        case CHUNK_ANCHORPLACE:
        case CHUNK_KNOTPLACE:
            point->localPos.Load(stream);
            break;
        case CHUNK_WEIGHTS:
            // In a knot this chunk is opened and closed unread. Corners are treated the same way,
            // and so is a reference inside an anchor.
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
        default:
            POINTPROPERTIES.Load(*point, id, stream);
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
        const int id = stream->OpenChunk(&size);
        switch (id) {
        case CHUNK_KNOTS: {
            const uint32_t count = stream->ReadLong();
            // The chunk's size limits the knots, whatever count it claims. With 16 bytes there are
            // four numbers, one of which is the count, so at most 3 knots are made. Raising the
            // size to at least 4 keeps the subtraction from going below zero.
            const uint32_t most = static_cast<uint32_t>(std::max(size, 4)) / 4 - 1;
            line->SetNumKnots(static_cast<int>(std::min(count, most)));
            for (E3MPOINT*& knot : line->knots) {
                const uint32_t place = stream->ReadLong();
                // Looked up at once, so only points whose chunks came before this line are found.
                // A number past the last point gives a null knot.
                knot = place < Points().size() ? Points()[place] : nullptr;
            }
            break;
        }
        default:
            LINEPROPERTIES.Load(*line, id, stream);
            break;
        }
        stream->CloseChunk();
    }
}
