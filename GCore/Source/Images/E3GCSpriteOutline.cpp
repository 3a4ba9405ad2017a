// A sprite as a mesh of coloured lines: its markup and the outline of its label, as the active
// viewport shows them. Exports and conversions take this mesh.
#include "common/Saturate.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCArray3d.h"
#include "Images/E3GCSprite.h"
#include "Mesh/E3GCConvert.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

// Equal points of all lines share one index.
struct TSPRITE::TempMesh {
    struct IndexLine {
        // Places in the shared points, in the order in which the line runs through them.
        std::vector<uint32_t> indices;
        POINT3D color;
    };

    void Add(const std::vector<POINT3D>& line, const POINT3D& color)
    {
        IndexLine& added = lines.emplace_back();
        added.color = color;
        for (const POINT3D& point : line) {
            uint32_t index = 0;
            // A point that can't be added is left out, and the line joins its neighbours directly.
            if (points->Add(&point, index))
                added.indices.push_back(index);
        }
    }

    std::vector<IndexLine> lines;
    e3_PTR<e3_ARRAY3D> points{e3_ARRAY3D::Create(nullptr)};
};

namespace
{

bool is_point_inside(const POINT2D& p, const POINT2D& low, const POINT2D& high)
{
    // The borders don't count as inside, so an end that was cut at the edge is not hidden. Low
    // must be less than high on both axes, or no point is inside.
    return low.x < p.x && p.x < high.x && low.y < p.y && p.y < high.y;
}

bool line_line_intersect(const POINT2D& p0, const POINT2D& p1, const POINT2D& q0, const POINT2D& q1,
                         POINT2D& crossing)
{
    // Solves p0 + d * s = q0 + e * t. For the segments (0, 0) to (4, 0) and (1, -1) to (1, 1) the
    // determinant is 8, s is 0.25 and t is 0.5, and they cross at (1, 0).
    const POINT2D d = p1 - p0, e = q1 - q0, w = p0 - q0;
    const float determinant = d.x * e.y - d.y * e.x;
    // Parallel segments and segments without length have no single crossing. The output is not
    // written when the answer is false.
    if (std::abs(double(determinant)) < 1e-6)
        return false;
    const float s = (e.x * w.y - e.y * w.x) / determinant;
    const float t = (d.x * w.y - d.y * w.x) / determinant;
    // The lines cross, but outside of at least one segment. Touching at an end still counts as a
    // crossing.
    if (s < 0 || s > 1 || t < 0 || t > 1)
        return false;
    crossing = p0 + d * s;
    return true;
}

POINT2D Flat(const POINT3D& point) { return {point.x, point.y}; }

// Leaves out what the label hides. The corners run around the label.
class LABELCUT
{
public:
    // Keeps the pointer and copies nothing, so the four corners must outlive this object.
    explicit LABELCUT(const POINT3D* corners) : corners(corners) {}

    bool Hides(const POINT3D& point) const
    {
        // Corners 0 and 2 are opposite ones. The test needs an upright rectangle whose corner 0
        // has the smaller x and y.
        return is_point_inside(Flat(point), Flat(corners[0]), Flat(corners[2]));
    }

    // Moves the hidden end of a line to the label's edge. The depth stays.
    void Cut(POINT3D& hidden, const POINT3D& visible) const
    {
        // Preset with the hidden point, which therefore stays in place when no edge is crossed.
        POINT2D crossing = Flat(hidden);
        // j trails i by one, which gives the edges 3-0, 0-1, 1-2 and 2-3. From inside to outside a
        // segment leaves a rectangle once, so the first crossing is enough.
        for (int i = 0, j = 3; i < 4; j = i++)
            if (line_line_intersect(Flat(hidden), Flat(visible), Flat(corners[i]), Flat(corners[j]),
                                    crossing))
                break;
        hidden.x = crossing.x;
        hidden.y = crossing.y;
    }

private:
    const POINT3D* const corners;
};

} // namespace

void TSPRITE::AddOutline(e3_VIEWPORT* viewport, const E3MLINE& line, TempMesh& mesh)
{
    const int count = line.CountVertices();
    if (count < 2 || !line.GetVertex(0))
        return;
    const LABELCUT label(labelScreenQuad);
    POINT3D previous = *line.GetVertex(0);
    std::vector<POINT3D> vertices{previous};
    for (int i = 1; i < count && line.GetVertex(i); ++i) {
        POINT3D next = *line.GetVertex(i);
        bool isVisible = true;
        if (shapeStyle == e3_SHAPE_CIRCLE) {
            ClipLineByCircle(viewport, &next, &previous, LabelRadius(), nullptr);
        } else if (shapeStyle == e3_SHAPE_RECTANGLE && labelPlaced) {
            // The label's corners are in pixels, so hiding and cutting work on projected copies. A
            // vertex that isn't cut keeps its exact world place.
            POINT3D from = previous, to = next;
            viewport->lens->WorldToView(from);
            viewport->lens->WorldToView(to);
            const bool isFromHidden = label.Hides(from), isToHidden = label.Hides(to);
            // With both ends under the label the whole segment is, because a rectangle is convex.
            // A segment that passes behind the label with both ends outside stays whole.
            isVisible = !isFromHidden || !isToHidden;
            if (isVisible && isToHidden) {
                label.Cut(to, from);
                viewport->lens->ViewToWorld(to);
                next = to;
            } else if (isVisible && isFromHidden) {
                label.Cut(from, to);
                viewport->lens->ViewToWorld(from);
                // The last vertex stored stands for the hidden start. If the first two vertices
                // are hidden and the third isn't, the list still holds just the first one, and it
                // is replaced by the point where the segment leaves the label.
                vertices.back() = from;
            }
        }
        if (isVisible)
            vertices.push_back(next);
        previous = next;
    }
    // A line that is hidden entirely has only its start left here and adds nothing.
    if (vertices.size() > 1)
        mesh.Add(vertices, line.lineColor);
}

