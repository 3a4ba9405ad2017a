// Flat texts that lie in the scene, such as the values of measurements. The host gives the outlines
// of a text; they are triangulated once and kept, for all instances.
#pragma once

struct POINT3D;
class e3_NODE;
class TSCENE3D;
class V4CTeruInstance;

class v4cKQText
{
public:
    // --- Texts are UTF-16 and end with 0.
    static int UTF16StrLen(const char16_t* text); // 1024 at most; 0 for null
    // Appends, unless the text would become longer than capacity; then, or for null, the answer is
    // the target, else what follows its end. There must be room for capacity + 1 units.
    static char16_t* UTF16StrCat(char16_t* target, int capacity, const char16_t* source);
    // A unit for each byte. False, and nothing written, without room for all and the 0.
    static bool toUTF16(const char* source, char16_t* target, int size);

    // A place of fonts that the host is told with every request. The first one stays.
    static void SetAdditionalFontDirectory(const char16_t* directory);
    static const char16_t* GetAdditionalFontDirectory(); // null until it is set

    // A node with a mesh, or null without usable outlines. The text begins at the origin and runs
    // along the direction; its middle is at the height of the origin. Reversed it covers the same
    // place, but reads from behind. The node belongs to the scene.
    static e3_NODE* GenerateKQMeshFromString(V4CTeruInstance* instance, TSCENE3D* scene,
                                             const char16_t* text, POINT3D origin,
                                             POINT3D direction, const POINT3D& vertical,
                                             float height, bool reversed, bool visible);

    // The size of a text of that height. Without outlines it counts as three times as wide as high.
    static void GetStringBounds(V4CTeruInstance* instance, const char16_t* text, float height,
                                float& width, float& outHeight);
};
