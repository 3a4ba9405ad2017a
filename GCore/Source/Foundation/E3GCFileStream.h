// The two kinds of streams: over a block of memory and over a file. e3_STREAM::CreateW opens both.
#pragma once

#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCString.h"

#include <memory>

class FileReplacement;

class E3_MEMSTREAM : public e3_STREAM
{
public:
    explicit E3_MEMSTREAM(void* memoryHandle); // works on the caller's block, and may grow it
    explicit E3_MEMSTREAM(bool own);           // a new block; not own: GetHANDLE's taker frees it
    E3_MEMSTREAM(void* memory, int size);      // over the caller's bytes
    E3_MEMSTREAM(const char* text, bool own);  // a copy of the text with its terminator

    void DeleteThis() override;
    bool IsTypeOf(const char* name) override;
    int Seek(int offset, seek_modes mode) override; // -1 beyond the end, and nothing moves
    int GetPos() override;
    int GetSize() override;
    bool Truncate() override;
    int Flush() override;
    int Read(void* buffer, int count) override;
    int Write(const void* buffer, int count) override;
    void* GetHANDLE() override;
    void* GetMemoryBase() override;
    int ReadLn(char* buffer, int max) override;
    void Error(const char* text) override;

protected:
    ~E3_MEMSTREAM() override;

private:
    bool Resize(int bytes);

    void* handle = nullptr; // null: over the caller's bytes, which can't grow
    unsigned char* data = nullptr;
    int size = 0;
    int position = 0;
    int capacity = 0;
    bool ownsBlock = false;
};

// Reads and writes go through one window of the file, so that completing the size of a chunk costs
// no disk access. What is written reaches the disk with Flush, or at the latest with the end.
class E3_FILESTREAM : public e3_STREAM
{
public:
    E3_FILESTREAM(const wchar_t* name, int mode); // E3_STREAM_MODE

    void DeleteThis() override;
    bool IsTypeOf(const char* name) override;
    int Seek(int offset, seek_modes mode) override;
    int GetPos() override;
    int GetSize() override; // -1 for a file that int can't measure
    bool Truncate() override;
    int Flush() override; // 0; the status tells whether all writes worked
    int Read(void* buffer, int count) override;
    int Write(const void* buffer, int count) override;
    void _CLOSEFILE() override;
    const wchar_t* _GetFileName() override;
    void Error(const char* text) override;
    E3RESULT GetFileTime(long& time) override; // seconds
    virtual bool _OPENFILE();

    // With E3_STREAM_REPLACE: puts what was written in the place of the older file. False when
    // something is missing; then, and without this call, the older file stays.
    bool Commit();

    bool deleteOnClose = false;

protected:
    ~E3_FILESTREAM() override;

private:
    void Overflow();
    bool FlushWindow();
    bool LoadWindow();

    int file = -1;
    const int mode;
    e3_STRING name;
    std::unique_ptr<FileReplacement> replacement; // what is written in place of the named file
    int position = 0;
    int windowStart = 0;
    std::vector<unsigned char> window;
    bool changed = false; // the window holds what the disk doesn't
    int progress = 0;     // bytes read since the last report
};
