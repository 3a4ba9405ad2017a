#include "QxInitTerm.h"

void QxUnitValueObjectSetup(bool) {}
