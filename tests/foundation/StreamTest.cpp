#include "ErrorLog.h"
#include "Streams.h"
#include "TempFolder.h"
#include "TestContext.h"

#include <csignal>
#include <gmock/gmock.h>
#include <numeric>
#include <sys/resource.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{

e3_PTR<e3_STREAM> OpenFile(const std::wstring& name, uint32_t mode)
{
    return e3_PTR<e3_STREAM>(e3_STREAM::CreateW(nullptr, name.c_str(), E3_STREAM_FILE | mode));
}

// An object that keeps one byte.
class Keeper : public e3_REFSOURCE
{
public:
    explicit Keeper(uint8_t value) : value(value) {}

    const char* GetInterfaceName() override { return "test_keeper"; }
    void DeleteThis() override { delete this; }
    int Count() const { return refcount; }

    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT*) override { return stream->Write(&value, 1); }
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT*) override
    {
        ++loads;
        return stream->Read(&value, 1);
    }

    uint8_t value;
    int loads = 0;
};

} // namespace

TEST(Stream, StoresNumbersInTheOrderOfItsMode)
{
    const auto write = [](E3_STREAM_BINARY_MODE mode) {
        const auto stream = NewMemoryStream();
        stream->SetBinaryMode(mode);
        stream->NewChunk(0x1001);
        stream->WriteLong(5);
        stream->CloseChunk();
        return Bytes(stream.get());
    };
    EXPECT_THAT(write(E3_BINARY_BIGENDIAN), ElementsAre(0x10, 0x01, 0, 0, 0, 10, 0, 0, 0, 5));
    EXPECT_THAT(write(E3_BINARY_LITTLEENDIAN), ElementsAre(0x01, 0x10, 10, 0, 0, 0, 5, 0, 0, 0));
}

TEST(Stream, ReversesElementsInPlace)
{
    char text[] = "abcdef";
    EXPECT_TRUE(e3_FlipBytes(text, 2, 3));
    EXPECT_STREQ(text, "cbafed");
    EXPECT_TRUE(e3_FlipBytes(text, -1, 3));
    EXPECT_STREQ(text, "cbafed");
    EXPECT_FALSE(e3_FlipBytes(nullptr, 1, 2));
}

TEST(Stream, ReadsBackElementsOfAnySize)
{
    for (const auto mode : {E3_BINARY_BIGENDIAN, E3_BINARY_LITTLEENDIAN})
        for (const int size : {1, 2, 3, 4, 8, 48}) {
            std::vector<uint8_t> data(size * 1000 + 1), back(data.size());
            std::iota(data.begin(), data.end(), 0);
            const auto stream = NewMemoryStream();
            stream->SetBinaryMode(mode);
            EXPECT_TRUE(stream->_WriteData(data.data() + 1, 1000, size)) << "from any address";
            EXPECT_EQ(Bytes(stream.get())[0], mode == E3_BINARY_BIGENDIAN ? size : 1);
            stream->Seek(0, e3_SEEK_START);
            EXPECT_TRUE(stream->_ReadData(back.data() + 1, 1000, size));
            EXPECT_EQ(back, data) << size << " bytes, mode " << mode;
        }
}

TEST(Stream, ReadersSkipWhatTheyDoNotKnow)
{
    const auto stream = NewMemoryStream();
    stream->NewChunk(1);
    for (uint16_t id : {2, 3, 4}) {
        stream->NewChunk(id);
        stream->WriteLong(id);
        stream->WriteLong(0);
        stream->CloseChunk();
    }
    stream->CloseChunk();
    stream->Seek(0, e3_SEEK_START);

    EXPECT_FALSE(stream->CanReadChunk()) << "no chunk is open";
    EXPECT_EQ(stream->GetCurrentChunkSize(), -1);
    int size = 0;
    stream->OpenChunk(&size);
    EXPECT_EQ(size, 3 * (6 + 8));
    std::vector<uint32_t> values;
    while (stream->CanReadChunk()) {
        if (stream->OpenChunk(nullptr) != 3)
            values.push_back(stream->ReadLong());
        stream->CloseChunk();
    }
    EXPECT_THAT(values, ElementsAre(2, 4));
    EXPECT_TRUE(stream->CloseChunk());
    EXPECT_TRUE(stream->IsEOF());
    EXPECT_FALSE(stream->CloseChunk());
}

