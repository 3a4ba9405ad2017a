#include "Scripting/Modules/V4CWqResource.h"

#include "V4CTeruInstance.h"

#include <cwchar>

using namespace QxCore;

namespace
{

constexpr char IMAGE[] = "image";
constexpr char MODEL[] = "model";
constexpr char UNKNOWN[] = "unknown";

} // namespace

V4CWqClass& V4CWqResource::Class()
{
    static constexpr Member ROWS[] = {
        {"type", 1, "string", Reads<&V4CWqResource::Type>()},
        {"valid", 0, "boolean", Reads<&V4CWqResource::IsValid>()},
        {"TYPE_IMAGE", 2, "string", Is<IMAGE>()},
        {"TYPE_MODEL", 3, "string", Is<MODEL>()},
        {"TYPE_UNKNOWN", 4, "string", Is<UNKNOWN>()},
    };
    static V4CWqClass type(mClassName, ROWS, nullptr,
                           []() -> V4CWqObject* { return new V4CWqResource; });
    return type;
}

V4CWqResource::V4CWqResource() : V4CWqObject(Class()) {}

V4CWqResource::~V4CWqResource()
{
    if (stream)
        stream->Release();
}

int V4CWqResource::Construct(const Array& args)
{
    if (!args.length())
        return ERR_BADARGUMENTLIST;
    name = args[0].toString();
    V4CTeruInstance* const instance = FindInstance();
    stream = instance ? instance->GetResourceStream(name) : nullptr;
    return stream ? 0 : ERR_BADURI;
}

V4CRuntimeStream* V4CWqResource::GetStream() const
{
    if (stream)
        stream->Seek(0, 0);
    return stream;
}

const char* V4CWqResource::Type() const
{
    const wchar_t* const kind = stream ? stream->GetTypeText() : nullptr;
    if (!kind)
        return UNKNOWN;
    return !wcscmp(kind, L"image.rgba") ? IMAGE : !wcscmp(kind, L"model.u3d") ? MODEL : UNKNOWN;
}
