// The live collection that keeps its elements itself. An array value becomes one wherever a live
// object is asked of it.
#pragma once

#include "Live/QxLiveCollection.h"
#include "Values/QxArray.h"

namespace QxCore
{

class LiveArray : public LiveCollection
{
public:
    LiveArray(const char* className, int lengthID, bool readOnly);
    LiveArray(const Array& elements, const char* className, int lengthID, bool readOnly);

    void* getAs(int id) override;
    const void* getAs(int id) const override;
    void reset() override;
    void toString(String& text) const override;

    // These don't ask for readOnly, which only guards the property "length".
    int getLength(unsigned& length) const override;
    int putLength(unsigned length) override;
    int getByIndex(unsigned index, Variant& result, Error* error) const override;
    int putByIndex(unsigned index, const Variant& value, Error* error) override;

private:
    Array elements;
};

} // namespace QxCore