// Wherever the damage is, what follows the chunk around it is still read.
TEST(Stream, ReadsOnBehindAChunkWithADamagedPart)
{
    for (const int payload : {0, 4})
        for (const int tail : {0, 3}) {
            const auto stream = NewMemoryStream();
            stream->NewChunk(1);
            stream->NewChunk(2);
            stream->NewChunk(3);
            stream->Write("abcd", payload);
            stream->CloseChunk();
            stream->Write("xyz", tail); // too little for another chunk
            stream->CloseChunk();
            stream->NewChunk(4);
            stream->WriteLong(5);
            stream->CloseChunk();
            stream->CloseChunk();
            if (!tail) {
                stream->Seek(6 + 6 + 2, e3_SEEK_START);
                stream->WriteLong(5);
            }
            stream->Seek(0, e3_SEEK_START);

            uint32_t value = 0;
            stream->OpenChunk(nullptr);
            while (stream->CanReadChunk()) {
                if (stream->OpenChunk(nullptr) == 4)
                    value = stream->ReadLong();
                while (stream->CanReadChunk()) {
                    stream->OpenChunk(nullptr);
                    stream->CloseChunk();
                }
                stream->CloseChunk();
            }
            EXPECT_EQ(value, 5u) << payload << " bytes and " << tail;
        }
}

// Nothing in a file may hold a reader in a loop or lead it outside the chunk.
TEST(Stream, EndsAtDamagedSizes)
{
    for (const uint32_t size : {0u, 5u, 6u, 0x7FFFFFFFu, 0xFFFFFFF0u, 0xFFFFFFFFu}) {
        const auto stream = NewMemoryStream();
        stream->NewChunk(1);
        stream->NewChunk(2);
        stream->WriteLong(7);
        stream->CloseChunk();
        stream->CloseChunk();
        stream->WriteLong(0xABCDEF); // belongs to somebody else
        stream->Seek(6 + 2, e3_SEEK_START);
        stream->WriteLong(size);
        stream->Seek(0, e3_SEEK_START);

        stream->OpenChunk(nullptr);
        int rounds = 0;
        while (stream->CanReadChunk() && ++rounds < 100) {
            int payload = 0;
            stream->OpenChunk(&payload);
            EXPECT_GE(payload, 0);
            EXPECT_LE(payload, 4);
            stream->CloseChunk();
        }
        EXPECT_LT(rounds, 100) << "size " << size;
        EXPECT_LE(stream->GetPos(), 16);
    }
}

TEST(Stream, LimitsTheMemoryThatItsCountsAskFor)
{
    const auto stream = NewMemoryStream();
    for (int chunk = 0; chunk < 2; ++chunk) {
        stream->NewChunk(1);
        stream->CloseChunk();
    }
    for (int reading = 0; reading < 2; ++reading) { // each anew
        stream->Seek(0, e3_SEEK_START);
        stream->OpenChunk(nullptr);
        EXPECT_FALSE(stream->Grant(0xFFFFFFFF, 0xFFFFFFFF));
        EXPECT_TRUE(stream->Grant(1 << 18, 4)) << "small files may ask for 1 MB";
        EXPECT_TRUE(stream->Grant(10 * 256, 1)) << "and for 256 times their size";
        stream->CloseChunk();
        stream->OpenChunk(nullptr);
        EXPECT_TRUE(stream->Grant(2 * 256, 1)) << "whose chunks share it";
        EXPECT_FALSE(stream->Grant(1, 1));
        EXPECT_TRUE(stream->Grant(0, 8));
        stream->CloseChunk();
    }
}

TEST(Stream, StopsWhenItsContextIsInterrupted)
{
    TestContext context; // outlives the stream
    const auto stream = NewMemoryStream();
    stream->NewChunk(1);
    stream->WriteLong(7);
    stream->CloseChunk();
    stream->Seek(0, e3_SEEK_START);
    context.AddRef();
    stream->SetContext(&context);
    stream->OpenChunk(nullptr);
    EXPECT_TRUE(stream->CanReadChunk());
    context.Interrupt(e3_INTERRUPT_CANCEL);
    EXPECT_FALSE(stream->CanReadChunk());
    EXPECT_FALSE(stream->CloseChunk());
}

