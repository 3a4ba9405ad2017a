#include "Scripting/Modules/V4CWqView.h"

#include "Scripting/Modules/V4CWqCamera.h"
#include "Scripting/Modules/V4CWqColor.h"
#include "Scripting/Modules/V4CWqImage.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"

using namespace QxCore;

// --- Background

V4CWqClass& V4CWqBackground::Class()
{
    static constexpr Member ROWS[] = {
        {"getColor", 0, "Color", Calls<&V4CWqBackground::GetColor>()},
        {"getImage", 1, "Image", Calls<&V4CWqBackground::GetImage>()},
        {"setColor", 2, "undefined,V4CWqColor::mClassName",
         Calls<&V4CWqBackground::SetColor>(REPAINTS)},
        {"setImage", 3, "undefined,V4CWqImage::mClassName",
         Calls<&V4CWqBackground::SetImage>(REPAINTS)},
        {"image", 4, "Image",
         ReadsAndWrites<&V4CWqBackground::GetImage, &V4CWqBackground::SetImage>(REPAINTS)},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqBackground::V4CWqBackground(V4CTeruInstance* instance) : V4CWqObject(Class(), instance) {}

bool V4CWqBackground::IsGone() const { return V4CWqObject::IsGone() || !GetScene(); }

V4CWqScene* V4CWqBackground::GetScene() const { return GetInstance()->GetWqScene(); }

// Another object for the same picture, or null.
InterfacePtr<V4CWqImage> V4CWqBackground::GetImage() const
{
    const V4CWqImage* const image = GetScene()->GetBackgroundImage();
    return image ? V4CNew<V4CWqImage>(GetInstance(), image->GetPicture())
                 : InterfacePtr<V4CWqImage>();
}

InterfacePtr<V4CWqColor> V4CWqBackground::GetColor(Rest)
{
    return GetScene()->GetBackgroundColor();
}

ErrorCode V4CWqBackground::SetColor(Rest args)
{
    return ErrorCode(GetScene()->SetBackgroundColor(*args.args));
}

// Whatever is no object takes the image away.
ErrorCode V4CWqBackground::SetImage(Variant value)
{
    LiveObject* const object = value.getLiveObject();
    auto* const image = dynamic_cast<V4CWqImage*>(object);
    if (object && !image)
        return ERR_CANNOTCONVERT;
    if (image && !image->GetPicture())
        return ERR_INVALIDOBJECT;
    GetScene()->SetBackgroundImage(image);
    return OK;
}

// --- Canvas

V4CWqClass& V4CWqView::Class()
{
    static constexpr Member ROWS[] = {
        {"getCamera", 0, "Camera,index:number", Calls<&V4CWqView::GetCamera>()},
        {"setCamera", 1, "undefined, Camera",
         Calls<&V4CWqView::SetCamera>(KIND_BADLIST | REPAINTS)},
        {"background", 2, "string", Reads<&V4CWqView::background>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqView::V4CWqView(V4CTeruInstance* instance)
    : V4CWqObject(Class(), instance), background(V4CNew<V4CWqBackground>(instance))
{
}

Answer<LiveObject*> V4CWqView::GetCamera(std::optional<double> /*index*/)
{
    V4CWqScene* const scene = GetInstance()->GetWqScene();
    if (!scene)
        return ERR_INVALIDOBJECT;
    return scene->GetCamera();
}

ErrorCode V4CWqView::SetCamera(V4CWqCamera* camera)
{
    V4CWqScene* const scene = GetInstance()->GetWqScene();
    return scene ? scene->SetCamera(camera) : ERR_INVALIDOBJECT;
}
