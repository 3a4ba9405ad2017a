#include "Converter.h"

#include "GCore.h"
#include "Protocol.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace
{

constexpr const char* PROGRAM = "model_converter"; // beside this module
constexpr int ASKEACH = 20;                        // milliseconds
constexpr int BLOCKSIZE = 1 << 20;
constexpr const char* NORESOURCES = "the system has no resources for it";

// A damaged file may claim anything.
constexpr uint64_t MEMORYMEGABYTES = 1024;
constexpr double SECONDS = 60, SECONDSPERMEGABYTE = 2;

std::string ProgramPath()
{
    Dl_info module = {};
    dladdr(reinterpret_cast<void*>(&ProgramPath), &module);
    const std::string path = module.dli_fname ? module.dli_fname : "";
    return path.substr(0, path.rfind('/') + 1) + PROGRAM;
}

// The numbers of the program's own files must be free while it gets them.
int MoveUp(int file)
{
    constexpr int FREE = 10;
    const int moved = file < 0 ? -1 : fcntl(file, F_DUPFD_CLOEXEC, FREE);
    if (file >= 0)
        close(file);
    return moved;
}

int MemoryFile() { return MoveUp(memfd_create("model", MFD_CLOEXEC | MFD_ALLOW_SEALING)); }

// New memory is slow to touch, page by page, and the program only lives for one model. In huge
// pages it is done in a third of the time.
std::vector<char*> GetEnvironment()
{
    static char memory[] = "GLIBC_TUNABLES=glibc.malloc.hugetlb=1:glibc.malloc.top_pad=67108864";
    std::vector<char*> variables = {memory};
    for (char** variable = environ; variable && *variable; ++variable) // null after clearenv()
        if (strncmp(*variable, memory, strlen("GLIBC_TUNABLES=")))
            variables.push_back(*variable);
    variables.push_back(nullptr);
    return variables;
}

} // namespace

void SYSTEMFILE::Close()
{
    if (handle >= 0)
        close(handle);
    handle = -1;
}

CONVERTER::CONVERTER() : input(MemoryFile()), output(MemoryFile()) {}

CONVERTER::~CONVERTER()
{
    if (!result.empty())
        munmap(const_cast<char*>(result.data()), result.size());
    if (isRunning)
        kill(process, SIGKILL);
    if (process)
        while (waitpid(process, nullptr, 0) < 0 && errno == EINTR)
            ;
}

bool CONVERTER::CopyInput(e3_STREAM* stream, e3_CONTEXT* context)
{
    const int size = stream->GetSize();
    if (size < 0) {
        error = "it can't be read, or is larger than 2 GB";
        return false;
    }
    std::vector<char> block(std::min(size, BLOCKSIZE));
    stream->Seek(0, e3_SEEK_START);
    for (int done = 0; done < size;) {
        const int count = std::min(size - done, BLOCKSIZE);
        if (stream->Read(block.data(), count) != count) {
            error = "it can't be read to its end";
            return false;
        }
        if (write(input, block.data(), count) != count) {
            error = NORESOURCES;
            return false;
        }
        if (context && context->interruptFlags) {
            isStopped = true;
            return false;
        }
        done += count;
    }
    return true;
}

bool CONVERTER::Run(const char* work, const std::string& name, const std::string& folder,
                    e3_STREAM* stream, e3_CONTEXT* context)
{
    struct stat status = {};
    if (fstat(input, &status) || output < 0) {
        error = NORESOURCES;
        return false;
    }
    isSaving = !strcmp(work, "write");
    return Start(work, name, folder, status.st_size) &&
           Wait(stream, context, SECONDS + SECONDSPERMEGABYTE * double(status.st_size >> 20)) &&
           TakeResult();
}

