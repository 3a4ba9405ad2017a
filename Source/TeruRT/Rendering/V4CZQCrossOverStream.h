// A host's stream as the engine's readers and writers know streams. It lives for one load or save.
#pragma once

#include "Foundation/E3GCStream.h"
#include "include/V4CRuntime.h"
#include "V4CInstanceObject.h"

class V4CZQCrossOverStream final : public e3_STREAM, public V4CInstanceObject
{
public:
    // Errors go to the debug print of the instance, which may be null. The stream must not be null.
    V4CZQCrossOverStream(V4CTeruInstance* instance, V4CRuntimeStream* stream);
    ~V4CZQCrossOverStream() override;

    void DeleteThis() override { delete this; }
    int Seek(int offset, seek_modes mode) override;
    int GetPos() override;
    int GetSize() override;
    bool Truncate() override { return true; }
    int Flush() override { return 1; }
    // Nothing more is read or written once the host has retired the instance.
    int Read(void* buffer, int count) override;
    int Write(const void* buffer, int count) override;
    const wchar_t* _GetFileName() override;
    void Error(const char* text) override;

private:
    template<class Move> bool MoveAll(int count, int& moved, Move move);

    V4CRuntimeStream* const stream; // one reference
};
