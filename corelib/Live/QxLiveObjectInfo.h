// The reflection records of a live object. They are views: they ask the object each time, listen
// for its end, and give neutral answers after it.
#pragma once

#include "Live/QxClassInfo.h"
#include "Live/QxMessage.h"

namespace QxCore
{

class LiveObject;
class LiveProperty;

// The object that a record describes, until it dies.
class ObservedObject : public Listener
{
public:
    explicit ObservedObject(LiveObject* object);
    ObservedObject(const ObservedObject&) = delete;
    ObservedObject& operator=(const ObservedObject&) = delete;
    ~ObservedObject();

    bool notify(Message& message) override;

    LiveObject* operator->() const { return object; }
    LiveObject& operator*() const { return *object; }
    explicit operator bool() const { return object; }

private:
    LiveObject* object;
};

class LiveObjectTypeInfo : public TypeInfo
{
public:
    explicit LiveObjectTypeInfo(LiveObject* object); // null: any type

    VariantType getDataType() const override;
    void getDataClass(String& name) const override;
    bool isCollection() const override;

    int id = 0;

private:
    bool read(Variant& value) const;

    ObservedObject object;
};

class LiveObjectParamInfo : public ParamInfo
{
public:
    explicit LiveObjectParamInfo(unsigned index);

    void setup(unsigned index);

    int getLanguage() const override;
    InfoState getState() const override;
    void getName(String& name) const override;
    TypeInfo* getTypeInfo() const override;

private:
    String name;
    mutable LiveObjectTypeInfo type;
};

class LiveObjectServiceInfo : public ServiceInfo
{
public:
    explicit LiveObjectServiceInfo(LiveObject& object);
    ~LiveObjectServiceInfo() override;

    void setup(int id);

    int getLanguage() const override;
    InfoState getState() const override;
    void getName(String& name) const override;
    int getID() const override;
    InfoType getType() const override;
    TypeInfo* getTypeInfo() const override;
    int getParamCount() const override;
    ParamInfo* getParamInfo(int index) const override; // any index

private:
    const LiveProperty* findProperty() const;

    ObservedObject object;
    mutable LiveObjectTypeInfo type;
    mutable LiveObjectParamInfo* cache = nullptr; // used again while nobody else holds it
};

class LiveObjectClassInfo : public ClassInfo
{
public:
    explicit LiveObjectClassInfo(LiveObject& object);
    ~LiveObjectClassInfo() override;

    int getLanguage() const override;
    InfoState getState() const override;
    void getName(String& name) const override;
    int enumerate(SimpleArray& ids, int mask) const override;
    ServiceInfo* getServiceInfo(int id) const override;
    ServiceInfo* getServiceInfo(const String& name) const override;

private:
    ObservedObject object;
    mutable LiveObjectServiceInfo* cache = nullptr;
};

} // namespace QxCore
