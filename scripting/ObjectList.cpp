// Finding objects, and the texts with which $.list, $.summary and $.dump show them.
#include "Live/QxLiveObject.h"
#include "scripting/DataPool.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"
#include "scripting/Runner.h"

using namespace QxCore;

namespace QxScript
{

Object* Object::find(RealEngine& engine, int classID, int id)
{
    const auto place = engine.identified.find(identityKey(classID, id));
    return id && place != engine.identified.end() ? place->second : nullptr;
}

Object* Object::find(RealEngine& engine, Root* data)
{
    const auto place = engine.dataOwners.find(data);
    return data && place != engine.dataOwners.end() ? place->second : nullptr;
}

Object* Object::find(RealEngine& engine, LiveObject& object)
{
    const auto place = engine.wrappers.find(&object);
    return place == engine.wrappers.end() ? nullptr : place->second;
}

int Object::getObjectCount(RealEngine& engine)
{
    engine.makeWorkspaces();
    return engine.objectCount;
}

namespace
{

String kindOf(int id)
{
    switch (id) {
    case 0:
        return String();
    case ID_RECORD:
        return "workspace";
    case ID_ARGUMENTS:
        return "arguments";
    case ID_PROTOTYPE:
        return "prototype";
    case ID_GLOBAL:
        return "global object";
    default:
        return String().print("%ld", id);
    }
}

} // namespace

String Object::dump() const
{
    const String className = getClassName();
    const String name = DataPool::get().getSymbol(nameID);
    String text;
    text.print("%08lx %c %4d %4d %-10ls %-16ls %ls\n", static_cast<int>(number),
               getLiveObject() ? 'L' : ' ', refCount, static_cast<int>(held & HELDCOUNT),
               className.substr(0, 10).units(),
               (name.isEmpty() ? className : name).substr(0, 16).units(), kindOf(id).units());
    return text;
}

// How many references are property values is counted only when somebody wants to see it.
void Object::countHeld(RealEngine& engine)
{
    const auto forEach = [&engine](auto function) {
        Object* object = engine.objects;
        for (int left = engine.objectCount; left > 0; --left, object = object->next)
            function(*object);
    };
    forEach([](Object& object) { object.held = 0; });
    forEach([](Object& object) {
        for (const Property* property = object.properties; property; property = property->next) {
            if (Object* const target = property->value.getObject())
                ++target->held;
        }
        for (unsigned at = 0; at < object.elementCount(); ++at) {
            if (Object* const target = object.elements->values[at].getObject())
                ++target->held;
        }
    });
}

Object* Object::findNumber(RealEngine& engine, uint32_t number)
{
    Object* object = engine.objects;
    for (int left = engine.objectCount; left > 0; --left, object = object->next) {
        if (object->number == number)
            return object;
    }
    return nullptr;
}

String Object::listObjects(RealEngine& engine, const String* className)
{
    engine.makeWorkspaces();
    countHeld(engine);
    String text("\nAddress  L Refs Prop Class      Name\n");
    const Object* object = engine.objects;
    for (int left = engine.objectCount; left > 0; --left, object = object->next) {
        if (!className || object->getClassName() == *className)
            text += object->dump();
    }
    return text;
}

String Object::summary(RealEngine& engine, const String* className)
{
    engine.makeWorkspaces();
    HashTable counts; // scripts see the names in its order
    const Object* object = engine.objects;
    for (int left = engine.objectCount; left > 0; --left, object = object->next) {
        String name = object->getClassName();
        if (object->classID == CLASS_OBJECT && object->id == ID_RECORD)
            name = "(workspace)";
        else if (object->classID == CLASS_OBJECT && object->id == ID_ARGUMENTS)
            name = "(arguments)";
        counts.set(name, counts.find(name, false) + 1, false);
    }
    String text;
    if (className)
        return text.print("%ld", static_cast<int>(counts.find(*className, false)));
    TSimpleArray<const String> names;
    counts.getKeys(names);
    for (int i = 0; i < names.size(); ++i) {
        text += String().print("\n%5d %ls", static_cast<int>(counts.find(*names[i], false)),
                               names[i]->units());
    }
    return text;
}

} // namespace QxScript
