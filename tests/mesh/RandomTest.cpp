/*
 * Applies long random series of edits to three meshes that may share buffers, and checks after
 * each edit that the meshes keep their rules and that the others are unchanged. The test draws a
 * mesh, points `one` at it and runs an entry of `changes`, whose lambdas edit `one` with arguments
 * drawn from `random`. Two entries put a clone, with or without shared buffers, into a random slot
 * of `meshes`. The generator is seeded before the meshes are built, so the seed in a failure
 * message repeats the run.
 */
#include "common/Random15.h"
#include "MeshFixture.h"

namespace
{

constexpr uint32_t COPY = 0xFFFFFFFF; // for UnShareItem

// Clones of each other, and what happens to them by chance.
class MeshesAtRandom : public Mesh
{
protected:
    // Yields 0 to count - 1, and 0 for a count of 0 because the divisor is raised to 1. Code that
    // indexes a list with the result must therefore check for an empty list first.
    uint32_t Any(size_t count) { return uint32_t(random() % std::max<size_t>(count, 1)); }
    bool Maybe() { return Any(2); }

    // Every corner names something that is there.
    void FillLists(uint16_t id)
    {
        // The indices are written straight into the buffer, so the mesh needs one of its own
        // first; otherwise clones that share it would change too.
        if (!one->UnShareItem(id, COPY))
            return;
        one->ForgetHoles();
        const MESHITEM& item = *one->GetItem(id);
        const uint32_t count = one->GetItemCount2(item.refid, nullptr);
        item.VisitIndices(0, item.buffer->count,
                          [&](uint32_t, uint32_t, uint32_t& index) { index = Any(count); });
        one->Flush();
    }

    void MakeFaces()
    {
        one->CreatePoints(4 + Any(8), Maybe());
        // Makes 0 to 8 faces. The loop then sets sizes of 2 to 6, whatever size they were created
        // with, so FillLists has to come last to reach all corners.
        one->CreateFaces(Any(9), Maybe() ? 3 + int(Any(2)) : -1, Maybe());
        for (uint32_t i = 0; i < one->facecount; ++i)
            one->SetFaceSize(i, uint16_t(2 + Any(5)));
        FillLists(e3_ITEM_FACES);
    }

    // Whatever a mesh with the same buffers could lose.
    static std::vector<CORNERS> AllLists(TOBJ3D* mesh)
    {
        std::vector<CORNERS> all;
        for (const MESHITEM& item : mesh->items)
            if (item.flags & e3_ITEMFLAG_LISTS)
                all.push_back(Lists(mesh, item.id));
        return all;
    }

    const RunningEngine engine;
    TestContext context;
    Random15 random;
    std::array<e3_PTR<TOBJ3D>, 3> meshes;
    TOBJ3D* one = nullptr; // that something happens to

