// Sprites: a flat label picture in the 3D view and, around it, markup points and lines. A label
// sprite shows its picture at a fixed place of every viewport. A markup sprite lives in the world:
// its points follow nodes and meshes, and its label sits at their centre. Measurement markups and
// the runtime's overlays derive from TSPRITE or fill one.
#pragma once

#include "Graph/E3GCObject.h"
#include "Images/E3GCMarkup.h"
#include "Math/E3GCMatrix3d.h"

#include <memory>
#include <span>
#include <string>
#include <unordered_map>

class e3_PICTURE;
class e3_SPRITE;
class MATERIAL3D;

enum e3_SPRITEFLAG : uint32_t {
    e3_SPRITE_LABEL = 0x001,      // a label sprite
    e3_SPRITE_ONTOP = 0x200,      // painted over the model
    e3_SPRITE_OWNPICTURE = 0x800, // the label picture comes from outside; the text makes none
};

// Text that a markup sprite writes into its label by itself.
enum e3_MARKUPKIND : uint32_t {
    e3_MARKUP_PLAIN = 1,      // none: what measurements and overlays make
    e3_MARKUP_COORDINATE = 2, // of the first anchor
    e3_MARKUP_DISTANCE = 3,   // between the first two
};

enum e3_SHAPESTYLE : uint32_t {
    e3_SHAPE_RECTANGLE = 0, // of the label; it cuts the lines of an outline mesh
    e3_SHAPE_CIRCLE = 1,    // around the handle point; lines end at it
};

// A font as the label helpers know it. The engine stores it and hands it on.
struct tagLOGFONTW {
    int32_t height = 0, width = 0, escapement = 0, orientation = 0, weight = 0;
    uint8_t italic = 0, underline = 0, strikeOut = 0, charSet = 0;
    uint8_t outPrecision = 0, clipPrecision = 0, quality = 0, pitchAndFamily = 0;
    wchar_t faceName[32] = {};
};
static_assert(sizeof(tagLOGFONTW) == 156, "its size in files");

// One step of a drag with the manipulation widget.
struct E3_TRANSFORMINFO {
    MATRIX3D drag;
    int x = 0, y = 0;  // the pointer in viewport pixels
    uint32_t axes = 0; // bit 0 x, bit 1 y, bit 2 z
    uint32_t mode = 0; // of the widget, see WIDGETSTATE
    e3_VIEWPORT* viewport = nullptr;
};

class e3_SPRITE : public e3_OBJECT
{
public:
    virtual bool SetText(const wchar_t* text) = 0; // false: no material to show it, or no change
    virtual bool SetFont(const tagLOGFONTW* font) = 0;
    virtual bool GetFont(tagLOGFONTW* font) = 0;
    virtual void UpdatePicture() = 0; // draws the label into the material

    virtual E3MARKNOT* AddKnot() = 0;
    virtual E3MARKANCHOR* AddAnchor() = 0;
    virtual bool RemovePoint(E3MPOINT* point) = 0;
    virtual E3MLINE* AddLine() = 0;
    virtual bool RemoveLine(E3MLINE* line) = 0;

    // The class name of the e3_SPRITEHELPER that draws the label. GetHandler answers whether one is
    // set and writes it, or "", into the caller's buffer, which must be large enough.
    virtual bool SetHandler(const char* name) = 0;
    virtual bool GetHandler(char* name) = 0;

    // The item that was hit last gets the manipulation widget, and a drag moves it.
    virtual bool SetLastHitInfo(const e3_HITTEST* hit) = 0;
    virtual bool GetWidgetMatrix(e3_NODE* node, MATRIX3D& matrix) = 0;
    virtual bool ApplyTransform(e3_NODE* node, const E3_TRANSFORMINFO& info) = 0;

    virtual bool FillObjectDialog(e3_IODIALOG* dialog) = 0;

