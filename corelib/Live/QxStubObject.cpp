#include "Live/QxStubObject.h"

namespace QxCore
{

void StubObject::getClassName(String& name) const { name = "Object"; }

} // namespace QxCore
