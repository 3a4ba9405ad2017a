// Import and export declarations, by which the engines of a thread share global names.
#include "scripting/classes/Imports.h"
#include "scripting/DataPool.h"
#include "scripting/RealEngine.h"
#include "scripting/Statements.h"

#include <algorithm>

using namespace QxCore;

namespace QxScript
{

namespace
{

constexpr int EVERYTHING = OP_MUL; // "*"

void addOnce(std::vector<int>& ids, int id)
{
    if (std::find(ids.begin(), ids.end(), id) == ids.end())
        ids.push_back(id);
}

} // namespace

void jsOpImportExport::addExport(int id)
{
    if (id != EVERYTHING) {
        addOnce(exports, id);
        return;
    }
    exports.clear();
    exportsAll = true;
}

void jsOpImportExport::addImport(int engineName, int id)
{
    auto place = std::find_if(imports.begin(), imports.end(), [engineName](const Import& import) {
        return import.engineName == engineName;
    });
    if (place == imports.end())
        place = imports.insert(place, {engineName, {}});
    if (id == EVERYTHING)
        place->ids = {EVERYTHING};
    else if (place->ids.empty() || place->ids[0] != EVERYTHING)
        addOnce(place->ids, id);
}

void jsOpImportExport::run(RealEngine& engine) const
{
    Object& global = *engine.getGlobal();
    engine.exportsAll |= exportsAll;
    for (const int id : exports) {
        Property* property = global.findProperty(id, false);
        if (!property)
            property = global.append(id, Value(), 0);
        property->flags |= PROP_EXPORTED | PROP_KEPT;
    }
    const int classID = DataPool::get().add("Imports");
    for (const Import& import : imports) {
        Value known;
        global.read(import.engineName, known);
        ObjectRef object(known.getObject());
        drop(known);
        if (!object || object->getClass() != classID) {
            object = ObjectRef::own(engine.quickMakeObject(classID));
            global.write(import.engineName, Value::share(object.get()),
                         PROP_DONTENUM | PROP_DONTDELETE);
        }
        for (const int id : import.ids) {
            if (id == EVERYTHING)
                jsImportsClass::addImportAll(*object, import.engineName);
            else
                jsImportsClass::addImportSymbol(*object, import.engineName, id);
        }
    }
}

} // namespace QxScript
