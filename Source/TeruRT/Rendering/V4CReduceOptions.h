// What the reduction of meshes keeps, and the two engine extensions that clean models up. Modules
// bring them; without them a conversion does nothing.
#pragma once

#include "Graph/E3GCInterface.h"

#include <string>

class e3_MATERIAL;
class e3_MESH;
class e3_SCENE;

// Those without a name of their own mean something to the module that reduces.
struct ReduceOptions {
    bool options[11] = {true};
    std::wstring name;
    float value1 = 0.018f;
    float values2to4[3] = {0.155f, 0.155f, 0.155f};
    float values5to8[4] = {0.02f, 0.02f, 0.02f, 0.02f};

    static constexpr int KEEPTEXTURECOORDINATES = 6; // in options
    static constexpr int KEEPVERTEXCOLORS = 8;

    void adjust_for_scene(e3_SCENE* scene); // keeps what the scene's materials and meshes need
};

void adjust_options_for_scene(e3_SCENE* scene, ReduceOptions& options);
bool check_uv_in_mesh(e3_MESH* mesh);
bool check_material(e3_MATERIAL* material);

// The extension "CADTools".
class V4CCADTools : public e3_EXTENSION
{
public:
    virtual int RunCountStep(e3_SCENE* scene, int count, int) = 0;
    virtual int RunFinalStep(e3_SCENE* scene) = 0;
    virtual int RunLevelStep(e3_SCENE* scene, int level) = 0;
    virtual int RunFloatStep(e3_SCENE* scene, e3_CONTEXT* context, float value) = 0;
    virtual int ReduceMeshes(e3_SCENE* scene, float fraction, ReduceOptions* options, int) = 0;
    virtual int ProcessAnimation(e3_SCENE* scene, e3_CONTEXT* context, float rate, float length,
                                 int, int argument, int, int, int) = 0;

protected:
    ~V4CCADTools() override = default;
};

// The extension "KFSAVE": lists the elements of a scene as they would be saved.
class V4CSceneScan : public e3_EXTENSION
{
public:
    static constexpr uint8_t LEAVEOUT = 0x2;
    struct Item {
        uint8_t flags;
        e3_REFSOURCE* node;
    };

    virtual int Prepare(e3_CONTEXT* context) = 0; // 0: not ready

    e3_SCENE* scene = nullptr;
    uint32_t options = 0;
    e3_COLLECTION* items = nullptr; // Item*

protected:
    ~V4CSceneScan() override = default;
};
