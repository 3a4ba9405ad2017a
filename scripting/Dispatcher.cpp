#include "scripting/Dispatcher.h"

#include "scripting/DataPool.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"
#include "scripting/Reflection.h"

#include <algorithm>

using namespace QxCore;

namespace QxScript
{

RealEngine& Arguments::realEngine() const { return static_cast<RealEngine&>(*engine); }

// --- The members of one class

std::unique_ptr<PropInfo>* TableEntry::special(int id)
{
    switch (id) {
    case SYM_DOTNUMBER:
        return &number;
    case SYM_DOTINDEX:
        return &index;
    case SYM_DOTNAME:
        return &name;
    case SYM_EMPTY:
        return &callable;
    default:
        return id == classID ? &constructor : nullptr;
    }
}

const PropInfo* TableEntry::addEntry(const PropEntry& row)
{
    const int id = DataPool::get().add(row.name);
    std::unique_ptr<PropInfo>* const place = special(id);
    const auto known = byID.find(id);
    if (place ? place->get() != nullptr : known != byID.end())
        return place ? nullptr : known->second;
    auto info = std::make_unique<PropInfo>();
    info->dispatcher = &dispatcher;
    info->id = id;
    info->count = row.count;
    info->flags = row.flags;
    info->handler = row.handler;
    if (row.signature)
        info->signature = row.signature;
    if (place) {
        *place = std::move(info);
        return nullptr;
    }
    hasOperators |= id >= OP_TYPEOF && id <= OP_ASSIGNBITXOR;
    PropInfo* const made = info.get();
    rows.push_back(std::move(info));
    byID[id] = made;
    return made;
}

const PropInfo* TableEntry::find(int id) const
{
    const auto place = byID.find(id);
    return place == byID.end() ? nullptr : place->second;
}

const PropInfo* TableEntry::findSpecial(int id) const
{
    const std::unique_ptr<PropInfo>* const place = const_cast<TableEntry*>(this)->special(id);
    return place ? place->get() : nullptr;
}

// --- Building a class

Dispatcher::~Dispatcher()
{
    if (ownsAttached)
        delete attached;
}

void Dispatcher::addClass(const String& name)
{
    const int id = DataPool::get().add(name);
    if (!isClass(id))
        classIDs.push_back(id);
}

void Dispatcher::registerProperties(int, const PropEntry* rows, const String& className)
{
    if (!rows || (className.isEmpty() && classIDs.empty()))
        return;
    if (!className.isEmpty())
        addClass(className);
    const int classID = className.isEmpty() ? classIDs[0] : DataPool::get().add(className);
    TableEntry* table = getTable(classID);
    if (!table) {
        tables.push_back(std::make_unique<TableEntry>(*this, classID));
        table = tables.back().get();
    }
    for (; rows->name; ++rows)
        table->addEntry(*rows);
}

void Dispatcher::registerProperties(int, const PropEntry* rows)
{
    registerProperties(0, rows, String());
}

void Dispatcher::registerQuick(const QuickEntry* rows, const String& className)
{
    TableEntry* const table = getTable(DataPool::get().add(className));
    for (; table && rows->name; ++rows) {
        const auto place = table->byID.find(DataPool::get().add(rows->name));
        if (place != table->byID.end())
            place->second->quick = *rows;
    }
}

void Dispatcher::subClass(Dispatcher& newParent)
{
    if (&newParent != this)
        parent = &newParent;
}

// --- Looking up

String Dispatcher::getClass(int index) const
{
    return DataPool::get().getSymbol(getClassID(index));
}

int Dispatcher::getClassID(int index) const
{
    return index >= 0 && index < getClassCount() ? classIDs[index] : 0;
}

bool Dispatcher::isClass(const String& name) const { return isClass(DataPool::get().add(name)); }

bool Dispatcher::isClass(int id) const
{
    return std::find(classIDs.begin(), classIDs.end(), id) != classIDs.end();
}

TableEntry* Dispatcher::getTable(int classID) const
{
    for (const auto& table : tables) {
        if (table->classID == classID)
            return table.get();
    }
    return nullptr;
}

bool Dispatcher::hasDotProperties(int classID) const
{
    for (const Dispatcher* step = this; step; step = step->parent) {
        const TableEntry* const table = step->getTable(classID);
        if (table && table->hasDotProperties())
            return true;
    }
    return false;
}

bool Dispatcher::hasOperators(int classID) const
{
    for (const Dispatcher* step = this; step; step = step->parent) {
        const TableEntry* const table = step->getTable(classID);
        if (table && table->hasOperators)
            return true;
    }
    return false;
}

const PropInfo* Dispatcher::findProperty(int classID, Engine& engine, int id, Root* data,
                                         bool special) const
{
    if (TableEntry* const table = getTable(classID)) {
        const PropInfo* info;
        if (special) {
            info = table->findSpecial(id);
        } else {
            Variant name;
            DataPool::get().getValue(id, name);
            const Variant asked(0, DataPool::get().getSymbol(classID), nullptr);
            const PropEntry* const row = hasProperty(asked, engine, name, false);
            info = row ? table->addEntry(*row) : table->find(id);
        }
        if (info && info->flags & PROP_HIDE)
            return nullptr;
        if (info && !(info->flags & PROP_STATIC))
            return info;
    }
    return parent ? parent->findProperty(parent->getClassID(0), engine, id, data, special)
                  : nullptr;
}

const PropEntry* Dispatcher::hasProperty(const Variant&, Engine&, const Variant&, bool) const
{
    return nullptr;
}

void Dispatcher::getEnumNames(const Variant&, Engine&, std::vector<String>&) const {}

// --- Listing

std::vector<const Dispatcher*> Dispatcher::line() const
{
    std::vector<const Dispatcher*> all;
    for (const Dispatcher* step = this; step; step = step->parent)
        all.push_back(step);
    std::reverse(all.begin(), all.end());
    return all;
}

void Dispatcher::getProperties(int classID, int, std::vector<const PropInfo*>& out) const
{
    out.clear();
    for (const Dispatcher* const step : line()) {
        const TableEntry* const table =
            step->getTable(step == this ? classID : step->getClassID(0));
        if (!table)
            continue;
        for (const auto& row : table->rows) {
            if (!(row->flags & PROP_HIDE)) {
                out.push_back(row.get());
                continue;
            }
            const auto hidden = std::find_if(out.begin(), out.end(), [&row](const PropInfo* info) {
                return info->id == row->id;
            });
            if (hidden != out.end())
                out.erase(hidden);
        }
    }
}

bool isListed(int flags, unsigned request)
{
    if (flags & PROP_STATIC || (flags & PROP_CONSTRUCTOR && !(request & ENUM_CONSTRUCTORS)) ||
        (flags & PROP_DONTENUM && !(request & ENUM_HIDDEN)))
        return false;
    return request & (flags & PROP_METHOD     ? ENUM_METHODS
                      : flags & PROP_READONLY ? ENUM_READONLY
                                              : ENUM_WRITABLE);
}

void Dispatcher::getEnumerableProperties(Engine& engine, const Variant& object, SimpleArray& ids,
                                         unsigned request) const
{
    ids.clear();
    const int first = getClassID(0);
    const auto isBuiltIn = [&] {
        return (first >= CLASS_ARRAY && first <= CLASS_STRING) || getClass(0).cmp("global") == 0;
    };
    if (object.tag() != TYPE_OBJECT || (request & ENUM_SCRIPTED && isBuiltIn()))
        return;
    const Object* const asked = asScript(object).getObject(); // null: a class is described
    const int classID = asked ? asked->getClass() : DataPool::get().add(object.doToString(10));
    if (getTable(classID)) {
        std::vector<String> names;
        getEnumNames(object, engine, names);
        for (const String& name : names)
            ids.append(DataPool::get().add(name));
    }
    for (const Dispatcher* const step : line()) {
        const TableEntry* const table =
            step->getTable(step == this ? classID : step->getClassID(0));
        if (!table)
            continue;
        for (const auto& row : table->rows) {
            if (row->flags & PROP_HIDE)
                ids.remove(row->id);
            else if (isListed(row->flags, request) && ids.indexOf(row->id) < 0)
                ids.append(row->id);
        }
    }
}

ClassInfo* Dispatcher::getClassInfo(const String& className)
{
    return new DispClassInfo(*this, DataPool::get().add(className));
}

// --- Serving

void Dispatcher::get(Arguments& args)
{
    if (parent)
        parent->get(args);
}

void Dispatcher::put(Arguments& args)
{
    if (parent)
        parent->put(args);
}

void Dispatcher::call(Arguments& args, Handler handler) { handler(args); }

void Dispatcher::call(Arguments& args, const char* name)
{
    Variant member(name ? String(name) : args.name->toString());
    const String className = isClass(member.toString()) ? member.toString() : args.self->toString();
    DataPool& pool = DataPool::get();
    const int classID = pool.add(className), id = pool.add(member);
    Arguments record(args);
    record.dispatcher = this;
    record.name = &member;
    const PropInfo* const info =
        findProperty(classID, *args.engine, id, args.self->getObjectData(), id == classID);
    Handler handler = info ? info->handler : nullptr;
    const Variant asked(args.self->getObjectID(), className, args.self->getObjectData());
    for (const bool second : {false, true}) {
        if (handler)
            break;
        const PropEntry* const row = hasProperty(asked, *args.engine, member, second);
        handler = row ? row->handler : nullptr;
    }
    if (handler)
        call(record, handler);
    else
        args.engine->setError(ERR_NOTFUNCTION, member.toString(), -1, false);
}

} // namespace QxScript
