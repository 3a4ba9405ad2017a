// Binary streams, and the chunk format in which every engine object is stored. This is the one
// place that knows the stored byte order: most significant byte first in mode 0, least significant
// first in mode 1, whatever the processor. So everybody writes words, longs, floats and element
// arrays here, and never a struct.
//
// A chunk is a 16-bit id, a 32-bit size that counts these 6 bytes too, and its content: values and
// further chunks. Readers look at each id, read what they know and skip the rest:
//
//     while (stream->CanReadChunk()) {
//         switch (stream->OpenChunk(nullptr)) { ... }
//         stream->CloseChunk();
//     }
//
// That is the inside of a chunk. Nothing can be read before the outermost one is open, so Save and
// Load of an object are called between NewChunk or OpenChunk and CloseChunk.
//
// Sizes in a file are not trusted: no chunk reaches beyond the one around it or the end of data.
//
// What couldn't be written is missing, whatever is written later. So a failed write sets the status
// for good: CloseChunk and Put fail from then on, and a Save need not check every value.
#pragma once

#include "Graph/E3GCInterface.h"

#include <unordered_map>
#include <vector>

enum seek_modes : int {
    e3_SEEK_START = 0,
    e3_SEEK_CURRENT = 1,
    e3_SEEK_END = 2,
};

enum E3_STREAM_BINARY_MODE : int {
    E3_BINARY_BIGENDIAN = 0, // what the engine's own files use
    E3_BINARY_LITTLEENDIAN = 1,
};

// How CreateW opens: one of the kinds, one of the three ways, and the other bits as needed.
enum E3_STREAM_MODE : uint32_t {
    E3_STREAM_FILE = 0x1,
    E3_STREAM_RESOURCE = 0x2, // a text inside a module
    E3_STREAM_MEMORY = 0x3,
    E3_STREAM_KIND = 0xFF, // mask

    E3_STREAM_READ = 0x100,  // for memory: the block is freed with the stream
    E3_STREAM_WRITE = 0x200, // created or emptied
    E3_STREAM_WAY = 0x700,   // mask
    E3_STREAM_OWNMEMORY = E3_STREAM_MEMORY | E3_STREAM_READ | E3_STREAM_WRITE,

    E3_STREAM_SILENT = 0x800,     // a file that can't be opened is not reported
    E3_STREAM_KEEP = 0x1000,      // the file stays, even when it was marked for deletion
    E3_STREAM_PLAINNAME = 0x2000, // "($PLUGINS)" and its kin in the name are not expanded
    E3_STREAM_REPLACE = 0x4000,   // for writing: an older file stays until E3_FILESTREAM::Commit
};

class e3_STREAM : public e3_EXTENSION
{
public:
    // Null when there is nothing to open. A memory stream's name is the memory handle to work on,
    // or null for a new block. The first argument is not used.
    static e3_STREAM* CreateW(void*, const wchar_t* name, uint32_t mode);

    // Over the caller's bytes, which must outlive the stream; it can't grow.
    static e3_STREAM* CreateFromMemory(void* memory, uint32_t size);

    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;

    // --- What each kind of stream does for itself. Reads that come up short fill the rest with
    // zeros; once the status is set, reads and writes fail until a Reset or a successful Seek.
    // After a failed write they fail until the end. Seek calls ClearStatus, and Write SetLost.
    virtual int Seek(int offset, seek_modes mode) = 0; // the new position, or -1
    virtual int GetPos() = 0;
    virtual int GetSize() = 0;
    virtual bool Truncate() = 0; // the current position becomes the end
    virtual int Flush() = 0;
    virtual int Read(void* buffer, int count) = 0; // both answer the bytes moved
    virtual int Write(const void* buffer, int count) = 0;
    virtual void* GetHANDLE(); // of a memory stream, like its address
    virtual void* GetMemoryBase();

    // --- Built on these
    virtual int GetStatus(); // 0: good
    virtual bool Reset();    // false when something written is lost
    virtual bool IsEOF();
    virtual int ReadLn(char* buffer, int max); // the length of the line without its end
    virtual bool WriteLnA(const char* text);
    virtual bool WriteWord(uint16_t value);
    virtual uint16_t ReadWord();
    virtual bool WriteLong(uint32_t value);
    virtual uint32_t ReadLong();
    virtual int SetBUFFER(int size); // does nothing
    virtual void _CLOSEFILE();
    virtual int CopyTo(e3_STREAM* target, int from, int count); // below 0: all; the bytes copied
    virtual int ReadLnW(wchar_t* buffer, int max);              // not supported: -1
    virtual bool WriteLnW(const wchar_t* text);                 // 16-bit characters
    virtual bool GetFileNameA(char* buffer, int max); // false for a name that doesn't fit, too
    virtual bool GetFileNameW(wchar_t* buffer, int max);
    virtual int PrintW(const wchar_t* format, ...); // 4-byte characters
    virtual int PrintA(const char* format, ...);

