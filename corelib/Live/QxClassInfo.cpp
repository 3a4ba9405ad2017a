#include "Live/QxClassInfo.h"

#include "Text/QxUnicode.h"

#include <iterator>
#include <limits>
#include <memory>

namespace QxCore
{
namespace
{

constexpr double INFINITE = std::numeric_limits<double>::infinity();

const char* const typeNames[] = {"undefined", "null",   "boolean",  "number", "string",
                                 "object",    "object", "point",    "rect",   "array",
                                 "filespec",  "regexp", "unitvalue"};

class SimpleTypeInfo : public TypeInfo
{
public:
    VariantType getDataType() const override { return type; }
    void getDataClass(String& name) const override { name = dataClass; }
    bool isCollection() const override { return collection; }

    bool getValidRange(double& from, double& to) const override
    {
        from = min;
        to = max;
        return hasRange;
    }

    bool getDefaultValue(Variant& value) const override
    {
        value = defaultValue;
        return hasDefault;
    }

    void setType(const String& name, VariantType otherwise);
    void setRange(const String& from, const String& to);
    void setDefault(const String& text);

    Variant defaultValue;
    String dataClass;
    VariantType type = TYPE_UNKNOWN;
    double min = -INFINITE;
    double max = INFINITE;
    bool collection = false;
    bool hasRange = false;
    bool hasDefault = false;
};

double readNumber(const String& text)
{
    return Variant::scanDouble(text, Variant::SCAN_WHOLE, nullptr);
}

void SimpleTypeInfo::setType(const String& name, VariantType otherwise)
{
    const struct {
        const char* name;
        VariantType type;
    } known[] = {
        {"undefined", TYPE_UNDEFINED}, {"boolean", TYPE_BOOL},  {"number", TYPE_NUMBER},
        {"string", TYPE_STRING},       {"object", TYPE_OBJECT}, {"any", TYPE_ANY},
    };
    type = otherwise;
    for (const auto& row : known) {
        if (!name.cmp(row.name))
            type = row.type;
    }
    if (!name.isEmpty() && UnicodeUtils::iswupper(name[0])) {
        type = TYPE_OBJECT;
        dataClass = name;
    }
}

void SimpleTypeInfo::setRange(const String& from, const String& to)
{
    if (!from.isEmpty())
        min = readNumber(from);
    if (!to.isEmpty())
        max = readNumber(to);
    hasRange = !from.isEmpty() || !to.isEmpty();
}

void SimpleTypeInfo::setDefault(const String& text)
{
    if (text.isEmpty())
        return;
    hasDefault = true;
    const unsigned short first = text[0];
    if (!text.cmp("undefined"))
        defaultValue.doErase();
    else if (!text.cmp("null"))
        defaultValue.setNull();
    else if (!text.cmp("false") || !text.cmp("true"))
        defaultValue.setBool(first == 't');
    else if (first == '-' || first == '+' || (first >= '0' && first <= '9'))
        defaultValue.setDouble(readNumber(text));
    else
        defaultValue.setString(text);
}

} // namespace

TypeInfo* TypeInfo::parse(const String& text, int index, String* name, bool isMethod)
{
    const bool isResult = index < 0;
    const VariantType otherwise = !isResult ? TYPE_ANY : isMethod ? TYPE_UNDEFINED : TYPE_UNKNOWN;
    auto info = std::make_unique<SimpleTypeInfo>();
    if (name)
        name->erase();
    if (text.isEmpty()) {
        info->type = isMethod ? TYPE_UNDEFINED : TYPE_UNKNOWN;
        return info.release();
    }

    String rest(text);
    String item = rest.split(',');
    for (int i = 0; i <= index; ++i)
        item = rest.split(',');

    String itemName;
    const int colon = item.find(':');
    String description;
    if (colon >= 0 && colon + 1 < item.length()) {
        itemName = item.split(':');
        description = item;
    } else {
        if (!isResult)
            itemName.print("arg%d", index + 1);
        description = item.split(':');
    }
    if (name)
        *name = itemName;

    info->setType(description.split(';'), otherwise);
    const String min = description.split(';');
    const String max = description.split(';');
    info->setRange(min, max);
    info->setDefault(description.split(';'));
    info->collection = !description.split(';').isEmpty();
    return info.release();
}

const char* TypeInfo::convertDataTypeToString(VariantType type)
{
    if (type >= 0 && type < static_cast<int>(std::size(typeNames)))
        return typeNames[type];
    return type == TYPE_ANY ? "any" : "unknown";
}

void TypeInfo::getDataTypeAsString(String& text) const
{
    const VariantType type = getDataType();
    text.erase();
    if (type == TYPE_OBJECT || type == TYPE_LIVEOBJECT)
        getDataClass(text);
    if (text.isEmpty())
        text = convertDataTypeToString(type);
}

void TypeInfo::getDataClass(String& name) const { name.erase(); }

bool TypeInfo::isCollection() const { return false; }

bool TypeInfo::getValidRange(double& min, double& max) const
{
    min = -INFINITE;
    max = INFINITE;
    return false;
}

bool TypeInfo::getDefaultValue(Variant& value) const
{
    value.doErase();
    return false;
}

void ParamInfo::getName(String& name) const { name.erase(); }
void ParamInfo::getDescription(bool, String& text) const { text.erase(); }

void ServiceInfo::getDescription(bool, String& text) const { text.erase(); }
int ServiceInfo::getParamCount() const { return 0; }
ParamInfo* ServiceInfo::getParamInfo(int) const { return nullptr; }

void ClassInfo::getDescription(bool, String& text) const { text.erase(); }

PropParamInfo::PropParamInfo(const String& typeText, int index)
    : type(TypeInfo::parse(typeText, index, &name, false))
{
}

PropParamInfo::~PropParamInfo() { delete type; }

int PropParamInfo::getLanguage() const { return LANGUAGE_SCRIPT; }
InfoState PropParamInfo::getState() const { return STATE_VOLATILE; }
void PropParamInfo::getName(String& out) const { out = name; }
TypeInfo* PropParamInfo::getTypeInfo() const { return type; }

PropServiceInfo::~PropServiceInfo() { delete type; }

void PropServiceInfo::setup(int newID, const String& newName, InfoType newKind, InfoState newState,
                            const char* newTypeText)
{
    id = newID;
    name = newName;
    kind = newKind;
    state = newState;
    typeText.decode(newTypeText, -1, nullptr);
    TypeInfo* const newType = TypeInfo::parse(typeText, -1, nullptr, kind == INFO_METHOD);
    delete type;
    type = newType;
    paramCount = 0;
    for (int comma = typeText.find(','); comma >= 0; comma = typeText.find(',', comma + 1))
        ++paramCount;
}

int PropServiceInfo::getLanguage() const { return LANGUAGE_SCRIPT; }
InfoState PropServiceInfo::getState() const { return state; }
void PropServiceInfo::getName(String& out) const { out = name; }
int PropServiceInfo::getID() const { return id; }
InfoType PropServiceInfo::getType() const { return kind; }
TypeInfo* PropServiceInfo::getTypeInfo() const { return type; }
int PropServiceInfo::getParamCount() const { return paramCount; }

ParamInfo* PropServiceInfo::getParamInfo(int index) const
{
    return index >= 0 && index < paramCount ? new PropParamInfo(typeText, index) : nullptr;
}

} // namespace QxCore
