// What the user may snap to, what lies under the cursor now, and what has been picked.
#pragma once

#include "common/RecentMap.h"
#include "Tools/V4CMeshAnalyzer.h"
#include "Tools/V4CSelectObserver.h"
#include "Tools/V4CSnap.h"

#include <memory>
#include <optional>
#include <vector>

class e3_MESH;

class V4CSnapObserver : public V4CSelectObserver
{
public:
    bool IsSnapObserver() const override { return true; }
    virtual void ResetSnapObserver() { mSnaps.clear(); }    // forgets what has been picked
    virtual void SetMarkupSelectEnable(bool) {}             // hits report measurements, too
    virtual e3_NODE* GetHitNode() const { return nullptr; } // of the last mouse event

    // Whether a place of the model is cut away, or another surface is seen there.
    virtual bool IsHidden(const POINT3D& /*place*/) const { return false; }

    int NumberOfSnaps() const { return static_cast<int>(mSnaps.size()); }
    V4CSnap* GetSnap(int index) const; // 0 is the oldest; null where there is none
    void AddSnap(std::unique_ptr<V4CSnap> snap);
    void ProcessBackspace(); // forgets the current snap and the newest picked one

    MeshAnalyzer& GetAnalysis(const e3_MESH& mesh); // valid until the next call

    int mTolerance3D = 20;                 // pixels around the cursor
    std::shared_ptr<V4CSnap> mCurrentSnap; // who works with it while the host is called holds it
    unsigned long mHintColor = 0x0000FF;   // 0x00BBGGRR; of new snaps and selected measurements
    bool mSnap3D = true;                   // without it there are only free points
    bool mSnapPoints3D = true;             // ends of straight edges
    bool mSnapEdges3D = true;
    bool mSnapSil3D = false; // a preference of the host that nothing reads
    bool mSnapArcs3D = true;
    std::vector<std::unique_ptr<V4CSnap>> mSnaps; // picked ones, the oldest first

protected:
    explicit V4CSnapObserver(V4CTeruInstance* instance) : V4CSelectObserver(instance) {}

    // By the revision of the mesh. They are large, and made anew when they are needed.
    std::optional<RecentMap<uint64_t, std::unique_ptr<MeshAnalyzer>>> mAnalyses;
};
