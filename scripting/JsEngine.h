// The engine that hosts get: a RealEngine with the compiler and the built-in classes.
#pragma once

#include "scripting/RealEngine.h"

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

private:
    Script* build(const QxCore::String& text, const QxCore::String& fileName, int firstLine,
                  bool isFunction);
};

} // namespace QxScript
