#include "scripting/classes/Error.h"

#include "scripting/DataPool.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"
#include "Text/QxLocalizer.h"

using namespace QxCore;

namespace QxScript
{

namespace
{

int nameOf(const char* name) { return DataPool::get().add(name); }

// The id comes first: where memory ends with it, no value may be on its way.
template<typename Type> void tell(Object& self, const char* name, const Type& value)
{
    const int id = nameOf(name);
    self.write(id, value);
}

String getText(Arguments& a, const char* name)
{
    const Owned value(a.object()->get(nameOf(name)));
    return Owned(textOf(value))->asText();
}

bool isGiven(const Variant& value) { return value.tag() != TYPE_UNDEFINED; }

// The pending error gives what the arguments don't.
void Error_ctor(Arguments& a)
{
    if (a.code == CODE_CALL) {
        const int classID = DataPool::get().add(a.name->toString());
        a.realEngine().makeObject(a.answer(), classID, a.args, nullptr);
        return;
    }
    const Error pending = a.engine->getError();
    String message, fileName, source;
    pending.getFullText(message);
    int code = pending.code(), line = 0, start = 0, end = 0;
    if (const ErrorInfo* const info = pending.first()) {
        fileName = info->fileName;
        source = info->source;
        line = info->line;
        start = info->offset;
        end = start + info->length;
    }
    if (a.count() && a.arg(0).tag() != TYPE_NUMBER) {
        message = a.arg(0).toString();
    } else if (a.count()) {
        code = a.arg(0).getInteger();
        if (isGiven(a.arg(1)))
            message = a.arg(1).toString();
        else
            Error(code, message, true).getFullText(message);
        if (isGiven(a.arg(2)))
            line = a.arg(2).getInteger();
        if (isGiven(a.arg(3)))
            source = a.arg(3).toString();
    }
    String text, name;
    if (!Error::getErrorDefinition(code, text, name) || name.isEmpty())
        name = "Error";

    Object& self = *a.object();
    self.setClass(CLASS_ERROR);
    tell(self, "number", code);
    tell(self, "fileName", fileName);
    tell(self, "line", line);
    tell(self, "source", source);
    tell(self, "start", start);
    tell(self, "end", end);
    tell(self, "message", message);
    tell(self, "name", name);
}

void runtimeError(Arguments& a)
{
    if (const int code = a.arg(0).getInteger())
        a.engine->setError(code, a.arg(1).toString(), -1, false);
}

void toString(Arguments& a)
{
    const String name = getText(a, "name"), message = getText(a, "message");
    String text;
    text.print("$$$/KQ/Varnel/Errors/%ls=%ls", name.units(), name.units());
    Localizer::get()->getZString(text);
    if (!message.isEmpty())
        (text += ": ") += message;
    a.result->setString(text);
}

String quoted(String text)
{
    text.replaceAll("\\", "\\\\", 0);
    text.replaceAll("\"", "\\\"", 0);
    return text;
}

void toSource(Arguments& a)
{
    const String name = quoted(getText(a, "name")), message = quoted(getText(a, "message"));
    a.result->setString(String().print("(new %ls (\"%ls\"))", name.units(), message.units()));
}

// Another name of the message.
void description(Arguments& a)
{
    const int id = nameOf("message");
    if (a.code == CODE_GET)
        toVariant(Owned(a.object()->get(id)), *a.result);
    else
        a.object()->write(id, fromVariant(a.arg(0)));
}

const PropEntry rows[] = {
    {"Error", 1, CONSTRUCTOR | PROP_ARGSTONUMBERS, Error_ctor, "Error,msg:string"},
    {"runtimeError", 1, FUNCTION | PROP_STATIC | PROP_ARGSTOTEXTS, runtimeError,
     "code:number,text:string"},
    {"toString", 0, FUNCTION, toString, "string"},
    {"toSource", 0, FUNCTION, toSource, "string"},
    {"description", 0, PROP_DONTDELETE | PROP_VOLATILE, description, "string"},
    {},
};

} // namespace

jsErrorClass::jsErrorClass() { registerProperties(0, rows, "Error"); }

} // namespace QxScript
