#include "Files/QxFile.h"

#include "Base/QxErrorCode.h"
#include "Files/QxFileOSSpecific.h"
#include "Files/QxFileUtils.h"
#include "Text/QxEncoder.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <sys/stat.h>
#include <vector>

namespace QxCore
{
namespace
{

constexpr int BUFFER = 0x10000;

struct StreamCloser {
    void operator()(FILE* stream) const { fclose(stream); }
};
using Stream = std::unique_ptr<FILE, StreamCloser>;

String firstName(const Encoder& encoder)
{
    String names;
    encoder.getEncodings(names);
    return names.split(',');
}

bool isLineEnd(unsigned short unit) { return unit == '\r' || unit == '\n'; }

bool isHighSurrogate(unsigned short unit) { return (unit & 0xFC00) == 0xD800; }

bool isLowSurrogate(unsigned short unit) { return (unit & 0xFC00) == 0xDC00; }

// Clears the stream's error. The end of the file shows only when something tried to read past it.
int streamState(FILE* stream, int code)
{
    if (ferror(stream)) {
        clearerr(stream);
        return ERR_IO;
    }
    return feof(stream) ? static_cast<int>(ERR_ENDOFFILE) : code;
}

// Stdio loses data when reading follows writing, or the other way round, without a seek between.
void setDirection(FileData& file, bool writing)
{
    if (file.writing != writing)
        fseek(file.stream, 0, SEEK_CUR);
    file.writing = writing;
}

// Without a seek, which would drop the buffer and forget the end of the file. What is written but
// still in the buffer ends at the position.
int measure(FILE* stream, int& size)
{
    struct stat status;
    const long position = ftell(stream);
    if (position < 0 || fstat(fileno(stream), &status))
        return ERR_IO;
    const long end = std::max<long>(status.st_size, position);
    if (end > INT_MAX)
        return ERR_IO;
    size = static_cast<int>(end);
    return 0;
}

// Reads characters up to a count, or up to a line end, which is taken but not given. What is
// decoded begins where the reading does and grows until it is enough, since some encodings have
// states. Then the stream goes back to behind the last character that was used.
class CharacterReader
{
public:
    CharacterReader(FileData& file, bool translate) : file(file), translate(translate) {}

    void readLine(String& out) { read(INT_MAX, true, out); }
    void readCharacters(int count, String& out) { read(count, false, out); }

private:
    static constexpr int FIRSTBLOCK = 128, LARGESTFIRST = 0x100000;

    void read(int count, bool line, String& out)
    {
        const long start = ftell(file.stream);
        std::vector<char> bytes;
        for (int size = line ? FIRSTBLOCK : std::clamp(count, FIRSTBLOCK, LARGESTFIRST);;
             size *= 2) {
            const size_t before = bytes.size();
            bytes.resize(size);
            bytes.resize(before + fread(bytes.data() + before, 1, size - before, file.stream));
            const bool atEnd = bytes.size() < static_cast<size_t>(size);
            int used = static_cast<int>(bytes.size());
            String text;
            file.encoder->decode(bytes.data(), used, text);
            bool done = false;
            const int taken = take(text, atEnd, count, line, out, done);
            if (done) {
                String ignored;
                file.encoder->decode(bytes.data(), used, ignored, taken);
                fseek(file.stream, start + used, SEEK_SET); // also forgets the end of the file
            }
            if (done || atEnd)
                return;
            if (size > INT_MAX / 2)
                throw std::bad_alloc();
        }
    }

    // Answers how many units are used up.
    int take(const String& text, bool atEnd, int count, bool line, String& out, bool& done) const
    {
        const unsigned short* const units = text.units();
        const int length = text.length();
        std::vector<unsigned short> taken;
        int next = 0;
        while (next < length && !done) {
            const unsigned short unit = units[next];
            const bool ends = translate && isLineEnd(unit);
            // In files of 2-byte characters, half a pair is one of them.
            const bool wide = isHighSurrogate(unit) && file.encoder->unitWidth != 2;
            if ((ends || wide) && next + 1 == length && !atEnd)
                break; // what follows decides
            ++next;
            if (ends && next < length && isLineEnd(units[next]) && units[next] != unit)
                ++next;
            done = (ends && line) || --count == 0;
            if (ends && line)
                break;
            taken.push_back(ends ? '\n' : unit);
            if (wide && next < length && isLowSurrogate(units[next]))
                taken.push_back(units[next++]);
        }
        out.erase();
        out.add(taken.data(), static_cast<int>(taken.size()));
        return next;
    }

