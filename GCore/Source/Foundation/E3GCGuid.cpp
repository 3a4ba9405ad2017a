#include "Foundation/E3GCGuid.h"

#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCString.h"

#include <cstdio>

char* e3_GUID::ToStr(char* buffer) const
{
    sprintf(buffer, "{%08X-%04X-%04X-%04X-%02X%02X%02X%02X%02X%02X}", first, second, third,
            last[1] << 8 | last[0], last[2], last[3], last[4], last[5], last[6], last[7]);
    return buffer;
}

bool e3_GUID::FromStr(const char* text)
{
    unsigned part[10] = {};
    const int read =
        sscanf(text, "{%8x-%4x-%4x-%4x-%2x%2x%2x%2x%2x%2x}", &part[0], &part[1], &part[2], &part[3],
               &part[4], &part[5], &part[6], &part[7], &part[8], &part[9]);
    first = part[0];
    second = static_cast<uint16_t>(part[1]);
    third = static_cast<uint16_t>(part[2]);
    last[0] = static_cast<uint8_t>(part[3]);
    last[1] = static_cast<uint8_t>(part[3] >> 8);
    for (int i = 2; i < 8; ++i)
        last[i] = static_cast<uint8_t>(part[i + 2]);
    return read == 10;
}

bool e3_GUID::FromStr(const wchar_t* text) { return FromStr(e3Narrow(text).c_str()); }

bool e3_GUID::Save(e3_STREAM* stream, uint16_t id) const
{
    if (id)
        stream->NewChunk(id);
    stream->WriteLong(first);
    stream->WriteWord(second);
    stream->WriteWord(third);
    stream->Write(last, sizeof last);
    if (id)
        stream->CloseChunk();
    return true;
}

bool e3_GUID::Load(e3_STREAM* stream)
{
    first = stream->ReadLong();
    second = stream->ReadWord();
    third = stream->ReadWord();
    stream->Read(last, sizeof last);
    return true;
}
