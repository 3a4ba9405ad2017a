#include "scripting/classes/Object.h"

#include "Live/QxLiveObject.h"
#include "scripting/classes/Reflection.h"
#include "scripting/DataPool.h"
#include "scripting/Members.h"
#include "scripting/RealEngine.h"
#include "scripting/WQContext.h"
#include "Text/QxLocalizer.h"
#include "Text/QxUnicode.h"

using namespace QxCore;

namespace QxScript
{

namespace
{

constexpr int DEEPEST = 50; // levels of a source text

Object& self(Arguments& a) { return *a.object(); }

// --- Properties

void __proto__(Arguments& a)
{
    Object& object = self(a);
    if (a.code != CODE_PUT) {
        if (object.getProtoProp())
            a.answer().setObject(object.getProtoProp());
        return;
    }
    Object* const above = a.answer().getObject();
    if (above && object.isPrototypeOf(*above))
        a.engine->setError(ERR_BADARGUMENT, a.result->toString(), -1, false);
    else
        object.setProtoProp(above);
}

void __count__(Arguments& a)
{
    SimpleArray ids;
    self(a).getProperties(ids, ENUM_FORIN);
    a.result->setInteger(ids.size());
}

void __class__(Arguments& a) { a.result->setString(self(a).getClassName()); }

// --- Construction

void Object_ctor(Arguments& a)
{
    const Variant& what = a.arg(0);
    switch (what.tag()) {
    case TYPE_UNDEFINED:
    case TYPE_NULL:
        if (a.code != CODE_CTOR)
            a.realEngine().makeObject(a.answer(), CLASS_OBJECT, nullptr, nullptr);
        break;
    case TYPE_BOOL:
    case TYPE_NUMBER:
    case TYPE_STRING: {
        const Owned value(fromVariant(what));
        const ObjectRef made = ObjectRef::own(a.realEngine().makeThis(value));
        a.answer().setObject(made.get());
        break;
    }
    case TYPE_OBJECT:
        *a.result = what;
        break;
    default:
        break;
    }
}

// --- Texts

// An object may carry its name in several languages.
bool translate(Object& object, String& text)
{
    const RealEngine& engine = *object.getEngine();
    if (!(engine.flags & ENGINE_LOCALIZE) && !WQContext::get().localizeDepth)
        return false;
    const String locale = engine.locale.isEmpty() ? Localizer::getLocale() : engine.locale;
    const int cut = locale.find('_');
    const String language = cut < 0 ? locale : locale.substr(0, cut);
    for (const String& name :
         {locale + "_Unix", locale, language + "_Unix", language, String("en")}) {
        const int id = DataPool::get().add(name);
        if (!object.hasOwn(id))
            continue;
        const Owned value(object.get(id));
        const Owned itsText(textOf(value));
        text = itsText->asText();
        return true;
    }
    return false;
}

void toString(Arguments& a)
{
    Object& object = self(a);
    String text;
    if (LiveObject* const live = object.getLiveObject())
        live->toString(text);
    else if (!translate(object, text))
        text.print("[object %ls]", object.getClassName().units());
    a.result->setString(text);
}

void toLocaleString(Arguments& a)
{
    String text("$$$/KQ/Varnel/Other/Object=[object %1]");
    Localizer::getZString(text);
    text.replaceAll("%1", self(a).getClassName(), 0);
    a.result->setString(text);
}

void valueOf(Arguments& a)
{
    if (const LiveObject* const live = self(a).getLiveObject())
        live->valueOf(*a.result);
    if (a.result->tag() == TYPE_UNDEFINED)
        *a.result = *a.self;
}

void objectToSource(RealEngine& engine, Object& object, String& out, int depth);

void valueToSource(RealEngine& engine, Object& owner, Value value, String& out, int depth)
{
    Object* const object = value.getObject();
    if (object == &owner) {
        out += "this";
    } else if (object && object->getClass() == CLASS_OBJECT) {
        objectToSource(engine, *object, out, depth + 1);
    } else if (object) {
        const Owned method(object->get(DataPool::get().add("toSource")));
        if (method->tag == Value::OBJECT)
            out += Owned(textOf(Owned(method->asObject()->call(value, nullptr, 0))))->asText();
        else
            out += "undefined";
    } else if (value.tag == Value::TEXT) {
        String text = value.asText();
        text.replaceAll("\\", "\\\\", 0);
        text.replaceAll("\"", "\\\"", 0);
        out += '"';
        out += text;
        out += '"';
    } else {
        out += Owned(textOf(value))->asText();
    }
}

void objectToSource(RealEngine& engine, Object& object, String& out, int depth)
{
    if (depth == DEEPEST) {
        out += "** too many objects ***";
        return;
    }
    const ObjectRef held(&object);
    SimpleArray ids;
    object.getProperties(ids, ENUM_FORIN);
    out += '{';
    // Objects that several others hold come each time, which can take for ever.
    for (int i = 0; i < ids.size() && engine.good(); ++i) {
        const int id = static_cast<int>(ids[i]);
        const Owned value(object.get(id));
        if (i)
            out += ", ";
        const String name = DataPool::get().getSymbol(id);
        const bool isPlain =
            !name.isEmpty() && (DataPool::get().isNumber(id) || DataPool::isName(name));
        out += isPlain ? name : name.escape(true);
        out += ':';
        valueToSource(engine, object, value, out, depth);
    }
    out += '}';
}

void toSource(Arguments& a)
{
    String text("(");
    objectToSource(a.realEngine(), self(a), text, 0);
    text += ')';
    a.result->setString(text);
}

// --- Questions

void hasOwnProperty(Arguments& a)
{
    a.result->setBool(self(a).hasOwn(DataPool::get().add(a.arg(0).toString())));
}

Value quickHasOwn(RealEngine&, Value self, const Value* args, int count)
{
    return self.getObject() && count ? Value(self.asObject()->hasOwn(symbolOf(*args)))
                                     : Value::hole();
}

void propertyIsEnumerable(Arguments& a)
{
    const int id = DataPool::get().add(a.arg(0).toString());
    const Property* const property =
        self(a).hasOwn(id) ? self(a).propHasProperty(id, true) : nullptr;
    a.result->setBool(property && !(property->flags & PROP_DONTENUM));
}

void isPrototypeOf(Arguments& a)
{
    const Object* const object = asScript(a.arg(0)).getObject();
    a.result->setBool(object && self(a).isPrototypeOf(*object));
}

// --- Watch handlers

void watch(Arguments& a)
{
    WQVariant handler(a.arg(1));
    a.realEngine().deRefObject(handler, true);
    if (handler.getObject())
        self(a).addWatch(DataPool::get().add(a.arg(0)), *handler.getObject());
    else
        a.engine->setError(ERR_BADARGUMENT, handler.toString(), -1, false);
}

void unwatch(Arguments& a) { self(a).removeWatch(DataPool::get().add(a.arg(0))); }

void reflect(Arguments& a) { jsReflectionClass::create(a.answer(), *a.object()); }

const PropEntry rows[] = {
    {"__proto__", 0, PROPERTY, __proto__, "object"},
    {"__count__", 0, READONLY, __count__, "number"},
    {"__class__", 0, READONLY, __class__, "string"},
    {"reflect", 0, READONLY, reflect, "Reflection"},
    {"Object", 1, CONSTRUCTOR, Object_ctor, "Object,what:any"},
    {"toString", 0, FUNCTION, toString, "string"},
    {"toLocaleString", 1, FUNCTION, toLocaleString, "string"},
    {"hasOwnProperty", 1, FUNCTION, hasOwnProperty, "boolean,name:string"},
    {"propertyIsEnumerable", 1, FUNCTION, propertyIsEnumerable, "boolean,name:string"},
    {"isPrototypeOf", 1, FUNCTION, isPrototypeOf, "boolean,what:object"},
    {"valueOf", 0, FUNCTION, valueOf, "object"},
    {"toSource", 0, FUNCTION, toSource, "string"},
    {"unwatch", 0, FUNCTION, unwatch, ""},
    {"watch", 0, FUNCTION, watch, ""},
    {},
};

constexpr QuickEntry QUICK[] = {{"hasOwnProperty", quickHasOwn}, {}};

} // namespace

jsObjectClass::jsObjectClass()
{
    registerProperties(0, rows, "Object");
    registerQuick(QUICK, "Object");
}

} // namespace QxScript