TEST(Stream, StoresAnObjectOnceAndThenItsPlace)
{
    const e3_PTR<Keeper> a(new Keeper(7)), b(new Keeper(8));
    const auto stream = NewMemoryStream();
    EXPECT_EQ(stream->Get(nullptr), nullptr) << "there is no table yet";
    for (Keeper* object : {a.get(), b.get(), a.get()})
        EXPECT_EQ(stream->Put(object, nullptr, 0), 1);
    EXPECT_THAT(Bytes(stream.get()),
                ElementsAre(0xFF, 0xFF, 0xFF, 0xFF, 7, 0xFF, 0xFF, 0xFF, 0xFE, 8, 0, 0, 0, 1));

    a->value = 0;
    stream->Seek(0, e3_SEEK_START);
    for (Keeper* object : {a.get(), b.get(), a.get()})
        EXPECT_EQ(e3_PTR<e3_REFSOURCE>(stream->Get(nullptr)).get(), object);
    EXPECT_EQ(a->value, 7);
    EXPECT_EQ(a->loads, 1);
    EXPECT_EQ(stream->Get(nullptr), nullptr) << "nothing is left";

    TestContext stopped;
    stopped.Interrupt(e3_INTERRUPT_STOP);
    EXPECT_EQ(stream->Put(b.get(), &stopped, 1), -1);
    EXPECT_EQ(stream->GetSize(), 14);
}

TEST(Stream, LoadsItsObjectsAnewInEachReading)
{
    const e3_PTR<Keeper> object(new Keeper(7));
    const auto stream = NewMemoryStream();
    EXPECT_EQ(stream->Put(object.get(), nullptr, 1), 1);
    for (int reading = 1; reading <= 2; ++reading) {
        object->value = 0;
        stream->Seek(0, e3_SEEK_START);
        stream->OpenChunk(nullptr);
        EXPECT_EQ(e3_PTR<e3_REFSOURCE>(stream->Get(nullptr)).get(), object.get());
        stream->CloseChunk();
        EXPECT_EQ(object->value, 7);
    }
}

// Nothing can be made for an object whose class belongs to a missing module.
TEST(Stream, LeavesOutWhatItsTableDoesNotHold)
{
    const auto stream = NewMemoryStream();
    const e3_PTR<Keeper> object(new Keeper(7));
    const e3_PTR<e3_COLLECTION> table(e3_COLLECTION::Create());
    table->Insert(nullptr);
    stream->SetObjectTable(table.get());
    EXPECT_EQ(stream->Put(object.get(), nullptr, 0), 1);
    stream->Seek(0, e3_SEEK_START);
    stream->WriteLong(~0u);
    stream->Seek(0, e3_SEEK_START);
    EXPECT_EQ(stream->Get(nullptr), nullptr);
}

// An object that is there twice must not make the stream look through the table for each one.
TEST(Stream, StaysFastWithManyObjects)
{
    const auto stream = NewMemoryStream();
    const e3_PTR<e3_COLLECTION> table(e3_COLLECTION::Create());
    const e3_PTR<Keeper> twin(new Keeper(7));
    for (int i = 0; i < 2; ++i) {
        twin->AddRef();
        table->Insert(twin.get());
    }
    stream->SetObjectTable(table.get());
    for (int i = 0; i < 30000; ++i)
        ASSERT_EQ(stream->Put(e3_PTR<Keeper>(new Keeper(1)).get(), nullptr, 0), 1);
    EXPECT_EQ(table->count, 30002);
}

TEST(Stream, HoldsItsObjectsUntilTheLastUserOfTheTable)
{
    const e3_PTR<Keeper> object(new Keeper(7));
    auto writer = NewMemoryStream(), reader = NewMemoryStream();
    EXPECT_EQ(writer->Put(object.get(), nullptr, 0), 1);
    reader->SetObjectTable(writer->GetObjectTable());
    EXPECT_EQ(object->Count(), 2);
    writer.reset();
    EXPECT_EQ(object->Count(), 2);
    reader.reset();
    EXPECT_EQ(object->Count(), 1);
}

TEST(Stream, WritesLinesThatItReads)
{
    const auto stream = NewMemoryStream();
    stream->WriteLnA("a");
    stream->PrintA("%d%s", 1, "b");
    stream->WriteLnA("");
    EXPECT_THAT(Bytes(stream.get()), ElementsAre('a', 10, 13, '1', 'b', 10, 13));
    stream->Seek(0, e3_SEEK_START);
    char line[20];
    for (const char* expected : {"a", "1b"}) {
        stream->ReadLn(line, 20);
        EXPECT_STREQ(line, expected);
    }

    const auto wide = NewMemoryStream();
    wide->WriteLnW(L"\u20AC");
    EXPECT_EQ(wide->PrintW(L"%s", L"x"), 1);
    EXPECT_THAT(Bytes(wide.get()), ElementsAre(0x20, 0xAC, 0, 13, 0, 10, 0, 0, 0, 'x'));
}

