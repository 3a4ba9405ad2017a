#include "QxInitTerm.h"

void QxUnitStdConverterSetup(bool) {}