void TSPRITE::vectorize_shape(TempMesh& mesh)
{
    // Dereferences scene, viewport and lens unchecked; EvaluateMesh has made sure of all three
    // before it calls.
    e3_LENS& lens = *scene->activeViewport->lens;
    std::vector<POINT3D> outline;
    if (shapeStyle == e3_SHAPE_RECTANGLE && labelPlaced) {
        outline.assign(std::begin(labelScreenQuad), std::end(labelScreenQuad));
    } else if (shapeStyle == e3_SHAPE_CIRCLE) {
        constexpr int SEGMENTS = 32;
        POINT3D center = GetHandlePlace();
        lens.WorldToView(center);
        for (int i = 0; i < SEGMENTS; ++i) {
            const double angle = i * 2 * std::numbers::pi / SEGMENTS;
            outline.push_back(center + POINT3D(static_cast<float>(std::cos(angle)),
                                               static_cast<float>(std::sin(angle)), 0) *
                                           LabelRadius());
        }
    } else {
        return;
    }
    // Both shapes are built in pixels and reach the world here together, so the outline fits the
    // view for which Update ran.
    for (POINT3D& point : outline)
        lens.ViewToWorld(point);
    // Closes the outline: 5 vertices for the rectangle, 33 for the circle. The repeated point gets
    // the index of the first one.
    outline.push_back(outline.front());
    const auto part = [this](int shift) {
        return static_cast<float>(labelColor >> shift & 0xFF) / 255;
    };
    mesh.Add(outline, {part(0), part(8), part(16)});
}

e3_MESH* TSPRITE::EvaluateMesh(uint32_t, e3_CONTEXT*)
{
    e3_VIEWPORT* const viewport = scene ? scene->activeViewport : nullptr;
    if (!viewport || !viewport->lens)
        return nullptr;
    // The lines and the label's corners below are read as this call leaves them for the active
    // viewport.
    Update(viewport);
    // The smart pointer holds the new object, so each early return below releases it.
    const e3_PTR<e3_OBJECT> object(scene->CreateObject("e3_mesh"));
    auto* const mesh = dynamic_cast<e3_MESH*>(object.get());
    if (!mesh)
        return nullptr;

    TempMesh outline;
    for (const E3MLINE* const line : Lines())
        AddOutline(viewport, *line, outline);
    vectorize_shape(outline);

    const auto count = static_cast<uint32_t>(outline.lines.size());
    // Without any line the caller gets an empty mesh, not null.
    if (count) {
        constexpr int OWNSIZES = -1;
        if (!outline.points->Set(mesh) || !mesh->CreateLines(count, OWNSIZES, true) ||
            !mesh->CreateLineColors())
            return nullptr;
        for (uint32_t i = 0; i < count; ++i) {
            const auto& [indices, color] = outline.lines[i];
            // A line size has 16 bits, so a longer line is cut at 65535 vertices. The copy below
            // asks the mesh for the size and thus writes no more than was set.
            if (!mesh->SetLineSize(i, Saturate<uint16_t>(indices.size())))
                return nullptr;
            mesh->linecolors[i] = color;
            std::copy_n(indices.begin(), mesh->GetLineSize(i), mesh->lines[i]);
        }
        mesh->Optimize(MESH_OPTIMIZE_UNUSEDPOINTS);
        mesh->Optimize(MESH_OPTIMIZE_LINESIZES);
    }
    // The smart pointer gives up its reference on return; this one is for the caller, who has to
    // release it.
    mesh->AddRef();
    return mesh;
}

// The mesh lies in the world, so its points go back through the matrix that leads there.
bool TSPRITE::Convert(e3_CONVERT* record, e3_CONTEXT* context)
{
    e3_PTR<e3_MESH> mesh(EvaluateMesh(e3_CLONE_SELF, context));
    if (!mesh)
        return false;
    // Matrix and flags are replaced for the nested call, so the caller's values are kept here to
    // be put back.
    MATRIX3D* const matrix = record->matrix;
    const uint32_t convertFlags = record->flags;
    MATRIX3D toObject;
    // The matrix leads from the object to the world, and the inverse takes the points back: with
    // an object placed at (5, 0, 0), the world point (7, 0, 0) becomes (2, 0, 0).
    if (matrix && !(convertFlags & e3_CONVERT_TRANSFORM)) {
        toObject = *matrix;
        toObject.Invert();
    }
    if (matrix || convertFlags & e3_CONVERT_TRANSFORM) {
        record->matrix = &toObject;
        record->flags |= e3_CONVERT_TRANSFORM;
    } else {
        // With neither matrix nor flag the points stay in the world. The conversion still runs,
        // and the warning goes to the context or, without one, to the api.
        constexpr const wchar_t* WARNING = L"e3_CONVERT.matrix is NULL in call to "
                                           L"e3_OBJECT::Convert, sprite points may be not properly "
                                           L"converted";
        e3_MSGINFO message;
        message.kind = 2;
        message.module = hInstance;
        if (context)
            context->Message(&message, WARNING);
        else if (api)
            api->MessageEx(&message, WARNING);
    }
    const bool isConverted = mesh->Convert(record, context);
    // Has to happen on success and on failure, because the record may point to toObject, which
    // ends with this function.
    record->matrix = matrix;
    record->flags = convertFlags;
    // The new step takes over the reference to the mesh and links to the steps before it. After a
    // failure the smart pointer releases the mesh and the chain stays as it was.
    if (isConverted)
        record->state = new e3_CONVERTSTEP{mesh.release(), record->state};
    return isConverted;
}
