#include "Foundation/E3GCFileStream.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCPlatform.h"
#include "common/FileReplacement.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <limits>
#include <new>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

constexpr int MAXFILE = std::numeric_limits<int>::max();
constexpr size_t READWINDOW = 64 * 1024;
constexpr int64_t WRITEWINDOW = 1024 * 1024;
constexpr int PROGRESSSTEP = 65536;

enum : uint8_t {
    STATUS_FAILED = 1,
    STATUS_NOTTRUNCATED = 3,
    STATUS_READONLY = 254,
    STATUS_SHORT = 255,
};

// The whole count, or what could be moved before the end or an error.
template<typename Move> size_t MoveAll(size_t count, Move move)
{
    size_t done = 0;
    while (done < count) {
        const ssize_t moved = move(done);
        if (moved < 0 && errno == EINTR)
            continue;
        if (moved <= 0)
            break;
        done += moved;
    }
    return done;
}

} // namespace

e3_STREAM* e3_STREAM::CreateW(void*, const wchar_t* name, uint32_t mode)
{
    e3_STREAM* stream = nullptr;
    switch (mode & E3_STREAM_KIND) {
    case E3_STREAM_FILE:
        stream = new (std::nothrow) E3_FILESTREAM(name, static_cast<int>(mode));
        break;
    case E3_STREAM_MEMORY:
        if (name)
            stream = new (std::nothrow) E3_MEMSTREAM(const_cast<wchar_t*>(name));
        else if (mode & E3_STREAM_WRITE)
            stream = new (std::nothrow) E3_MEMSTREAM((mode & E3_STREAM_READ) != 0);
        break;
    }
    if (stream && stream->GetStatus()) {
        stream->Release();
        return nullptr;
    }
    return stream;
}

e3_STREAM* e3_STREAM::CreateFromMemory(void* memory, uint32_t size)
{
    return memory && size && size <= uint32_t(MAXFILE)
               ? new (std::nothrow) E3_MEMSTREAM(memory, static_cast<int>(size))
               : nullptr;
}

E3_FILESTREAM::E3_FILESTREAM(const wchar_t* fileName, int mode) : mode(mode)
{
    if (!fileName || *fileName == '?') {
        status = STATUS_FAILED;
        return;
    }
    wchar_t expanded[E3_MAXPATH] = L"";
    const bool plain = mode & E3_STREAM_PLAINNAME;
    const bool changedName =
        !plain && ((api && api->PreprocessFileName(fileName, expanded, nullptr)) ||
                   GetFolder(fileName, expanded));
    name.Set(changedName ? expanded : fileName);

    const uint32_t way = mode & E3_STREAM_WAY;
    // A model can name a pipe as its picture: nobody waits for one.
    const int flags = way == E3_STREAM_WRITE ? O_RDWR | O_CREAT | O_TRUNC : O_RDONLY | O_NONBLOCK;
    std::string path = e3Narrow(name.GetBuffer());
    if (mode & E3_STREAM_REPLACE && !path.empty()) {
        replacement = std::make_unique<FileReplacement>(path);
        path = replacement->GetPath();
    }
    if (way && way <= (E3_STREAM_READ | E3_STREAM_WRITE) && !path.empty())
        file = open(path.c_str(), flags | O_CLOEXEC, 0666);
    struct stat info;
    if (file >= 0 && (fstat(file, &info) || S_ISDIR(info.st_mode)))
        _CLOSEFILE();
    if (file < 0) {
        status = STATUS_FAILED;
        if (!(mode & E3_STREAM_SILENT))
            Error("File open error");
    }
}

E3_FILESTREAM::~E3_FILESTREAM()
{
    _CLOSEFILE();
    if (deleteOnClose && !(mode & E3_STREAM_KEEP))
        e3DeleteFile(name.GetBuffer());
}

void E3_FILESTREAM::DeleteThis() { delete this; }

bool E3_FILESTREAM::IsTypeOf(const char* className)
{
    return !strcasecmp(className, "E3_FILESTREAM") || e3_STREAM::IsTypeOf(className);
}

bool E3_FILESTREAM::_OPENFILE() { return true; }

bool E3_FILESTREAM::Commit()
{
    return replacement && file >= 0 && FlushWindow() && replacement->Commit();
}

void E3_FILESTREAM::_CLOSEFILE()
{
    if (file < 0)
        return;
    FlushWindow();
    close(file);
    file = -1;
    window.clear();
}

const wchar_t* E3_FILESTREAM::_GetFileName() { return name.GetBuffer(); }

void E3_FILESTREAM::Error(const char* text)
{
    e3Error(L"FILE Stream error:\nInfo:\t%hs\nFile:\t%s", text,
            name.GetBuffer() ? name.GetBuffer() : L"");
}