TEST(Stream, ReadsLinesWithAnyEnds)
{
    const auto lines = [](const char* text) {
        const auto stream = e3_PTR<e3_STREAM>(new E3_MEMSTREAM(text, true));
        std::vector<std::string> found;
        char line[100];
        while (!stream->GetStatus() && !stream->IsEOF()) {
            stream->ReadLn(line, 100);
            found.push_back(line);
        }
        return found;
    };
    EXPECT_THAT(lines("a\r\n\r\nb"), ElementsAre("a", "", "b"));
    EXPECT_THAT(lines("a\n\n\nb\n"), testing::Contains("b"));

    const TempFolder folder;
    folder.Write("lines", "a\r\n\r\nb\n\n\nc");
    const auto file = OpenFile(folder.WideFile(L"lines"), E3_STREAM_READ);
    std::vector<std::string> found;
    while (!file->IsEOF()) {
        char line[100];
        file->ReadLn(line, 100);
        found.push_back(line);
    }
    EXPECT_THAT(found, ElementsAre("a", "", "b", "c"));
}

TEST(Stream, ReadsTheSameLinesWithAnyBuffer)
{
    const char text[] = "a line of 20 letters\r\nsecond\r\n";
    const TempFolder folder;
    folder.Write("lines", text);
    for (int size = 21; size < 40; ++size) {
        const auto memory = e3_PTR<e3_STREAM>(new E3_MEMSTREAM(text, true));
        const auto file = OpenFile(folder.WideFile(L"lines"), E3_STREAM_READ);
        for (e3_STREAM* stream : {memory.get(), file.get()}) {
            if (stream == file.get() && size < 27)
                continue; // the line doesn't fit
            std::vector<char> line(size);
            stream->ReadLn(line.data(), size);
            EXPECT_STREQ(line.data(), "a line of 20 letters");
            stream->ReadLn(line.data(), size);
            EXPECT_STREQ(line.data(), "second") << size;
        }
    }
}

TEST(MemoryStream, GrowsAndFillsShortReadsWithZeros)
{
    const auto stream = NewMemoryStream();
    const std::vector<char> data(70000, 'x');
    EXPECT_EQ(stream->Write(data.data(), 70000), 70000);
    EXPECT_EQ(stream->Seek(70001, e3_SEEK_START), -1);
    EXPECT_EQ(stream->GetPos(), 70000);
    EXPECT_EQ(stream->Seek(-4, e3_SEEK_END), 69996);
    char buffer[11] = "##########";
    EXPECT_EQ(stream->Read(buffer, 10), 4);
    EXPECT_EQ(std::string(buffer, 10), std::string("xxxx") + std::string(6, '\0'));
    EXPECT_EQ(stream->Write(buffer, -1), 0);
    stream->Seek(5, e3_SEEK_START);
    EXPECT_TRUE(stream->Truncate());
    EXPECT_EQ(stream->GetSize(), 5);
}

TEST(MemoryStream, NeverLeavesTheCallersBytes)
{
    char bytes[8] = {};
    const auto stream = e3_PTR<e3_STREAM>(e3_STREAM::CreateFromMemory(bytes, 4));
    EXPECT_EQ(stream->Write("abcdefgh", 8), 0);
    EXPECT_EQ(bytes[4], 0);
    EXPECT_EQ(stream->GetSize(), 4);
    const auto other = e3_PTR<e3_STREAM>(e3_STREAM::CreateFromMemory(bytes, 4));
    EXPECT_EQ(other->Write("abcd", 4), 4);
    EXPECT_EQ(other->GetSize(), 4);
    EXPECT_EQ(e3_STREAM::CreateFromMemory(nullptr, 4), nullptr);
}

