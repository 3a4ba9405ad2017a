// Reflection records: what a class offers (ClassInfo), one property or method (ServiceInfo), one
// parameter (ParamInfo) and a data type (TypeInfo). Live objects and the script engine's own
// classes answer through them. A function that returns a ClassInfo, ServiceInfo or ParamInfo hands
// over a reference, which the caller releases; a TypeInfo belongs to the record that answered it.
#pragma once

#include "Base/QxRefcountable.h"
#include "Base/QxRoot.h"
#include "Live/QxLiveTypes.h"
#include "Text/QxString.h"
#include "Values/QxVariant.h"

namespace QxCore
{

class SimpleArray;

// The data type of a member that says nothing about it; its name is "unknown".
constexpr VariantType TYPE_UNKNOWN = static_cast<VariantType>(127);

class TypeInfo : public Root
{
public:
    virtual VariantType getDataType() const = 0;
    // The class name of an object type, the name of the data type otherwise.
    virtual void getDataTypeAsString(String& text) const;
    virtual void getDataClass(String& name) const;
    virtual bool isCollection() const;
    virtual bool getValidRange(double& min, double& max) const;
    virtual bool getDefaultValue(Variant& value) const;

    // Reads one item of a type text, the last column of a property table:
    //   result,name:type;min;max;default;collection,type,...
    // index is -1 for the result, from 0 for a parameter; name, when given, receives the item's
    // name. isMethod matters only for a result without a type. The caller owns the answer.
    static TypeInfo* parse(const String& text, int index, String* name, bool isMethod);

    static const char* convertDataTypeToString(VariantType type);
};

class ParamInfo : public Refcountable
{
public:
    virtual int getLanguage() const = 0;
    virtual InfoState getState() const = 0;
    virtual void getName(String& name) const;
    virtual void getDescription(bool, String& text) const;
    virtual TypeInfo* getTypeInfo() const = 0;
};

class ServiceInfo : public Refcountable
{
public:
    virtual int getLanguage() const = 0;
    virtual InfoState getState() const = 0;
    virtual void getName(String& name) const = 0;
    virtual void getDescription(bool, String& text) const;
    virtual int getID() const = 0;
    virtual InfoType getType() const = 0;
    virtual TypeInfo* getTypeInfo() const = 0;
    virtual int getParamCount() const;
    virtual ParamInfo* getParamInfo(int index) const;
};

class ClassInfo : public Refcountable
{
public:
    virtual int getLanguage() const = 0;
    virtual InfoState getState() const = 0;
    virtual void getName(String& name) const = 0;
    virtual void getDescription(bool, String& text) const;
    virtual int enumerate(SimpleArray& ids, int mask) const = 0;
    virtual ServiceInfo* getServiceInfo(int id) const = 0;
    virtual ServiceInfo* getServiceInfo(const String& name) const = 0;
};

// The records of a property table row.
class PropParamInfo : public ParamInfo
{
public:
    PropParamInfo(const String& typeText, int index);
    ~PropParamInfo() override;

    int getLanguage() const override;
    InfoState getState() const override;
    void getName(String& name) const override;
    TypeInfo* getTypeInfo() const override;

private:
    String name;
    TypeInfo* type;
};

class PropServiceInfo : public ServiceInfo
{
public:
    PropServiceInfo() = default;
    ~PropServiceInfo() override;

    void setup(int id, const String& name, InfoType kind, InfoState state, const char* typeText);

    int getLanguage() const override;
    InfoState getState() const override;
    void getName(String& name) const override;
    int getID() const override;
    InfoType getType() const override;
    TypeInfo* getTypeInfo() const override;
    int getParamCount() const override;
    ParamInfo* getParamInfo(int index) const override;

private:
    String name;
    String typeText;
    InfoType kind = INFO_UNKNOWN;
    InfoState state = STATE_VOLATILE;
    int id = 0;
    TypeInfo* type = nullptr;
    int paramCount = 0;
};

} // namespace QxCore