void E3_FILESTREAM::Overflow()
{
    SetLost(STATUS_SHORT);
    changed = false;
    window.clear();
    e3Error("Disk Overflow");
}

bool E3_FILESTREAM::FlushWindow()
{
    if (changed) {
        const size_t written = MoveAll(window.size(), [&](size_t done) {
            return pwrite(file, window.data() + done, window.size() - done,
                          windowStart + off_t(done));
        });
        changed = false;
        if (written != window.size())
            Overflow();
    }
    return !IsLost();
}

// Puts the part of the file that begins at the position into the window.
bool E3_FILESTREAM::LoadWindow()
{
    if (!FlushWindow())
        return false;
    windowStart = position;
    window.resize(READWINDOW);
    window.resize(MoveAll(window.size(), [&](size_t done) {
        return pread(file, window.data() + done, window.size() - done, windowStart + off_t(done));
    }));
    return !window.empty();
}

int E3_FILESTREAM::Read(void* buffer, int count)
{
    if (count <= 0)
        return 0;
    auto* out = static_cast<unsigned char*>(buffer);
    const int most = std::min(count, MAXFILE - position);
    int read = 0;
    while (!status && file >= 0 && read < most) {
        const int64_t offset = int64_t(position) - windowStart;
        if (offset < 0 || offset >= int64_t(window.size())) {
            if (!LoadWindow())
                break;
            continue;
        }
        const int part = static_cast<int>(std::min<int64_t>(most - read, window.size() - offset));
        memcpy(out + read, window.data() + offset, part);
        read += part;
        position += part;
    }
    memset(out + read, 0, count - read);
    if (status)
        return read;
    if (read < count)
        status = STATUS_SHORT;
    if (context && (progress += std::min(count, PROGRESSSTEP)) >= PROGRESSSTEP) {
        progress %= PROGRESSSTEP;
        context->SetProgress(position, sizeAtAttach, 1);
    }
    return read;
}

int E3_FILESTREAM::Write(const void* buffer, int count)
{
    if (status || file < 0 || count <= 0)
        return 0;
    if ((mode & E3_STREAM_WAY) != E3_STREAM_WRITE) {
        Error("Error while writing to disk! File");
        SetLost(STATUS_READONLY);
        return 0;
    }
    if (count > MAXFILE - position)
        Overflow();
    const auto* bytes = static_cast<const unsigned char*>(buffer);
    int left = count;
    while (left > 0) {
        int64_t offset = int64_t(position) - windowStart;
        if (IsLost() || offset < 0 || offset > int64_t(window.size()) || offset >= WRITEWINDOW) {
            if (!FlushWindow())
                break;
            window.clear();
            windowStart = position;
            offset = 0;
        }
        const int part = static_cast<int>(std::min<int64_t>(left, WRITEWINDOW - offset));
        const int inside = static_cast<int>(std::min<int64_t>(part, window.size() - offset));
        std::copy(bytes, bytes + inside, window.begin() + offset);
        window.insert(window.end(), bytes + inside, bytes + part);
        changed = true;
        position += part;
        bytes += part;
        left -= part;
    }
    return count - left;
}

int E3_FILESTREAM::Seek(int offset, seek_modes seekMode)
{
    const int64_t base = seekMode == e3_SEEK_CURRENT ? position
                         : seekMode == e3_SEEK_END   ? GetSize()
                                                     : 0;
    const int64_t place = base + offset;
    if (file < 0 || base < 0 || place < 0 || place > MAXFILE) {
        Error("E3_FILESTREAM::Seek reports error!");
        return -1;
    }
    ClearStatus();
    return position = static_cast<int>(place);
}

int E3_FILESTREAM::GetPos() { return position; }

int E3_FILESTREAM::GetSize()
{
    struct stat info;
    if (file < 0 || fstat(file, &info) || info.st_size > MAXFILE) {
        Error("File I/O error!");
        return -1;
    }
    const int64_t written = changed ? windowStart + int64_t(window.size()) : 0;
    return static_cast<int>(std::max<int64_t>(info.st_size, written));
}

bool E3_FILESTREAM::Truncate()
{
    if (file >= 0 && FlushWindow() && !ftruncate(file, position)) {
        window.clear();
        return true;
    }
    status = STATUS_NOTTRUNCATED;
    return false;
}

int E3_FILESTREAM::Flush()
{
    if (file >= 0)
        FlushWindow();
    return 0;
}

E3RESULT E3_FILESTREAM::GetFileTime(long& time)
{
    struct stat info;
    if (stat(e3Narrow(name.GetBuffer()).c_str(), &info))
        return E3_FAILED;
    time = info.st_mtime;
    return 1;
}
