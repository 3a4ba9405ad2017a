#include "QxInitTerm.h"

void QxUnitConverterSetup(bool) {}