    FileData& file;
    const bool translate;
};

// Whether the text holds characters of several bytes and is all UTF-8. The last may be cut off.
bool isUtf8(const unsigned char* bytes, int length)
{
    constexpr int LASTSTART = 2040; // of a character that counts
    bool wide = false;
    for (int i = 0; i < length && i <= LASTSTART;) {
        const unsigned char lead = bytes[i++];
        if (lead < 0x80)
            continue;
        const int more = lead < 0xC0   ? 0
                         : lead < 0xE0 ? 1
                         : lead < 0xF0 ? 2
                         : lead < 0xF8 ? 3
                         : lead < 0xFC ? 4
                         : lead < 0xFE ? 5
                                       : 0;
        if (!more)
            return false;
        for (const int end = std::min(i + more, length); i < end; ++i) {
            if ((bytes[i] & 0xC0) != 0x80)
                return false;
        }
        wide = true;
    }
    return wide;
}

} // namespace

File::File(const FileSpec& spec) : data(new FileData)
{
    data->lineFeed = FileUtils::getSystemLF();
    data->encoder = Encoder::getDefault();
    data->error = FileOSSpecific::resolveAlias(spec.data, data->spec);
}

File::File(const File& other) : data(new FileData(*other.data)) { data->stream = nullptr; }

File& File::operator=(const File& other)
{
    if (this != &other) {
        if (data->stream)
            fclose(data->stream);
        *data = *other.data;
        data->stream = nullptr;
    }
    return *this;
}

File::~File()
{
    if (data->stream)
        fclose(data->stream);
    delete data;
}

int File::open(const String& mode, unsigned type, unsigned creator)
{
    const bool existed =
        !data->error && FileOSSpecific::getAttributes(data->spec, nullptr, nullptr);
    const char* how;
    bool writes = false;
    switch (mode[0]) {
    case 0:
    case 'r':
    case 'R':
        if (data->error)
            return data->error;
        how = "rb";
        break;
    case 'w':
    case 'W':
        how = "w+b";
        writes = true;
        break;
    case 'e':
    case 'E':
        how = existed ? "r+b" : "w+b";
        break;
    default:
        return data->error;
    }
    if (const int code = close())
        return code;
    if (const int code = FileOSSpecific::open(*data, how))
        return code;
    if ((type || creator) && !existed)
        FileOSSpecific::setTypeAndCreator(data->spec, type, creator);
    setvbuf(data->stream, nullptr, _IOFBF, BUFFER);
    data->error = 0;
    data->writing = false;
    if (!writes) {
        const String found = QxDetectEncoding(data->stream);
        if (!found.isEmpty() && data->encodingName.isEmpty()) {
            const Encoder* const encoder = Encoder::get(found.units());
            data->encoder = encoder ? encoder : Encoder::getDefault();
            if (encoder)
                data->encodingName = found;
        }
    }
    if (data->encodingName.isEmpty())
        data->encodingName = firstName(*data->encoder);
    return 0;
}

int File::close()
{
    FILE* const stream = data->stream;
    data->stream = nullptr;
    return stream && fclose(stream) ? ERR_IO : 0;
}

bool File::eof() const { return !data->stream || feof(data->stream); }

int File::tell() const { return data->stream ? static_cast<int>(ftell(data->stream)) : -1; }

int File::flush()
{
    if (!data->stream)
        return ERR_NOTOPEN;
    return fflush(data->stream) ? ERR_IO : 0;
}

int File::read(int count, String& out)
{
    out.erase();
    if (!data->stream)
        return ERR_NOTOPEN;
    setDirection(*data, false);
    int size;
    if (const int code = measure(data->stream, size))
        return code;
    const bool translate = data->encoder != Encoder::getBinary();
    const int left = std::max(size - tell(), 0);
    int code = 0;
    if (count < 0 || (left && count > left)) {
        std::vector<char> bytes(left);
        const size_t got = fread(bytes.data(), 1, bytes.size(), data->stream);
        code = out.decode(bytes.data(), static_cast<int>(got), data->encoder);
        if (translate)
            out.convertLF(String::LF_LF);
    } else if (count) {
        CharacterReader(*data, translate).readCharacters(count, out);
    }
    code = streamState(data->stream, code);
    return code == ERR_ENDOFFILE && !size ? 0 : code; // an empty file was read whole
}

int File::readln(String& out)
{
    out.erase();
    if (!data->stream)
        return ERR_NOTOPEN;
    setDirection(*data, false);
    CharacterReader(*data, true).readLine(out);
    return streamState(data->stream, 0);
}

int File::getContent(String& out, int maxSize)
{
    const bool wasClosed = !data->stream;
    if (wasClosed) {
        if (const int code = open("rb", 0, 0))
            return code;
    }
    int size;
    int code = getSize(size);
    if (!code && size > maxSize) {
        out.erase();
        code = ERR_IO;
    } else if (!code) {
        code = read(size, out);
    }
    const int closed = wasClosed ? close() : 0;
    return code ? code : closed;
}

int File::write(const String& text, bool convertLineFeeds)
{
    if (!data->stream)
        return ERR_NOTOPEN;
    setDirection(*data, true);
    String copy(text);
    if (convertLineFeeds && data->encoder != Encoder::getBinary())
        copy.convertLF(static_cast<String::CRLFEncoding>(data->lineFeed));
    const char* bytes;
    int length;
    if (const int code = copy.encode(bytes, length, data->encoder))
        return code;
    if (length && fwrite(bytes, length, 1, data->stream) != 1) {
        clearerr(data->stream);
        return ERR_IO;
    }
    return 0;
}

int File::seek(int offset, int mode)
{
    if (!data->stream)
        return ERR_NOTOPEN;
    int size;
    if (const int code = getSize(size))
        return code;
    const long from = mode <= 0 ? 0 : mode == 1 ? tell() : size;
    const long target = mode > 1 ? from - offset : from + offset;
    if (target < 0 || target > size || fseek(data->stream, target, SEEK_SET))
        return ERR_IO;
    return 0;
}

int File::getSize(int& size) const
{
    size = 0;
    if (data->error)
        return data->error;
    if (data->stream)
        return measure(data->stream, size);
    FileData other(*data);
    if (const int code = FileOSSpecific::open(other, "rb"))
        return code;
    return measure(Stream(other.stream).get(), size);
}

int File::setSize(int size)
{
    const int code = close();
    return code ? code : FileOSSpecific::setSize(data->spec, std::max(size, 0));
}

int File::copyTo(const FileSpec& target) const
{
    if (const int code = const_cast<File*>(this)->close())
        return code;
    FileData source(*data);
    if (const int code = FileOSSpecific::open(source, "rb"))
        return code;
    const Stream from(source.stream);
    const File copy(target);
    if (FileOSSpecific::isSameFile(source.spec, copy.data->spec))
        return 0; // opening it would empty it
    return FileOSSpecific::replace(copy.data->spec, from.get());
}

int File::execute()
{
    const int code = close();
    return code ? code : FileOSSpecific::run(data->spec);
}

int File::getLF() const { return data->lineFeed; }

void File::setLF(int mode) { data->lineFeed = mode; }

const String& File::getEncoding() const { return data->encodingName; }

void File::setEncoding(const String& name)
{
    const Encoder* const encoder = Encoder::get(name.units());
    data->encoder = encoder ? encoder : Encoder::getDefault();
    data->encodingName = encoder ? name : firstName(*data->encoder);
}

} // namespace QxCore

