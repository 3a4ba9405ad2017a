// The engine that hosts get: a RealEngine with the compiler and the built-in classes.
#pragma once

#include "scripting/classes/RegExp.h"
#include "scripting/RealEngine.h"

#include <memory>

namespace QxScript
{

class jsEngine final : public RealEngine
{
public:
    jsEngine();

    Workspace* createWorkspace() override;
    void createScriptlet(WQVariant& result, Script& script, bool global) override;
    Script* compileScript(const QxCore::String& text, const QxCore::String* fileName, int firstLine,
                          const QxCore::String* parameters) override;

    reGlobals& getLastMatch() { return *lastMatch; }

private:
    Script* build(const QxCore::String& text, const QxCore::String& fileName, int firstLine,
                  bool isFunction);

    std::unique_ptr<reGlobals> lastMatch; // since the last reset
};

} // namespace QxScript
