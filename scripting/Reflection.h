// Reflection records of the script engine: of native classes, from their tables, and of script
// objects, from the properties they have.
#pragma once

#include "Live/QxClassInfo.h"
#include "scripting/Dispatcher.h"

#include <memory>

namespace QxScript
{

class Object;
class Property;

class DispClassInfo : public QxCore::ClassInfo
{
public:
    DispClassInfo(Dispatcher& dispatcher, int classID) : dispatcher(dispatcher), classID(classID) {}

    int getLanguage() const override { return QxCore::LANGUAGE_SCRIPT; }
    QxCore::InfoState getState() const override { return QxCore::STATE_VOLATILE; }
    void getName(QxCore::String& name) const override;
    int enumerate(QxCore::SimpleArray& ids, int mask) const override;
    QxCore::ServiceInfo* getServiceInfo(int id) const override;
    QxCore::ServiceInfo* getServiceInfo(const QxCore::String& name) const override;

private:
    Dispatcher& dispatcher;
    const int classID;
};

// A member of either kind.
class MemberInfo : public QxCore::ServiceInfo
{
public:
    int getLanguage() const override { return QxCore::LANGUAGE_SCRIPT; }
    QxCore::InfoState getState() const override { return state; }
    void getName(QxCore::String& name) const override;
    int getID() const override { return id; }
    QxCore::InfoType getType() const override { return type; }
    QxCore::TypeInfo* getTypeInfo() const override { return typeInfo.get(); }
    int getParamCount() const override { return paramCount; }

protected:
    MemberInfo(int id, int flags, bool isMethod, int paramCount);

    std::unique_ptr<QxCore::TypeInfo> typeInfo;

private:
    const int id;
    const QxCore::InfoType type;
    const QxCore::InfoState state;
    const int paramCount;
};

class DispServiceInfo : public MemberInfo
{
public:
    explicit DispServiceInfo(const PropInfo& info);

    QxCore::ParamInfo* getParamInfo(int index) const override;

private:
    const QxCore::String typeText;
};

class DispParamInfo : public QxCore::ParamInfo
{
public:
    DispParamInfo(const QxCore::String& typeText, int index);

    int getLanguage() const override { return QxCore::LANGUAGE_SCRIPT; }
    QxCore::InfoState getState() const override { return QxCore::STATE_VOLATILE; }
    void getName(QxCore::String& out) const override { out = name; }
    QxCore::TypeInfo* getTypeInfo() const override { return type.get(); }

private:
    QxCore::String name;
    const std::unique_ptr<QxCore::TypeInfo> type;
};

// Reads its object live. The object keeps it, and takes itself out when it ends.
class ScriptClassInfo : public QxCore::ClassInfo
{
public:
    explicit ScriptClassInfo(Object& object);

    int getLanguage() const override { return QxCore::LANGUAGE_SCRIPT; }
    QxCore::InfoState getState() const override { return QxCore::STATE_VOLATILE; }
    void getName(QxCore::String& out) const override { out = name; }
    void getDescription(bool, QxCore::String& text) const override;
    int enumerate(QxCore::SimpleArray& ids, int mask) const override;
    QxCore::ServiceInfo* getServiceInfo(int id) const override;
    QxCore::ServiceInfo* getServiceInfo(const QxCore::String& name) const override;

    Object* object;

private:
    QxCore::String name;
};

class ScriptTypeInfo : public QxCore::TypeInfo
{
public:
    explicit ScriptTypeInfo(QxCore::VariantType type) : type(type) {}
    explicit ScriptTypeInfo(const WQVariant& value);

    QxCore::VariantType getDataType() const override { return type; }
    void getDataClass(QxCore::String& name) const override;

private:
    QxCore::VariantType type;
    QxCore::String className;
};

class ScriptServiceInfo : public MemberInfo
{
public:
    ScriptServiceInfo(const Property& property, const WQVariant& value);

    QxCore::ParamInfo* getParamInfo(int index) const override;
};

class ScriptParamInfo : public QxCore::ParamInfo
{
public:
    explicit ScriptParamInfo(int index) : index(index) {}

    int getLanguage() const override { return QxCore::LANGUAGE_SCRIPT; }
    QxCore::InfoState getState() const override { return QxCore::STATE_VOLATILE; }
    void getName(QxCore::String& name) const override;
    QxCore::TypeInfo* getTypeInfo() const override { return &type; }

private:
    const int index;
    mutable ScriptTypeInfo type{QxCore::TYPE_ANY};
};

} // namespace QxScript