bool CONVERTER::Start(const char* work, const std::string& name, const std::string& folder,
                      uint64_t size)
{
    const std::string path = ProgramPath();
    char start[3] = {};
    const bool isPacked = pread(input, start, 2, 0) == 2 && // an archive, or FBX
                          (!strcmp(start, "PK") || !strcmp(start, "Ka"));
    const uint64_t perByte = isPacked ? CONVERTER_MEMORYPERPACKEDBYTE : CONVERTER_MEMORYPERBYTE;
    const std::string megabytes = std::to_string(MEMORYMEGABYTES + (perByte * size >> 20));
    const char* const arguments[] = {path.c_str(),      work,   name.c_str(), folder.c_str(),
                                     megabytes.c_str(), nullptr};

    int ends[2] = {-1, -1};
    if (pipe2(ends, O_CLOEXEC)) {
        error = NORESOURCES;
        return false;
    }
    *progress = MoveUp(ends[0]);
    const SYSTEMFILE report(MoveUp(ends[1]));
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, input, CONVERTER_INPUT);
    posix_spawn_file_actions_adddup2(&files, output, CONVERTER_OUTPUT);
    posix_spawn_file_actions_adddup2(&files, report, CONVERTER_PROGRESS);
    posix_spawn_file_actions_addclosefrom_np(&files, CONVERTER_PROGRESS + 1);
    isRunning = !posix_spawn(&process, path.c_str(), &files, nullptr,
                             const_cast<char* const*>(arguments), GetEnvironment().data());
    posix_spawn_file_actions_destroy(&files);
    if (!isRunning) {
        process = 0;
        error = "the program that reads models can't be started";
    }
    return isRunning;
}

// Hosts stop a load or a save through the context, or when their stream is asked for nothing. One
// that a model is saved to may not be able to read.
bool CONVERTER::AskHost(e3_STREAM* stream, e3_CONTEXT* context)
{
    char nothing = 0;
    isSaving ? stream->Write(&nothing, 0) : stream->Read(&nothing, 0);
    if (context)
        context->Interrupt(0);
    isStopped = stream->GetStatus() || (context && context->interruptFlags);
    return !isStopped;
}

// Until the program says that it is done. When it ends before, its end of the pipe closes.
bool CONVERTER::Wait(e3_STREAM* stream, e3_CONTEXT* context, double seconds)
{
    using CLOCK = std::chrono::steady_clock;
    const auto end = CLOCK::now() + std::chrono::duration<double>(seconds);
    auto next = CLOCK::now() + std::chrono::milliseconds(ASKEACH);
    while (true) {
        pollfd wait = {progress, POLLIN, 0};
        if (poll(&wait, 1, ASKEACH) > 0) {
            uint8_t percent = 0;
            const ssize_t count = read(progress, &percent, 1);
            if (count == 0) {
                isRunning = false;
                siginfo_t status = {};
                waitid(P_PID, process, &status, WEXITED | WNOWAIT);
                error = status.si_code == CLD_KILLED && status.si_status == SIGKILL
                            ? "it needs too much memory" // the system's way when memory is short
                            : "it is damaged";
                return false;
            }
            if (count == 1 && percent == CONVERTER_DONE) {
                isRunning = false;
                return true;
            }
            if (count == 1 && context)
                context->SetProgress(percent, 100, 0);
        }
        const auto now = CLOCK::now();
        if (now < next)
            continue;
        next = now + std::chrono::milliseconds(ASKEACH);
        if (!AskHost(stream, context))
            return false;
        if (now > end) {
            error = "it takes too long";
            return false;
        }
    }
}

// From here on nobody can change the result, whatever still runs.
bool CONVERTER::TakeResult()
{
    struct stat status = {};
    if (fcntl(output, F_ADD_SEALS, F_SEAL_WRITE | F_SEAL_SHRINK | F_SEAL_GROW) ||
        fstat(output, &status) || !status.st_size) {
        error = "it is damaged";
        return false;
    }
    void* const memory =
        mmap(nullptr, status.st_size, PROT_READ, MAP_PRIVATE | MAP_POPULATE, output, 0);
    if (memory == MAP_FAILED) {
        error = NORESOURCES;
        return false;
    }
    result = {static_cast<const char*>(memory), size_t(status.st_size)};
    return true;
}
