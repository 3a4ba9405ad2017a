#include "Tools/V4CSnapObserver.h"

#include "Mesh/E3GCMesh.h"

#include <algorithm>

V4CSnap* V4CSnapObserver::GetSnap(int index) const
{
    return index >= 0 && index < NumberOfSnaps() ? mSnaps[index].get() : nullptr;
}

void V4CSnapObserver::AddSnap(std::unique_ptr<V4CSnap> snap) { mSnaps.push_back(std::move(snap)); }

void V4CSnapObserver::ProcessBackspace()
{
    DropCurrentSnap();
    if (!mSnaps.empty())
        mSnaps.pop_back();
}

void V4CSnapObserver::DropCurrentSnap()
{
    if (mCurrentSnap)
        mDroppedSnap = std::move(mCurrentSnap);
}

MeshAnalyzer& V4CSnapObserver::GetAnalysis(const e3_MESH& mesh)
{
    constexpr double LENGTHS = 0.04, TURNS = 0.01; // how much the edges of a rim may differ
    constexpr size_t MESHES = 4;                   // that the cursor goes to and fro between
    auto known = std::ranges::find(mAnalyses, mesh.revision,
                                   [](const auto& analysis) { return analysis.first; });
    if (known == mAnalyses.end()) {
        if (mAnalyses.size() == MESHES)
            mAnalyses.pop_back();
        mAnalyses.emplace_back(mesh.revision, std::make_unique<MeshAnalyzer>(mesh, LENGTHS, TURNS));
        known = mAnalyses.end() - 1;
    }
    std::rotate(mAnalyses.begin(), known, known + 1);
    return *mAnalyses.front().second;
}
