#include "Scripting/Modules/V4CWqObject.h"

#include "Base/QxError.h"
#include "Base/QxGuarded.h"

#include <algorithm>

using namespace QxCore;

V4CWqClass::V4CWqClass(const char* name, const Member* rows, size_t count, const V4CWqClass* base,
                       Maker make)
    : name(name), make(make)
{
    if (base) {
        infos = base->infos;
        infos.pop_back();
        byId = base->byId;
    }
    for (const Member* row = rows; row != rows + count; ++row) {
        const Access& access = row->access;
        const int kind = access.call ? INFO_METHOD : access.put ? INFO_READWRITE : INFO_READONLY;
        infos.push_back({row->name, row->id,
                         LANGUAGE_SCRIPT | MEMBER_PERMANENT | MEMBER_DONTENUM | kind, row->type});
        byId.resize(std::max(byId.size(), row->id + size_t{1}));
        if (!byId[row->id] || (base && byId[row->id] == base->Find(row->id)))
            byId[row->id] = row;
    }
    infos.push_back({});
    manager.emplace(infos.data());
}

int V4CWqClass::Setup(bool install)
{
    if (!install || !make) {
        LiveObject::removeFactory(name);
        return 0;
    }
    const auto prototype = InterfacePtr<LiveObject>::own(make());
    return LiveObject::addFactory(*prototype, LANGUAGE_SCRIPT);
}

V4CWqObject::V4CWqObject(V4CWqClass& type, V4CTeruInstance* instance)
    : LiveObject(type.name, true), V4CInstanceObject(instance), type(type)
{
    propertyManager = &*type.manager;
}

int V4CWqObject::Finish(int code, int id, unsigned flags, Error* error) const
{
    if (flags & REPAINTS)
        DirtyViews();
    return setError(code, id, error, false);
}

int V4CWqObject::get(int id, Variant& result, Error* error) const
{
    const Member* const member = type.Find(id);
    if (!member || !member->access.get)
        return LiveObject::get(id, result, error);
    const InterfacePtr<const V4CWqObject> hold(this);
    result.doErase();
    const int code = guarded(
        [&]() -> int { return IsGone() ? ERR_INVALIDOBJECT : member->access.get(*this, result); });
    return Finish(code, id, 0, error);
}

int V4CWqObject::put(int id, const Variant& value, Error* error)
{
    const InterfacePtr<V4CWqObject> hold(this);
    const Member* const member = type.Find(id);
    int code;
    if (member && member->access.put) {
        code = guarded([&]() -> int {
            return IsGone() ? ERR_INVALIDOBJECT : member->access.put(*this, value);
        });
        code = Finish(code, id, member->access.flags, error);
    } else {
        code = LiveObject::put(id, value, error);
    }
    if (!IsGone())
        AfterPut();
    return code;
}

int V4CWqObject::call(int id, const Array& args, Variant& result, Error* error)
{
    const InterfacePtr<V4CWqObject> hold(this); // a method may end what it belongs to
    if (id == ID_CONSTRUCTOR && type.make) {
        result.setLiveObject(InterfacePtr<LiveObject>::own(type.make()).get(), 0);
        return 0;
    }
    if (id == ID_FUNCTION)
        return setError(guarded([&] { return CallAsFunction(args, result); }), id, error, false);
    const Member* const member = type.Find(id);
    if (!member || !member->access.call)
        return LiveObject::call(id, args, result, error);
    result.doErase();
    const unsigned flags = member->access.flags;
    const int code = guarded([&]() -> int {
        return IsGone() ? ERR_INVALIDOBJECT : member->access.call(*this, args, result, flags);
    });
    return Finish(code, id, flags, error);
}

int V4CWqObject::CallAsFunction(const Array& args, Variant& result)
{
    if (!type.make)
        return LiveObject::call(ID_FUNCTION, args, result, nullptr);
    result.setLiveObject(InterfacePtr<LiveObject>::own(type.make()).get(), 0);
    return 0;
}

int V4CWqObject::initialize(const Array& args, Error* error)
{
    return guarded([&] {
        const int code = Construct(args);
        if (code && error && args.length())
            error->push(code, args[0].toString(), nullptr, true); // as in "Bad argument 5"
        return code;
    });
}