    // The lambdas capture this and read `one` when they run, so it must be set before a change is
    // called.
    const std::vector<std::pair<const char*, std::function<void()>>> changes = {
        {"new faces", [&] { MakeFaces(); }},
        {"lines",
         [&] {
             one->CreateLines(Any(5), int(Any(4)), Maybe());
             FillLists(e3_ITEM_LINES);
         }},
        {"texture faces", [&] { one->CreateTFacesEx(int(Any(2)), Maybe(), Maybe()); }},
        {"texture points", [&] { one->CreateTPointsEx(int(Any(2)), Any(9), Maybe()); }},
        {"copied texture faces", [&] { one->CreateDefTFaces(); }},
        {"copied normal faces", [&] { one->CreateDefNFaces(); }},
        {"smoothing groups", [&] { one->CreateSmGroup(); }},
        {"face materials", [&] { one->CreateFaceMaterials(); }},
        {"line materials", [&] { one->CreateLineMaterials(); }},
        {"holes",
         [&] {
             one->ForgetHoles();
             if (!one->CreateFlags() || !one->UnShareItem(e3_ITEM_FACEFLAGS, COPY))
                 return;
             for (uint32_t i = 0; i < one->facecount; ++i)
                 one->faceflags[i] = Maybe() ? e3_FACE_HOLE : e3_FACE_EDGES;
             one->Flush();
         }},
        {"own item",
         [&] {
             MESHITEMINFO info;
             info.id = uint16_t(e3_ITEM_OWN + Any(2));
             // With e3_ITEM_OWN as parent, an item can name itself or an item that the mesh
             // doesn't have; the mesh must stay free of faults either way.
             info.parentid = std::array{e3_ITEM_FACES, e3_ITEM_SMOOTHGROUPS, e3_ITEM_OWN}[Any(3)];
             info.elemsize = 3;
             one->CreateItem(&info, false);
         }},
        {"face size", [&] { one->SetFaceSize(Any(one->facecount), uint16_t(Any(7))); }},
        {"deleted item",
         [&] {
             if (!one->items.empty())
                 one->DeleteItem(one->items[Any(one->items.size())].id);
         }},
        {"own buffer",
         [&] {
             if (!one->items.empty())
                 one->UnShareItem(one->items[Any(one->items.size())].id, COPY);
         }},
        {"turned faces",
         [&] {
             std::vector<uint8_t> mask(one->facecount, Maybe());
             std::fill(mask.begin(), mask.begin() + Any(mask.size()), 1);
             one->InvertFaces(mask.data(), Maybe());
         }},
        {"removed faces",
         [&] {
             std::vector<uint8_t> mask(one->facecount);
             // Of 5 faces the first 0 to 4 go, so the last one stays.
             std::fill(mask.begin(), mask.begin() + Any(mask.size()), 1);
             one->RemoveFaces(mask.data());
         }},
        {"second side",
         [&] {
             if (one->facecount < 50)
                 one->ConvertToDBLSIDE();
         }},
        {"lines from faces", [&] { one->ConvertTwoSidedPolygonsToLines(); }},
        {"weld", [&] { one->Optimize(MESH_OPTIMIZE_WELDPOINTS); }},
        {"unused points", [&] { one->Optimize(MESH_OPTIMIZE_UNUSEDPOINTS); }},
        {"equal sizes", [&] { one->Optimize(MESH_OPTIMIZE_FACESIZES); }},
        {"cache",
         [&] {
             uint32_t wanted = e3_CACHE_TRIANGLES | e3_CACHE_EDGES;
             if (Maybe())
                 wanted |= e3_CACHE_RENDERVERTICES | e3_CACHE_TRIANGLENORMALS;
             one->UpdateGeometryCache(wanted, nullptr, nullptr, nullptr);
             one->CalcBumpTangents(0, nullptr, nullptr);
         }},
        {"flushed cache", [&] { one->FlushGeometryCache(Any(e3_CACHE_EVALUATEDMESH)); }},
        {"clone", [&] { meshes[Any(3)] = e3Take(one->Clone(0)); }},
        {"sharing clone", [&] { meshes[Any(3)] = e3Take(one->Clone(e3_CLONE_SHARE)); }},
    };
};

} // namespace

TEST_F(MeshesAtRandom, KeepTheRulesAndLeaveEachOtherAlone)
{
    for (uint32_t seed = 1; seed <= 60; ++seed) {
        random = Random15(seed);
        for (e3_PTR<TOBJ3D>& each : meshes) {
            each = e3Take(new TOBJ3D(scene));
            one = each;
            MakeFaces();
        }
        for (int step = 0; step < 100; ++step) {
            // A reference of its own, because a clone may overwrite the slot this mesh came from
            // while `one` still points to it.
            const e3_PTR<TOBJ3D> changed = meshes[Any(3)];
            std::array<std::vector<CORNERS>, 3> before;
            std::ranges::transform(meshes, before.begin(), AllLists);
            // Keeps the old meshes alive, so that one pushed out of its slot by a clone can still
            // be compared with its lists in `before`.
            const auto others = meshes;
            one = changed;
            const auto& [name, change] = changes[Any(changes.size())];
            change();
            one->CheckItems(nullptr, &context);
            for (size_t i = 0; i < meshes.size(); ++i) {
                // `meshes` is the state after the change and `others` the one before it: a new
                // clone is checked for faults, but has no earlier lists to match.
                ASSERT_EQ(MeshFaults(meshes[i]), "") << name << ", seed " << seed;
                ASSERT_TRUE(others[i] == changed || AllLists(others[i]) == before[i])
                    << name << ", seed " << seed;
            }
        }
    }
}
