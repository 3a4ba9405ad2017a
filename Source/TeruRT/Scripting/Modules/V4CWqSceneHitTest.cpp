// What lies under a point of the view, from near to far.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCCamera.h"
#include "Math/E3GCMatrix3d.h"
#include "Scripting/Modules/V4CWqHitInfo.h"
#include "Scripting/Modules/V4CWqNode3.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "View/E3GCHitTest.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>
#include <vector>

namespace
{

// Nodes that overlap exactly come in the order that this sort gives them.
void qsort(int* index, double* key, int low, int high)
{
    const auto swap = [&](int a, int b) {
        std::swap(key[a], key[b]);
        std::swap(index[a], index[b]);
    };
    while (low < high) {
        if (low == high - 1) {
            if (key[low] > key[high])
                swap(low, high);
            return;
        }
        swap((low + high) / 2, high);
        const double pivot = key[high];
        int i = low, j = high;
        while (i < j) {
            while (key[i] <= pivot && i < j)
                ++i;
            while (pivot <= key[j] && j > i)
                --j;
            if (i < j)
                swap(i, j);
        }
        swap(j, high);
        // The larger part goes round the loop: equal keys would nest as deep as there are.
        if (j - low < high - j) {
            qsort(index, key, low, j - 1);
            low = j + 1;
        } else {
            qsort(index, key, j + 1, high);
            high = j - 1;
        }
    }
}

} // namespace

void sortBy(int* index, double* key, int count)
{
    // Comparing with what is no number would never end.
    std::replace_if(
        key, key + count, [](double value) { return std::isnan(value); },
        std::numeric_limits<double>::infinity());
    qsort(index, key, 0, count - 1);
}

e3_NODE* V4CWqScene::HitTest(long x, long y)
{
    hits.setLength(0);
    if (!scene)
        return nullptr;
    const e3_PTR<e3_COLLECTION> found = e3Take(e3_COLLECTION::Create());
    if (!found)
        return nullptr;
    found->freeItem = [](void* item) { delete static_cast<e3_HITTESTITEM*>(item); };
    e3_HITTEST pick;
    pick.hits = found;
    pick.viewport = scene->activeViewport;
    pick.flags = e3_HIT_RENDERABLES | e3_HIT_COLLECT;
    pick.x = static_cast<float>(x);
    pick.y = static_cast<float>(y);
    e3_NODE* nearest = scene->GetObjectFromPoint(&pick);

    e3_NODE* const cameraNode = GetActiveE3CameraNode();
    e3_CAMERA* const camera = GetActiveE3Camera();
    if (!cameraNode || !camera)
        return nearest;
    POINT3D eye;
    camera->GetOrg(&eye);
    MATRIX3D world;
    cameraNode->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    eye = world.PointTransform(eye);

    std::vector<int> index(found->count);
    std::vector<double> distances;
    std::iota(index.begin(), index.end(), 0);
    for (const e3_HITTESTITEM* item : e3Each<e3_HITTESTITEM>(found)) {
        const POINT3D away = item->point - eye;
        distances.push_back(std::sqrt(static_cast<double>(Dot(away, away))));
    }
    sortBy(index.data(), distances.data(), found->count);

    for (int i = 0; i < found->count; ++i) {
        e3_HITTESTITEM& item = *static_cast<e3_HITTESTITEM*>(found->At(index[i]));
        item.depth = distances[i];
        const auto hit = V4CNew<V4CWqHitInfo>(GetInstance(), item);
        if (!hit->GetTarget() || !hit->GetTarget()->isHitEnabled())
            continue;
        if (!hits.length())
            nearest = item.node;
        hits[hits.length()].setLiveObject(hit.get(), 0);
    }
    return nearest;
}
