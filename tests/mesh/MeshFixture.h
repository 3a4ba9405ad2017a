// A mesh in a scene, whose rules are checked once more at the end of each test.
#pragma once

#include "MeshCheck.h"
#include "MessageLog.h"
#include "RunningEngine.h"
#include "TestContext.h"
#include "TestScene.h"

#include <gmock/gmock.h>
#include <initializer_list>
#include <vector>

class Mesh : public testing::Test
{
protected:
    ~Mesh() override { EXPECT_EQ(MeshFaults(mesh), ""); }

    // Points on a line, and faces with these corners.
    void Fill(uint32_t points, std::initializer_list<std::vector<uint32_t>> corners, int size = -1)
    {
        mesh->CreatePoints(points, false);
        for (uint32_t i = 0; i < points; ++i)
            mesh->points[i] = {float(i), 0, 0};
        mesh->CreateFaces(static_cast<uint32_t>(corners.size()), size, false);
        uint32_t face = 0;
        for (const std::vector<uint32_t>& list : corners) {
            if (size < 0)
                mesh->SetFaceSize(face, static_cast<uint16_t>(list.size()));
            std::ranges::copy(list, mesh->faces[face++]);
        }
        EXPECT_EQ(MeshFaults(mesh), "");
    }

    template<class Element> static std::vector<Element> Elements(TOBJ3D* mesh, int id)
    {
        const MESHITEM* const item = mesh->GetItem(static_cast<uint16_t>(id));
        const auto elements = item ? item->Elements<Element>() : std::span<Element>();
        return {elements.begin(), elements.end()};
    }

    // The corners of all elements of an item; nothing for those without a list.
    static std::vector<std::vector<uint32_t>> Lists(TOBJ3D* mesh, int id = e3_ITEM_FACES)
    {
        std::vector<std::vector<uint32_t>> lists;
        const MESHITEM* const item = mesh->GetItem(static_cast<uint16_t>(id));
        for (const e3_FACE list : Elements<e3_FACE>(mesh, id)) {
            const uint32_t size = list ? item->GetListSize(uint32_t(lists.size())) : 0;
            lists.emplace_back(list, list + size);
        }
        return lists;
    }

    MessageLog log; // outlives what it listens to
    e3_PTR<TestScene> scene = e3Take(new TestScene);
    e3_PTR<TOBJ3D> mesh = e3Take(new TOBJ3D(scene));
};

using CORNERS = std::vector<std::vector<uint32_t>>;
