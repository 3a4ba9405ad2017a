// Calls the module of model formats as a scene does.
#pragma once

#include "ErrorLog.h"
#include "RunningEngine.h"
#include "TestContext.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

class ModelTest : public testing::Test
{
protected:
    static e3_PTR<e3_STREAM> Open(const std::string& file)
    {
        return e3_PTR<e3_STREAM>(
            e3_STREAM::CreateW(nullptr, e3Wide(file.c_str()).c_str(),
                               E3_STREAM_FILE | E3_STREAM_READ | E3_STREAM_SILENT));
    }

    bool Load(e3_STREAM* stream)
    {
        FTINFO query;
        query.kind = E3_FORMAT_SCENE;
        query.flags = FTINFO_READCONTENT | FTINFO_TRYNAME;
        FILETYPE* const type = stream ? e3GetFileFormat(stream, &query) : nullptr;
        return type && type->Func3d(E3_FORMATOP_LOADSCENE, stream, scene, &context);
    }
    bool Load(const std::string& file) { return Load(Open(file).get()); }

    std::vector<TOBJ3D*> GetMeshes() const
    {
        std::vector<TOBJ3D*> meshes;
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
            if (node->CastObject(e3_TYPE_MESH))
                meshes.push_back(static_cast<TOBJ3D*>(node->object.get()));
        return meshes;
    }

    RunningEngine engine;
    TestContext context;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
};