    uint32_t spriteFlags = 0; // e3_SPRITEFLAG
    POINT3D labelPosition;    // a label sprite's: fractions of the viewport, depth 0 to 1;
                              // a markup sprite's: in the world, the centre of its handles
    POINT2D hotSpot;          // what sits there, as fractions of the label's size
    POINT2D labelSize;        // in pixels, before the scene's label zoom
    POINT2D texOffset;        // the part of the material's picture that shows the label
    POINT2D texScale{1, 1};
    float spare = 0;                 // only stored
    e3_LINK<MATERIAL3D> material;    // its map 0 holds the label picture; the scene owns it
    e3_COLLECTION* points = nullptr; // E3MPOINT*, owned; null until the first one
    e3_COLLECTION* lines = nullptr;  // E3MLINE*, likewise
    uint32_t markupKind = 0;         // e3_MARKUPKIND
    uint32_t shapeStyle = 0;         // e3_SHAPESTYLE
    e3_STRING text;

protected:
    ~e3_SPRITE() override = default;
};

// Draws labels; comes from a plug-in module.
class e3_SPRITEHELPER : public e3_REFTARGET
{
public:
    bool IsTypeOf(const char* name) override;

    // A new picture with a reference for the caller, or null. size receives width and height of the
    // label in pixels.
    virtual e3_PICTURE* CreateLabelPicture(e3_SPRITE* sprite, float* size) = 0;
};

class TSPRITE : public e3_SPRITE
{
public:
    explicit TSPRITE(TSCENE3D* scene); // null: the node that takes the sprite sets it

    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    e3_TYPE GetType() override { return e3_TYPE_SPRITE; }
    bool IsTypeOf(e3_TYPE type) override;
    bool Compare(e3_GENERIC* other, uint32_t flags) override;
    bool HitTest(e3_HITTEST* hit, const MATRIX3D* matrix) override;
    bool Convert(e3_CONVERT* record, e3_CONTEXT* context) override;
    const char* GetNamePrefix() override;
    bool PostProcess(e3_NODE* node, e3_CONTEXT* context) override;

    // The lines and the outline of the label, as the active viewport shows them.
    e3_MESH* EvaluateMesh(uint32_t flags, e3_CONTEXT* context) override;

    bool SetText(const wchar_t* text) override;
    bool SetFont(const tagLOGFONTW* font) override;
    bool GetFont(tagLOGFONTW* font) override;
    void UpdatePicture() override;
    E3MARKNOT* AddKnot() override;
    E3MARKANCHOR* AddAnchor() override;
    bool RemovePoint(E3MPOINT* point) override;
    E3MLINE* AddLine() override;
    bool RemoveLine(E3MLINE* line) override;
    bool SetHandler(const char* name) override;
    bool GetHandler(char* name) override;
    bool SetLastHitInfo(const e3_HITTEST* hit) override;
    bool GetWidgetMatrix(e3_NODE* node, MATRIX3D& matrix) override;
    bool ApplyTransform(e3_NODE* node, const E3_TRANSFORMINFO& info) override;
    bool FillObjectDialog(e3_IODIALOG* dialog) override;

    // Of the points as they were at the last update; false without any.
    virtual bool GetLinesBBox(BOX3D& box);

    // How sprites are drawn; the payload objects' own Render stays the base one.
    using e3_SPRITE::Render;
    virtual bool Render(e3_VIEWPORT* viewport, e3_NODE* node, e3_CONTEXT* context);

    // Points, lines and label for this viewport. Drawing and picking start with it.
    void Update(e3_VIEWPORT* viewport);
    void UpdatePoint(E3MPOINT* point);
    void UpdateLine(E3MLINE* line);

    static constexpr uint32_t USUALCOLOR = 0xD5FFFF;

    uint32_t labelColor = USUALCOLOR; // 0x00BBGGRR, of the text
    uint32_t labelColor2 = 0;         // these two are for the label helper
    uint32_t labelColor3 = 0;
    POINT3D labelExtent{1, 1, 1}; // size factors for the label helper; x - 2.5 is also the
                                  // radius of the shape circle in pixels
    std::unique_ptr<tagLOGFONTW> font;
    std::string handler;

