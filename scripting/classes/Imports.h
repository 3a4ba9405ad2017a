// The class "Imports": an object of it stands for another engine of the thread. Each of its names
// is that engine's global name, as far as the other one exports it and this one imports it. Only
// primitive values and calls cross over.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsImportsClass : public Dispatcher
{
public:
    jsImportsClass() { addClass("Imports"); }

    const PropInfo* findProperty(int classID, Engine& engine, int id, QxCore::Root* data,
                                 bool special) const override;

    static void addImportSymbol(Object& imports, int engineName, int id);
    static void addImportAll(Object& imports, int engineName);

private:
    mutable PropInfo found; // of the last look-up
};

} // namespace QxScript