// Later writes may find room again, and must not hide the hole.
TEST(MemoryStream, RemembersThatSomethingIsLost)
{
    char bytes[24];
    const e3_PTR<e3_STREAM> stream(e3_STREAM::CreateFromMemory(bytes, sizeof bytes));
    EXPECT_TRUE(stream->NewChunk(1));
    EXPECT_TRUE(stream->NewChunk(2));
    EXPECT_FALSE(stream->_WriteData("a text of 20 letters", 20, 1));
    EXPECT_FALSE(stream->CloseChunk());
    EXPECT_FALSE(stream->CloseChunk());
    EXPECT_FALSE(stream->Reset());
    EXPECT_EQ(stream->Seek(0, e3_SEEK_START), 0);
    EXPECT_NE(stream->GetStatus(), 0);
    const e3_PTR<Keeper> object(new Keeper(7));
    EXPECT_LT(stream->Put(object.get(), nullptr, 0), 0);
}

TEST(FileStream, WritesAndReadsAnywhereInTheFile)
{
    const TempFolder folder;
    const std::wstring name = folder.WideFile(L"\u00E9.bin");
    std::vector<uint32_t> numbers(100000);
    std::iota(numbers.begin(), numbers.end(), 0);
    {
        const auto file = OpenFile(name, E3_STREAM_WRITE);
        ASSERT_TRUE(file);
        file->NewChunk(7);
        EXPECT_TRUE(file->_WriteData(numbers.data(), 100000, 4));
        file->CloseChunk();
        EXPECT_EQ(file->GetPos(), 400006);
    }
    EXPECT_TRUE(std::filesystem::exists(folder.path / "\xC3\xA9.bin")) << "whatever the locale";
    const auto file = OpenFile(name, E3_STREAM_READ);
    int size;
    EXPECT_EQ(file->OpenChunk(&size), 7);
    EXPECT_EQ(size, 400000);
    std::vector<uint32_t> back(100000);
    EXPECT_TRUE(file->_ReadData(back.data(), 100000, 4));
    EXPECT_EQ(back, numbers);
    file->Seek(6 + 4 * 4711, e3_SEEK_START);
    EXPECT_EQ(file->ReadLong(), 4711u);

    const ErrorLog log;
    EXPECT_EQ(file->Write("x", 1), 0);
    EXPECT_EQ(file->GetStatus(), 254);
    EXPECT_THAT(log.texts, ElementsAre(HasSubstr("Error while writing to disk! File")));
}

TEST(FileStream, NamesTheFileItCannotOpen)
{
    const ErrorLog log;
    EXPECT_FALSE(OpenFile(L"/no/such/file", E3_STREAM_READ | E3_STREAM_SILENT));
    EXPECT_TRUE(log.texts.empty());
    EXPECT_FALSE(OpenFile(L"/no/such/file", E3_STREAM_READ));
    ASSERT_EQ(log.texts.size(), 1u);
    EXPECT_THAT(log.texts[0], HasSubstr("File open error"));
    EXPECT_THAT(log.texts[0], HasSubstr("/no/such/file"));
    EXPECT_FALSE(OpenFile(L"?", E3_STREAM_READ));
    EXPECT_FALSE(e3_PTR<e3_STREAM>(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_MEMORY)));
}

TEST(FileStream, DoesNotWaitForAPipe)
{
    const TempFolder folder;
    ASSERT_EQ(mkfifo(folder.File("pipe").c_str(), 0600), 0);
    const auto file = OpenFile(folder.WideFile(L"pipe"), E3_STREAM_READ);
    char byte = 1;
    EXPECT_EQ(file->Read(&byte, 1), 0);
}

TEST(FileStream, FailsEverythingAfterItIsClosed)
{
    const TempFolder folder;
    const ErrorLog log;
    const auto file = OpenFile(folder.WideFile(L"a"), E3_STREAM_WRITE);
    file->Write("abc", 3);
    file->_CLOSEFILE();
    EXPECT_EQ(folder.Read("a"), "abc");
    char buffer[4] = "###";
    EXPECT_EQ(file->Write("x", 1), 0);
    EXPECT_EQ(file->Read(buffer, 3), 0);
    file->Seek(0, e3_SEEK_START);
    file->Truncate();
    file->Flush();
    EXPECT_EQ(folder.Read("a"), "abc");
}

