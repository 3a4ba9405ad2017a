#include "Scripting/Modules/V4CWqImage.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCFileFormat.h"
#include "Foundation/E3GCFileType.h"
#include "Images/E3GCPicture.h"
#include "Rendering/V4CZQCrossOverStream.h"
#include "Scripting/Modules/V4CWqResource.h"
#include "V4CTeruInstance.h"

using namespace QxCore;

V4CWqClass& V4CWqImage::Class()
{
    static constexpr Member ROWS[] = {
        {"toString", 0, "string", Calls<&V4CWqImage::ToString>()},
        {"height", 1, "number", Reads<&V4CWqImage::Height>()},
        {"width", 2, "number", Reads<&V4CWqImage::Width>()},
    };
    static V4CWqClass type(mClassName, ROWS, nullptr,
                           []() -> V4CWqObject* { return new V4CWqImage; });
    return type;
}

V4CWqImage::V4CWqImage(V4CTeruInstance* instance, e3_PICTURE* picture)
    : V4CWqObject(Class(), instance), picture(e3Share(picture))
{
}

V4CWqImage::~V4CWqImage() = default;

void V4CWqImage::SetPicture(e3_PICTURE* newPicture)
{
    picture = e3Share(newPicture);
    name.clear();
}

int V4CWqImage::Construct(const Array& args)
{
    if (!api)
        return ERR_INVALIDOBJECT;
    picture = e3Take(api->CreatePicture());
    if (args.length() > 1)
        return ERR_BADARGUMENTLIST;
    V4CWqResource* resource;
    return !args.length() ? 0 : Read(args[0], resource) ? Load(*resource) : ERR_BADARGUMENT;
}

int V4CWqImage::Load(const V4CWqResource& resource)
{
    V4CRuntimeStream* const source = resource.GetStream();
    if (!source) {
        picture = nullptr;
        return ERR_INVALIDOBJECT;
    }
    name = resource.GetResourceName();
    V4CZQCrossOverStream stream(FindInstance(), source);
    FTINFO query;
    query.kind = E3_FORMAT_PICTURE;
    query.flags = FTINFO_READCONTENT | FTINFO_TRYNAME | FTINFO_CHECKCAPABILITY | FTINFO_READORWRITE;
    const FILETYPE* const format = e3GetFileFormat(&stream, &query);
    if (!format)
        return ERR_INVALIDOBJECT;
    const e3_PTR<e3_CONTEXT> context(api->CreateContext(0, 0));
    if (!picture->LoadEx(&stream, &format->e3_type, context))
        return ERR_INVALIDOBJECT;
    const e3_PTR<e3_STREAM> bytes(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_OWNMEMORY));
    if (format->flags & E3_FORMAT_KEEPSOURCE && bytes &&
        stream.CopyTo(bytes, 0, -1) == stream.GetSize())
        picture->SetSourceFile(bytes);
    return 0;
}

int V4CWqImage::CallAsFunction(const Array& args, Variant& result)
{
    return args.length() ? ERR_BADARGUMENTLIST : V4CWqObject::CallAsFunction(args, result);
}

int V4CWqImage::Width() const { return picture ? picture->width : -1; }

int V4CWqImage::Height() const { return picture ? picture->height : -1; }

String V4CWqImage::ToString(Rest)
{
    String size;
    size.print("\" (%dx%d pixels, %d colors)", Width(), Height(),
               picture ? picture->colorCount : 0);
    return String("Image: \"") + name + size;
}
