// A view as an object: its camera, and what it keeps for the scene's file.
#include "View/E3GCViewport.h"

#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCPlatform.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCParam.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"
#include "View/E3GCLayer.h"
#include "View/E3GCLens.h"

#include <strings.h>

e3_VIEWPORT::e3_VIEWPORT() = default;

e3_VIEWPORT::~e3_VIEWPORT()
{
    SetCamera(nullptr);
    for (e3_VIEWPORTSTEP* step : e3Each<e3_VIEWPORTSTEP>(steps))
        delete step;
}

void e3_VIEWPORT::DeleteThis() { delete this; }

const char* e3_VIEWPORT::GetInterfaceName() { return "e3_VIEWPORT"; }

bool e3_VIEWPORT::IsTypeOf(const char* name)
{
    return strcasecmp(name, "e3_VIEWPORT") == 0 || e3_REFTARGET::IsTypeOf(name);
}

e3_WORD e3_VIEWPORT::SetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    if (!params)
        params = e3Take(e3_PARAM::Create());
    return params && params->SetValue(id, value, type);
}

e3_WORD e3_VIEWPORT::GetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    return params ? params->GetValue(id, value, type) : 0;
}

void e3_VIEWPORT::Invalidate()
{
    if (!driver || noInvalidate)
        return;
    const tagRECT all{0, 0, width, height};
    e3InvalidateRect(driver->widget, &all, 0);
}

// --- The camera

bool e3_VIEWPORT::SetCamera(e3_NODE* node)
{
    const e3_PTR<e3_NODE> previous = std::exchange(cameraNode, e3Share(node));
    WatchCamera();
    return true;
}

void e3_VIEWPORT::WatchCamera()
{
    e3_REFSOURCE* wanted[3] = {cameraNode};
    if (cameraNode)
        if (auto* camera = static_cast<e3_CAMERA*>(cameraNode->CastObject(e3_TYPE_CAMERA))) {
            wanted[1] = camera;
            wanted[2] = camera->GetTargetNode();
        }
    for (int i = 0; i < 3; ++i) {
        if (watched[i].get() == wanted[i])
            continue;
        if (watched[i])
            watched[i]->RemoveRefTarget(this);
        if (wanted[i])
            wanted[i]->AddRefTarget(this);
        watched[i] = wanted[i];
    }
}

int e3_VIEWPORT::OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD)
{
    switch (message) {
    case e3_MSG_PROPERTIES:
        if (!cameraNode || source != cameraNode->object)
            return 0;
        WatchCamera();
        break;
    case e3_MSG_MATRIX:
    case e3_MSG_PARENTMATRIX:
        break;
    default:
        return 0;
    }
    lensValid = false;
    if (cameraNode && cameraNode->scene)
        cameraNode->scene->UpdateScreen(SCREEN_CONTENT | SCREEN_VIEW, this);
    return 0;
}

// --- Steps

e3_VIEWPORTSTEP* e3_VIEWPORT::AddStep(int index)
{
    if (!steps)
        steps = e3Take(e3_COLLECTION::Create());
    auto* const step = new e3_VIEWPORTSTEP;
    if (index < 0)
        steps->Insert(step);
    else if (!steps->AtInsert(index, step)) {
        delete step;
        return nullptr;
    }
    return step;
}

E3RESULT e3_VIEWPORT::RemovedStep(e3_VIEWPORTSTEP* step)
{
    if (!steps)
        return E3_NOTHING;
    const int index = steps->IndexOf(step);
    if (index < 0)
        return E3_NOTFOUND;
    steps->AtDelete(index);
    delete step;
    return 1;
}
