#include "Tools/V4CSnapObserver.h"

#include "Mesh/E3GCMesh.h"

V4CSnap* V4CSnapObserver::GetSnap(int index) const
{
    return index >= 0 && index < NumberOfSnaps() ? mSnaps[index].get() : nullptr;
}

void V4CSnapObserver::AddSnap(std::unique_ptr<V4CSnap> snap) { mSnaps.push_back(std::move(snap)); }

void V4CSnapObserver::ProcessBackspace()
{
    mCurrentSnap = nullptr;
    if (!mSnaps.empty())
        mSnaps.pop_back();
}

MeshAnalyzer& V4CSnapObserver::GetAnalysis(const e3_MESH& mesh)
{
    constexpr double LENGTHS = 0.04, TURNS = 0.01; // how much the edges of a rim may differ
    constexpr size_t MESHES = 4;                   // that the cursor goes to and fro between
    if (!mAnalyses)
        mAnalyses.emplace(MESHES);
    if (const std::unique_ptr<MeshAnalyzer>* const known = mAnalyses->Find(mesh.revision))
        return **known;
    return *mAnalyses->Add(mesh.revision, std::make_unique<MeshAnalyzer>(mesh, LENGTHS, TURNS));
}