    virtual int OpenChunk(int* payloadSize); // the id
    virtual bool CanReadChunk();             // whether the open chunk holds more
    virtual bool NewChunk(uint16_t id);      // CloseChunk completes its size
    virtual bool CloseChunk();               // false: interrupted, or something written is lost
    virtual int GetCurrentChunkSize();       // of the payload; -1 when none is open
    virtual int GetCurrentChunkID();

    // Whether a reader may take memory for so many elements. A few bytes can stand for thousands of
    // equal values, so the size of a chunk doesn't always limit what a stored count asks for. All
    // that is read from a stream shares 1 MB and 256 times its size.
    [[nodiscard]] bool Grant(uint64_t count, uint64_t elementSize);

    virtual bool SetBinaryMode(E3_STREAM_BINARY_MODE mode);
    virtual E3_STREAM_BINARY_MODE GetBinaryMode();
    virtual bool _ReadData(void* buffer, int count, int elementSize);
    virtual bool _WriteData(const void* buffer, int count, int elementSize);
    virtual bool SetVersion(uint32_t number); // the caller's own
    virtual uint32_t GetVersion();
    virtual bool SetContext(e3_CONTEXT* newContext); // takes over one reference

    // --- References. The first Put of an object also saves the object; later ones write only its
    // place in the object table. Get finds objects in that table and never makes any: a reader
    // first hands over a table with an object of the right class at each place. It answers null for
    // what the table doesn't hold, and loads each object once; who goes back to an outermost chunk
    // loads them again. The caller gets a reference and must
    // check what it is, since a damaged file may refer to any object: E3GCPointer.h does that. Put
    // refuses (E3_FAILED) what is nested deeper than Get would follow.
    //
    // So whoever saves a tree of nodes also saves the class names (GetInterfaceName) of the objects
    // that are in the table afterwards, and whoever loads it first makes them (CreateExtension).
    // Without a table a node loads neither children nor object.
    [[nodiscard]] virtual E3RESULT Put(e3_REFSOURCE* object, e3_CONTEXT* context, uint16_t id);
    virtual e3_REFSOURCE* Get(e3_CONTEXT* context);
    bool IsLoading(const e3_REFSOURCE* object) const; // it is a part of what is read just now

    // The last stream that holds a table drops the table's reference on each object in it.
    virtual int SetObjectTable(e3_COLLECTION* table);
    virtual e3_COLLECTION* GetObjectTable();

    virtual bool WriteFloat(float value);
    virtual float ReadFloat();
    virtual const wchar_t* _GetFileName();
    virtual void Error(const char* text) = 0;
    virtual void NewChunk(); // pushes a chunk at the current position
    virtual E3RESULT GetFileTime(long& time);

protected:
    ~e3_STREAM() override;

    void ClearStatus() { status = lost; }
    void SetLost(uint8_t newStatus) { status = lost = newStatus; }
    bool IsLost() const { return lost; }

    uint8_t status = 0;
    e3_CONTEXT* context = nullptr;
    int sizeAtAttach = 0; // when the context came

private:
    struct CHUNK {
        uint16_t id;
        bool writing;
        int start;
        int64_t end;         // of a chunk that is read
        bool cut = false;    // it claims more than there is
        bool broken = false; // its header makes no sense
    };

    bool WriteAll(const void* bytes, int count);
    bool IsInterrupted();
    void StartReading();
    void DropObjectTable();
    bool IsReversed() const;

    uint8_t lost = 0; // the status after a failed write
    std::vector<CHUNK> chunks;
    int readFrom = 0;     // where the last outermost chunk was opened
    uint64_t granted = 0; // bytes
    e3_COLLECTION* objects = nullptr;
    std::unordered_map<void*, int> objectIndex; // places in objects, for Put
    int indexed = 0;                            // places that it knows
    size_t nestedSaves = 0;
    std::vector<bool> known;            // what Get has loaded or handed out
    std::vector<e3_REFSOURCE*> loading; // each one inside the one before it
    uint32_t version = 0;
    E3_STREAM_BINARY_MODE binaryMode = E3_BINARY_BIGENDIAN;
};

// Copies bytes from a place in the source to the target's position; answers how many arrived.
int StreamCopyTo(e3_STREAM* source, e3_STREAM* target, int from, int count);

// Reverses the bytes of each element.
bool e3_FlipBytes(void* buffer, int count, int elementSize);
constexpr uint16_t ReverseUINT16(uint16_t value) { return __builtin_bswap16(value); }
constexpr uint32_t ReverseUINT32(uint32_t value) { return __builtin_bswap32(value); }
constexpr void R_UINT16(uint16_t& value) { value = ReverseUINT16(value); }
constexpr void R_UINT32(uint32_t& value) { value = ReverseUINT32(value); }
