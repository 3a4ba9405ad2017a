// Any encoding that the platform's converter knows.
#pragma once

#include "Text/QxEncoder.h"

#include <iconv.h>

namespace QxCore
{

class UniversalEncoder final : public Encoder
{
public:
    static const Encoder* create(const String& name); // null when the platform doesn't know it
    ~UniversalEncoder() override;

    void getEncodings(String& names) const override;
    int toUnicode(const char* bytes, int& count, unsigned short* out, int& outCount,
                  bool continued) const override;
    int toMBCS(const unsigned short* units, int& count, char* out, int& outCount,
               bool continued) const override;

private:
    UniversalEncoder(const String& name, iconv_t toUnits, iconv_t toBytes);

    String name;
    iconv_t toUnits;
    iconv_t toBytes;
};

} // namespace QxCore
