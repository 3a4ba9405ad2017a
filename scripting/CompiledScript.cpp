#include "scripting/CompiledScript.h"

#include "scripting/DataPool.h"

namespace QxScript
{

using namespace QxCore;

jsScript::jsScript(std::unique_ptr<jsOpFunction> function)
    : function(std::move(function)), fileNameID(DataPool::get().add(getFileName()))
{
}

// Operations count lines within the text, hosts from the first line that they gave.

Script::BPStatus jsScript::setBreakpoint(int line, const String& condition, BPStatus status) const
{
    if (line >= 0)
        line -= getFirstLineNumber();
    const jsOpStatement* const statement = function->findLine(line);
    if (!statement)
        return BP_NONE;
    if (line < 0)
        line = statement->line;
    const BPStatus result = status ? status : BP_NONE;
    const int kind = result & ~BP_ONCE;
    if (kind == BP_NONE)
        statement->setBreakpoint(line, nullptr, BP_NONE);
    else if (kind == BP_ENABLED || kind == BP_SECOND)
        statement->setBreakpoint(line, &condition, result);
    return result;
}

Script::BPStatus jsScript::getBreakpoint(int line, String& condition) const
{
    condition.erase();
    line -= getFirstLineNumber();
    const jsOpStatement* const statement = function->findLine(line);
    const jsOpStatement::Breakpoint* const found =
        statement ? statement->getBreakpoint(line) : nullptr;
    if (!found)
        return BP_NONE;
    condition = found->condition;
    return found->status;
}

int jsScript::getBreakpoints(SimpleArray& lines) const
{
    lines.setSize(0);
    function->getBreakpoints(lines);
    for (int i = 0; i < lines.size(); ++i)
        lines.edit()[i] += getFirstLineNumber();
    return lines.size();
}

} // namespace QxScript
