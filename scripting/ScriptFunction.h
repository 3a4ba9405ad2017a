// A function written in script: the operations of its body and the record that it was made in.
#pragma once

#include "scripting/Function.h"

#include <vector>

namespace QxScript
{

class jsOpFunction;
class Workspace;

class jsFunction : public Function
{
public:
    // scope is the record it is made in. isGlobal takes the global object instead.
    jsFunction(RealEngine& engine, Script& script, const jsOpFunction& operation, Object* scope,
               bool isGlobal);
    ~jsFunction() override;

    Value call(Value self, const Value* args, int count) override;
    void propCall(Object& self, const QxCore::Array& args, WQVariant& result) override;
    void propCall(const WQVariant& self, int classID, const QxCore::Array& args,
                  WQVariant& result) override;
    void propConstruct(Object& self, const QxCore::Array& args, WQVariant& result,
                       bool asFunction) override;
    void erase() override;
    void markGC(void (*mark)(Object&)) const override;
    QxCore::String getSource() override;

    // What its free names are looked for in, the innermost first.
    void getScopeChain(QxCore::TSimpleArray<Object>& chain) const override;
    Script* getScript() const override { return script; }
    const ScopeInfo* getScopeInfo() const override;

    const jsOpFunction& operation;
    Workspace* outer = nullptr;    // one reference; null for functions of the top level
    std::vector<ObjectRef> scopes; // that `with` and `catch` had pushed there, the newest last

private:
    void letGo();
    template<class Fill, class Done>
    Value callGuarded(Value self, int count, Fill fill, Done done);
    Value runTopLevel(Object& self);

    Script* script; // one reference; it owns the operation
    bool isGlobal;
};

// What `arguments` is: its elements are those of the record.
class ArgumentObject : public Object
{
public:
    explicit ArgumentObject(Workspace& record);
    ~ArgumentObject() override;

    Property* findProperty(int id, bool includeDeleted) override;
    void addEnumProperties(Object& self, QxCore::SimpleArray& ids, unsigned request) override;
    Value getRefValue(int index) override;
    void setRefValue(int index, Value value) override;
    void erase() override;
    void markGC(void (*mark)(Object&)) const override;

private:
    Workspace* record; // one reference
};

} // namespace QxScript