QxCore::String QxDetectEncoding(FILE* stream)
{
    constexpr int SAMPLE = 2048;
    struct Mark {
        const char* name;
        int length;
        unsigned char bytes[4];
    };
    static constexpr Mark MARKS[] = {
        {"UTF8", 3, {0xEF, 0xBB, 0xBF}},    {"UCS-2BE", 2, {0xFE, 0xFF}},
        {"UCS-4LE", 4, {0xFF, 0xFE, 0, 0}}, {"UCS-2LE", 2, {0xFF, 0xFE}},
        {"UCS-4BE", 4, {0, 0, 0xFE, 0xFF}},
    };
    const long start = ftell(stream);
    unsigned char bytes[SAMPLE];
    const int got = static_cast<int>(fread(bytes, 1, SAMPLE, stream));
    for (const Mark& mark : MARKS) {
        if (got >= mark.length && std::equal(mark.bytes, mark.bytes + mark.length, bytes)) {
            fseek(stream, start + mark.length, SEEK_SET);
            return mark.name;
        }
    }
    fseek(stream, start, SEEK_SET);
    if (got >= 2 && !bytes[0] && bytes[1])
        return "UCS-2BE";
    if (got >= 4 && bytes[0] && !bytes[1] && bytes[3])
        return "UCS-2LE";
    if (got >= 4 && !bytes[0] && !bytes[1])
        return "UCS-4BE";
    return QxCore::isUtf8(bytes, got) ? "UTF-8" : "";
}
