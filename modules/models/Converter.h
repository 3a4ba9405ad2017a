// The program that knows Assimp, at work on one model. It may crash, hang or ask for all memory
// over a damaged file; then there is only a message.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <sys/types.h>
#include <vector>

class e3_CONTEXT;
class e3_STREAM;

// Closes a file of the system.
class SYSTEMFILE
{
public:
    explicit SYSTEMFILE(int handle = -1) : handle(handle) {}
    SYSTEMFILE(const SYSTEMFILE&) = delete;
    ~SYSTEMFILE() { Close(); }

    void Close();
    operator int() const { return handle; }
    int& operator*() { return handle; }

private:
    int handle;
};

class CONVERTER
{
public:
    CONVERTER();
    CONVERTER(const CONVERTER&) = delete;
    ~CONVERTER(); // the program ends at the latest now, and the result with it

    int GetInput() const { return input; } // where to write what the program shall read
    bool CopyInput(e3_STREAM* stream, e3_CONTEXT* context); // all bytes of the stream

    // Waits for the result. The work is "read" or "write". The context (may be null) hears of the
    // progress. It and the stream can stop the work.
    bool Run(const char* work, const std::string& name, const std::string& folder,
             e3_STREAM* stream, e3_CONTEXT* context);

    std::span<const char> GetResult() const { return result; }
    bool IsStopped() const { return isStopped; } // by the host, which knows why there is no result
    const char* GetError() const { return error; }

private:
    bool Start(const char* work, const std::string& name, const std::string& folder, uint64_t size);
    bool Wait(e3_STREAM* stream, e3_CONTEXT* context, double seconds);
    bool TakeResult();
    bool AskHost(e3_STREAM* stream, e3_CONTEXT* context);

    SYSTEMFILE input, output, progress;
    pid_t process = 0;
    bool isRunning = false; // surely: otherwise its number may be another process's by now
    bool isSaving = false;
    bool isStopped = false;
    const char* error = "";
    std::span<const char> result;
};
