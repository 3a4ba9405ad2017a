// Deletes what may hold others of its kind, in a chain of any length: an array in an array, an
// object in a property of an object. From a depth on, an object waits until those around it are
// gone, so that the stack never runs out.
#pragma once

namespace QxCore
{

class Root;

void deleteInTurn(const Root* object);

} // namespace QxCore
