#include "Scripting/Modules/V4CWqSceneObject.h"

#include "Foundation/E3GCGuid.h"

using QxCore::String;

static String FromEngine(const e3_STRING& string)
{
    const wchar_t* const text = string.GetBuffer();
    return text ? String(reinterpret_cast<const unsigned*>(text)) : String();
}

String V4CWqSceneObject::Name() const { return FromEngine(object->name); }
String V4CWqSceneObject::Info() const { return FromEngine(object->info); }

void V4CWqSceneObject::SetName(String name)
{
    object->name.Set(reinterpret_cast<const wchar_t*>(name.encodeUtf32()));
    ++nameChanges;
}

String V4CWqSceneObject::Guid() const
{
    e3_GUID guid{};
    if (!object->GetParam(e3_PARAM_GUID, reinterpret_cast<e3_WORD>(&guid), e3_VALUE_GUID))
        return {};
    char text[64];
    guid.ToStr(text);
    return String(text);
}

void V4CWqSceneObject::SetGuid(String text)
{
    e3_GUID guid{};
    guid.FromStr(text.encode(nullptr)); // what was read before a mistake counts
    object->SetParam(e3_PARAM_GUID, reinterpret_cast<e3_WORD>(&guid), e3_VALUE_GUID);
}

void V4CWqSceneObject::SetId(double id)
{
    object->objectId = static_cast<uint32_t>(QxCore::Variant(id).getInteger());
    ++idChanges;
}
