// Makes the encoders that are always there.
#pragma once

namespace QxCore
{

class Encoder;

const Encoder* makeAsciiEncoder();
const Encoder* makeBinaryEncoder();
const Encoder* makeUtf8Encoder();
const Encoder* makeHostEncoder(); // 4-byte characters in the machine's order; has no name
const Encoder* makeMacRomanEncoder();
void addWindowsEncoders(); // Windows-1252 and ISO-8859-1
void addWideEncoders();    // the UCS-2 and UCS-4 families

} // namespace QxCore
