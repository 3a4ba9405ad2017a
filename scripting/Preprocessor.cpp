// The scanner's directives.
#include "Base/QxError.h"
#include "Base/QxErrorCode.h"
#include "Files/QxFile.h"
#include "scripting/RealEngine.h"
#include "scripting/Scanner.h"
#include "scripting/ScopeInfo.h"
#include "Text/QxUnicode.h"

namespace QxScript
{

using namespace QxCore;

namespace
{

constexpr int LARGESTFILE = 10'000'000; // characters
constexpr int DEEPESTINCLUDE = 64;
// Files can include each other so that their number doubles with each level. Each one costs its
// length and this.
constexpr int COSTOFINCLUDE = 10'000;

} // namespace

struct jsScanner::Directive {
    const char* name;
    void (jsScanner::*act)(const String& argument);
};

void jsScanner::preprocessor(bool isComment)
{
    if (!followsDirectives) {
        skipLine();
        return;
    }
    static constexpr Directive DIRECTIVES[] = {
        {"script", &jsScanner::setScript},
        {"strict", &jsScanner::setStrict},
        {"debug", &jsScanner::setDebug},
        {"engine", &jsScanner::setEngine},
        {"show", &jsScanner::setShow},
        {"include", &jsScanner::include},
        {"includepath", &jsScanner::addIncludePath},
        {"target", nullptr},
    };
    String name;
    for (; here.unit >= 'a' && here.unit <= 'z'; nextChar())
        name += here.unit;
    const Directive* directive = std::begin(DIRECTIVES);
    while (directive != std::end(DIRECTIVES) && name.cmp(directive->name))
        ++directive;
    if (directive == std::end(DIRECTIVES)) {
        if (isComment)
            skipLine(); // such as "// @todo"
        else
            setError(ERR_SYNTAX);
        return;
    }
    skipBlanks();
    const String argument = getArgument();
    if (!ok)
        return;
    if (directive->act)
        (this->*directive->act)(argument);
    // A file that is read from here on leaves nothing to skip.
    if (!startsLine)
        skipLine();
    if (!inserted.isEmpty())
        insertIncluded();
}

// A text in quotes, or one unit of any kind and the letters and digits behind it.
String jsScanner::getArgument()
{
    String argument;
    const unsigned short first = here.unit;
    if (!first || first == '\n')
        return argument;
    nextChar();
    if (first == '"' || first == '\'') {
        getString(first);
        if (ok)
            argument = token->value.toString();
        token->value.doErase();
        token->kind = KIND_SYMBOL;
        return argument;
    }
    argument += first;
    for (; here.unit && UnicodeUtils::iswalnum(here.unit); nextChar())
        argument += here.unit;
    return argument;
}

void jsScanner::setScript(const String& argument) { scriptName = argument; }

void jsScanner::setStrict(const String& argument)
{
    flags = argument.cmp("off") ? flags | SCOPE_STRICT : flags & ~SCOPE_STRICT;
}

void jsScanner::setDebug(const String& argument)
{
    flags = argument.isEmpty() ? 0 : Variant(argument).getInteger() & SCOPE_DIRECTIVES;
}

void jsScanner::setEngine(const String& argument)
{
    if (!argument.isEmpty())
        engine.setName(argument);
}

void jsScanner::setShow(const String& argument)
{
    if (argument.cmp("include"))
        setError(ERR_SYNTAX);
    else
        showInclude = true;
}

void jsScanner::addIncludePath(const String& argument)
{
    if (!includePath.isEmpty())
        includePath += ';';
    includePath += argument;
}

// --- Included files

// As named, or in a folder of the include path.
bool jsScanner::findFile(const String& name, FileSpec& file) const
{
    const auto exists = [&file](const String& path) {
        file.setPath(path);
        return file.getAttributes(nullptr, nullptr) != 0;
    };
    if (exists(name))
        return true;
    if (name.isEmpty() || name[0] == '/')
        return false;
    String folders = includePath;
    folders.replaceAll(':', ';', 0);
    while (!folders.isEmpty()) {
        String path = folders.split(';');
        if (path.isEmpty())
            continue;
        path += '/';
        path += name;
        if (exists(path))
            return true;
    }
    return false;
}

void jsScanner::include(const String& argument)
{
    // What was written into the script ends where as much is left of it as when it began.
    while (!includes.empty() && includes.back().isInserted() &&
           here.end - here.at <= includes.back().left)
        includes.pop_back();
    if (includes.size() >= DEEPESTINCLUDE) {
        setError(ERR_STACKOVERRUN);
        return;
    }
    FileSpec spec{String()};
    if (!engine.includesAllowed || !findFile(argument, spec)) {
        setError(engine.includesAllowed ? ERR_NOFILE : ERR_PERMISSION);
        return;
    }
    String text;
    File file(spec);
    int code = file.open("r", 0, 0);
    if (!code)
        code = file.read(LARGESTFILE, text);
    if (code && code != ERR_ENDOFFILE) {
        setError(code);
        return;
    }
    includeBudget -= text.length() + COSTOFINCLUDE;
    if (includeBudget < 0)
        setError(ERR_STACKOVERRUN);
    else if (showInclude)
        inserted = text;
    else if (!text.isEmpty())
        readIncluded(text);
}

void jsScanner::readIncluded(const String& text)
{
    includes.push_back({here});
    here = Place();
    here.text = text;
    here.number = ++lastNumber;
    here.end = text.length();
    here.line = -1;
    startsLine = true;
    nextChar();
}

// Behind the directive, on its line.
void jsScanner::insertIncluded()
{
    if (inserted[inserted.length() - 1] != '\n')
        inserted += '\n';
    includes.push_back({Place(), here.end - here.at});
    here.text.insert(inserted, here.at);
    here.end += inserted.length();
    inserted.erase();
    startsLine = true;
    backup(here.at);
}

} // namespace QxScript