    // Written by Update.
    bool labelPlaced = false;   // the label is visible in that viewport
    POINT3D labelQuad[4];       // (x0, y0), (x1, y0), (x1, y1), (x0, y1) in pixels, with
                                // depth; world points when the scene asks for them
    POINT2D labelTexCoords[4];  // (0, 0) is the top left corner of the picture
    POINT3D labelScreenQuad[4]; // always pixels and depth

protected:
    ~TSPRITE() override;

    std::span<E3MPOINT* const> Points() const;
    std::span<E3MLINE* const> Lines() const;
    POINT3D GetHandlePlace() const; // of the last handle; the origin without any
    float LabelRadius() const { return labelExtent.x - 2.5f; } // of a round label, in pixels
    e3_PICTURE* GetLabelPicture() const;
    e3_PICTURE* MakeLabel(float* size); // without a helper
    void UpdatePoints();
    void WriteMeasure(); // the text of markupKind
    void PlaceLabel(e3_VIEWPORT* viewport, const POINT3D& at);

    struct TempMesh; // the lines of an outline mesh in the making
    void AddOutline(e3_VIEWPORT* viewport, const E3MLINE& line, TempMesh& mesh);
    void vectorize_shape(TempMesh& mesh); // the outline of the label

    void TransformPoint(E3MARKNOT* knot, const E3_TRANSFORMINFO& info);
    void CorrectHitItems(unsigned short& kind, int& index); // the item that a drag acts on
    bool ScaleLabel(const E3_TRANSFORMINFO& info);
    void MoveLabel(const E3_TRANSFORMINFO& info);
    void MoveAnchor(E3MARKANCHOR* anchor, const E3_TRANSFORMINFO& info);
    void Repaint();

    // Both may move a to where the line towards b leaves the circle.
    bool DrawSpriteLineMarker(e3_VIEWPORT* viewport, uint32_t marker, POINT3D* a, POINT3D* b,
                              const POINT3D& color, const POINT3D& size);
    void DrawLine(e3_VIEWPORT* viewport, const E3MLINE& line, const POINT3D& color,
                  const POINT3D& handle);
    bool IsInLabel(float x, float y) const; // screen pixels
    void g_DrawCircle(e3_VIEWPORT* viewport, POINT3D* a, const POINT3D* b, float radius,
                      const POINT3D& color);

    uint16_t lastHitKind = 0; // e3_HITKIND
    int lastHitIndex = 0;

private:
    static constexpr uint32_t NOPOINT = ~0u;   // in place of a point's place in points
    static constexpr int LONGESTHANDLER = 255; // that is read from a file
    using REFERENCES = std::vector<std::pair<E3MARKNOT*, uint32_t>>; // to points not read yet
    using PLACES = std::unordered_map<const E3MPOINT*, uint32_t>;    // in points

    E3RESULT SavePoint(e3_STREAM* stream, e3_CONTEXT* context, const E3MPOINT& point,
                       const PLACES& places);
    void SaveLine(e3_STREAM* stream, const E3MLINE& line, const PLACES& places);
    void LoadPoint(e3_STREAM* stream, e3_CONTEXT* context, bool isAnchor, REFERENCES& references);
    void LoadLine(e3_STREAM* stream);
};

// Attaches an anchor to what a pick has hit.
bool CalcMarkupPoint(TSCENE3D* scene, E3MARKANCHOR* anchor, e3_HITTEST* hit);

// Moves the world point p to where the screen segment from the centre towards q crosses the circle
// of that radius in pixels. The centre is a screen point; null means p's own. With q inside the
// circle, p becomes q and the answer is false.
bool ClipLineByCircle(e3_VIEWPORT* viewport, POINT3D* p, const POINT3D* q, float radius,
                      const POINT3D* center);
