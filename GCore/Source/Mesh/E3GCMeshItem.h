// The channels of a mesh. All its data lies in items: points, faces, normals, texture coordinates,
// materials and so on, each with an id and a buffer. Items know each other in three ways: the
// values of one index the elements of another (refid), one holds the sizes of another's lists
// (sizeid), and one runs parallel to another and always has as many elements (parentid).
#pragma once

#include "Foundation/E3GCString.h"
#include "Mesh/E3GCVBuffer.h"

#include <optional>
#include <span>

// One face or line: the indices of its corners, in the mesh's arena. Null while it has none.
using e3_FACE = uint32_t*;

// The list after the name tells the element, what the values index and what the item
// runs parallel to.
enum e3_ITEM : uint16_t {
    e3_ITEM_POINTS = 1,       // POINT3D
    e3_ITEM_NORMALPOINTS = 2, // POINT3D
    e3_ITEM_COLORPOINTS = 3,  // POINT3D: red, green, blue, 0 to 1
    e3_ITEM_ALPHA = 6,        // float; parallel to colour points
    e3_ITEM_FACESIZES = 10,   // uint16_t; parallel to faces
    e3_ITEM_FACES = 11,       // e3_FACE into points
    e3_ITEM_NORMALFACES = 12, // e3_FACE into normal points; parallel to faces
    e3_ITEM_COLORFACES = 13,  // e3_FACE into colour points; parallel to faces

    // On the result of a conversion: where its faces and points come from.
    e3_ITEM_SOURCEFACES = 20,     // uint32_t; parallel to faces
    e3_ITEM_SOURCETRIANGLES = 21, // uint32_t; parallel to faces
    e3_ITEM_SOURCECORNERS = 22,   // e3_FACE: positions in the source face; parallel to faces
    e3_ITEM_SOURCEPOINTS = 23,    // uint32_t; parallel to points

    e3_ITEM_FACEMATERIALS = 100, // e3_MATERIAL*; parallel to faces
    e3_ITEM_SMOOTHGROUPS = 101,  // uint32_t, a bit for each group; parallel to faces
    e3_ITEM_FACECOLORS = 102,    // POINT3D; parallel to faces
    e3_ITEM_FACENORMALS = 104,   // POINT3D; parallel to faces
    e3_ITEM_FACEFLAGS = 105,     // uint32_t, e3_FACEFLAG; parallel to faces
    e3_ITEM_FACESELECTION = 106, // has only a name

    e3_ITEM_LINESIZES = 200,     // uint16_t; parallel to lines
    e3_ITEM_LINES = 201,         // e3_FACE into points
    e3_ITEM_LINECOLORS = 203,    // POINT3D; parallel to lines
    e3_ITEM_LINEMATERIALS = 204, // e3_MATERIAL*; parallel to lines

    e3_ITEM_TANGENTS = 300, // RTriTangent, one a triangle; belongs to the geometry cache

    // Add the channel, 0 to 99.
    e3_ITEM_TEXFACES = 900,   // e3_FACE into the channel's texture points; parallel to faces
    e3_ITEM_TEXPOINTS = 1000, // POINT2D

    e3_ITEM_WEIGHTS = 1100, // to 1599: {uint32_t point, float weight} of the bone whose
                            // weight set has the item's name
    e3_ITEM_OWN = 32768,    // from here on: items of callers' own
};

enum e3_ITEMFLAG : uint32_t {
    e3_ITEMFLAG_COUNTED = 0x1,   // sets its own count, which parallel items follow
    e3_ITEMFLAG_INDEX = 0x2,     // each element is one index, uint32_t
    e3_ITEMFLAG_LISTS = 0x4,     // each element is an e3_FACE
    e3_ITEMFLAG_VARIABLE = 0x8,  // lists with sizes of their own
    e3_ITEMFLAG_ALLOCATE = 0x10, // new elements get their lists at once
    e3_ITEMFLAG_FLOATS = 0x100,
    e3_ITEMFLAG_MATERIALS = 0x200,
};

struct MESHITEM {
    uint16_t id = 0;    // e3_ITEM
    uint16_t refid = 0; // 0: none, as in the next two
    uint16_t sizeid = 0;
    uint16_t parentid = 0;
    int32_t* subcount = nullptr; // the mesh's fixedfacesize or fixedlinesize: the size of every list
    e3_STRING name;
    MESHITEM* sizeitem = nullptr; // the item that sizeid names
    e3_BUFFERUSE buffer;
    uint32_t flags = 0; // e3_ITEMFLAG

    // The elements of the buffer; Element is the type that e3_ITEM tells.
    template<class Element> std::span<Element> Elements() const
    {
        return buffer ? std::span(static_cast<Element*>(buffer->data), buffer->count)
                      : std::span<Element>();
    }

    // How long the list of an element is, if it has one. Lists of faces with holes are longer, see
    // e3_FACE_HASHOLES.
    uint32_t GetListSize(uint32_t element) const
    {
        if (!sizeitem)
            return subcount && *subcount > 0 ? *subcount : 0;
        const std::span<uint16_t> sizes = sizeitem->Elements<uint16_t>();
        return element < sizes.size() ? sizes[element] : 0;
    }

    // Calls visit(element, corner, index) with a reference to each index that the elements from
    // begin to end hold: those of their lists, or the word that they begin with.
    template<class Visit> void VisitIndices(uint32_t begin, uint32_t end, const Visit& visit) const
    {
        const bool hasLists = flags & e3_ITEMFLAG_LISTS;
        for (uint32_t i = begin; i < end; ++i) {
            auto* const element = static_cast<char*>(buffer->data) + size_t(i) * buffer->elemsize;
            uint32_t* const first =
                hasLists ? *reinterpret_cast<e3_FACE*>(element) : reinterpret_cast<uint32_t*>(element);
            const uint32_t size = !first ? 0 : hasLists ? GetListSize(i) : 1;
            for (uint32_t k = 0; k < size; ++k)
                visit(i, k, first[k]);
        }
    }
};

// What CreateItem makes an item from. A buffer may bring its own elements; the item then takes it
// over.
struct MESHITEMINFO : MESHITEM {
    uint16_t elemsize = 0; // 4 is right for lists and materials too
    uint32_t count = 0;    // 0: the buffer's, or the parent item's
};

// What an item of a known id is, whoever makes it.
struct e3_ITEMKIND {
    uint16_t id;
    uint16_t refid;
    uint16_t parentid;
    uint32_t flags; // lists may have e3_ITEMFLAG_VARIABLE and e3_ITEMFLAG_ALLOCATE besides
    uint16_t elemsize;
    uint32_t spoils; // e3_CACHE: what is made from its elements
};

// Nothing for weights, callers' own items and unknown ids.
std::optional<e3_ITEMKIND> GetItemKind(uint16_t id);