// A full disk must never look like a saved file.
TEST(FileStream, TellsWhenTheDiskIsFull)
{
    const ErrorLog log;
    const auto file = OpenFile(L"/dev/full", E3_STREAM_WRITE);
    ASSERT_TRUE(file);
    std::vector<char> data(1 << 20, 'x');
    file->Write(data.data(), static_cast<int>(data.size()));
    file->Flush();
    EXPECT_NE(file->GetStatus(), 0);
    EXPECT_THAT(log.texts, testing::Contains(HasSubstr("Disk Overflow")));
}

// The sizes of chunks are completed where the disk still has room, and that must not hide the loss.
TEST(FileStream, RemembersThatSomethingIsLost)
{
    const TempFolder folder;
    const ErrorLog log;
    const auto file = OpenFile(folder.WideFile(L"a"), E3_STREAM_WRITE);
    rlimit previous;
    getrlimit(RLIMIT_FSIZE, &previous);
    const rlimit small{1 << 20, previous.rlim_max};
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    file->NewChunk(1);
    const std::vector<char> data(1 << 19, 'x');
    for (int i = 0; i < 6; ++i)
        file->Write(data.data(), static_cast<int>(data.size()));
    file->CloseChunk();
    file->Flush();
    setrlimit(RLIMIT_FSIZE, &previous);
    signal(SIGXFSZ, handler);
    EXPECT_NE(file->GetStatus(), 0);
    EXPECT_EQ(log.texts.size(), 1u) << "and tells it once";
}

// Positions are ints, and must not wrap.
TEST(FileStream, EndsBeforeTwoGigabytes)
{
    const TempFolder folder;
    const ErrorLog log;
    folder.Write("a", "");
    std::filesystem::resize_file(folder.path / "a", 3'000'000'000);
    const auto file = OpenFile(folder.WideFile(L"a"), E3_STREAM_READ);
    EXPECT_EQ(file->GetSize(), -1);
    constexpr int last = std::numeric_limits<int>::max();
    EXPECT_EQ(file->Seek(last - 2, e3_SEEK_START), last - 2);
    char buffer[10];
    EXPECT_EQ(file->Read(buffer, 10), 2);
    EXPECT_EQ(file->GetPos(), last);
    EXPECT_NE(file->GetStatus(), 0);
    EXPECT_EQ(file->Seek(1, e3_SEEK_CURRENT), -1);
}

TEST(FileStream, TellsOnlyWholeNames)
{
    const TempFolder folder;
    const auto file = OpenFile(folder.WideFile(L"name"), E3_STREAM_WRITE);
    wchar_t wide[E3_MAXPATH];
    char narrow[E3_MAXPATH];
    EXPECT_TRUE(file->GetFileNameW(wide, E3_MAXPATH));
    EXPECT_EQ(wide, folder.WideFile(L"name"));
    EXPECT_TRUE(file->GetFileNameA(narrow, E3_MAXPATH));
    EXPECT_EQ(narrow, folder.File("name"));
    EXPECT_FALSE(file->GetFileNameW(wide, 8)) << "a cut name is the name of another file";
    EXPECT_STREQ(wide, L"");
    EXPECT_FALSE(file->GetFileNameA(narrow, 8));
    EXPECT_STREQ(narrow, "");
    EXPECT_FALSE(NewMemoryStream()->GetFileNameW(wide, E3_MAXPATH));
}

TEST(FileCopy, IsTrueOnlyWhenEverythingArrived)
{
    const TempFolder folder;
    const ErrorLog log;
    folder.Write("a", std::string(100000, 'a'));
    EXPECT_TRUE(e3CopyFile(folder.WideFile(L"a").c_str(), folder.WideFile(L"b").c_str()));
    EXPECT_EQ(folder.Read("b"), folder.Read("a"));
    EXPECT_FALSE(e3CopyFile(folder.WideFile(L"a").c_str(), L"/dev/full"));
    EXPECT_FALSE(e3CopyFile(folder.WideFile(L"missing").c_str(), folder.WideFile(L"b").c_str()));
    EXPECT_EQ(folder.Read("b").size(), 100000u) << "the target of a copy from nothing stays";
    e3CopyFile(folder.WideFile(L"a").c_str(), folder.WideFile(L"a").c_str());
    EXPECT_EQ(folder.Read("a").size(), 100000u);

    const auto source = NewMemoryStream(), target = NewMemoryStream();
    source->Write("abcdef", 6);
    EXPECT_EQ(source->CopyTo(target.get(), 2, -1), 4);
    EXPECT_EQ(target->GetSize(), 4);
    EXPECT_EQ(source->GetPos(), 6);
}
