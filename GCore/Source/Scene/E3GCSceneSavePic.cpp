// Textures as files, for the modules whose formats refer to pictures: which pictures the materials
// use, which file each of them gets, and the writing.
#include "common/FileReplacement.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCFileStream.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCMemory.h"
#include "Foundation/E3GCPlatform.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCExport.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <bit>
#include <cwctype>
#include <filesystem>
#include <map>
#include <new>
#include <optional>
#include <unistd.h>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace
{

constexpr int LARGESTSIZE = 1024; // of pictures whose sizes become powers of two

struct CACHEDNAME {
    std::wstring path;
    std::wstring name;
};

// By the names of the source images in lower case. None while no cache is open.
std::optional<std::map<std::wstring, CACHEDNAME>> g_pictures_cache;

std::wstring Lower(std::wstring text)
{
    std::transform(text.begin(), text.end(), text.begin(), towlower);
    return text;
}

std::wstring Text(const wchar_t* text) { return text ? text : L""; }

// Names come from other platforms, too.
std::wstring FileName(const std::wstring& path)
{
    return path.substr(path.find_last_of(L"/\\") + 1);
}

const CACHEDNAME* FindCachedName(const std::wstring& source)
{
    if (!g_pictures_cache)
        return nullptr;
    const auto place = g_pictures_cache->find(Lower(source));
    return place == g_pictures_cache->end() ? nullptr : &place->second;
}

std::vector<char> ReadAll(e3_STREAM& stream)
{
    std::vector<char> bytes(std::max(stream.GetSize(), 0));
    stream.Seek(0, e3_SEEK_START);
    bytes.resize(std::max(stream.Read(bytes.data(), int(bytes.size())), 0));
    return bytes;
}

e3_PTR<e3_STREAM> OpenFile(const wchar_t* path)
{
    return e3_PTR<e3_STREAM>(
        e3_STREAM::CreateW(nullptr, path, E3_STREAM_FILE | E3_STREAM_READ | E3_STREAM_SILENT));
}

// Whether a file has these bytes; null: nobody knows them.
bool Holds(const std::wstring& path, e3_STREAM* bytes)
{
    const e3_PTR<e3_STREAM> file = OpenFile(path.c_str());
    return bytes && file && file->GetSize() == bytes->GetSize() &&
           ReadAll(*file) == ReadAll(*bytes);
}

bool HasFormat(const e3_SAVE_PICTURES& request, const e3_GUID& format)
{
    const e3_GUID* const end = request.linkFormats + request.linkCount;
    return !format.IsNull() && std::find(request.linkFormats, end, format) != end;
}

const std::vector<std::wstring>& Extensions(const e3_GUID& format)
{
    static const std::vector<std::wstring> none;
    const FILETYPE* const type = GetFileINFO(&format, 0);
    return type && !type->extList.empty() && !type->extList[0].empty() ? type->extList : none;
}

// With a slash at the end, or empty.
std::wstring OutputFolder(const e3_SAVE_PICTURES& request)
{
    const std::wstring output = Text(request.output);
    if (request.flags & SPF_OUTPUTISFILE)
        return output.substr(0, output.rfind('/') + 1);
    return output.empty() || output.back() == '/' ? output : output + L'/';
}

// A pattern that gives this text.
std::wstring Literal(std::wstring text)
{
    for (size_t i = 0; (i = text.find('%', i)) != std::wstring::npos; i += 2)
        text.insert(i, 1, '%');
    return text;
}

// Puts a number in the place of the pattern's "%d", which may have a width. A pattern without one
// takes the number in front of its extension, or it would give the same name for ever.
std::wstring Numbered(const std::wstring& pattern, int number)
{
    constexpr size_t WIDEST = 9;
    std::wstring name, digits = std::to_wstring(number);
    bool isNumbered = false;
    for (size_t i = 0; i < pattern.size(); ++i) {
        const size_t end = pattern.find_first_not_of(L"0123456789", i + 1);
        if (pattern[i] != '%' || end == std::wstring::npos) {
            name += pattern[i];
        } else if (pattern[end] == '%') {
            name += '%';
            i = end;
        } else if (!isNumbered && (pattern[end] == 'd' || pattern[end] == 'i')) {
            const size_t width = std::min<size_t>(wcstoul(&pattern[i + 1], nullptr, 10), WIDEST);
            if (digits.size() < width)
                digits.insert(0, width - digits.size(), pattern[i + 1] == '0' ? '0' : ' ');
            name += digits;
            isNumbered = true;
            i = end;
        } else {
            name += '%';
        }
    }
    if (!isNumbered && number)
        name.insert(std::min(name.rfind('.'), name.size()), digits);
    return name;
}

// One call of StdSavePictures. All texts of its records are wide until Finish.
class PICTURESAVER
{
public:
    PICTURESAVER(e3_SAVE_PICTURES& request, e3_CONTEXT* context);

    bool Run();    // false: out of memory
    void Finish(); // narrow texts, where the request wants them

    void Refer(int kind);                       // fills the records' relativePath and reference
    void AddPrefix(const std::wstring& prefix); // to the names that modules write

private:
    bool NameAll();
    e3_SAVED_PICTURE* Name(TPicture* picture);
    void NameLinked(e3_SAVED_PICTURE& record, const TPicture* picture);
    void NameTemporary(e3_SAVED_PICTURE& record);
    void NameNew(e3_SAVED_PICTURE& record, const TPicture* picture);
    std::wstring SourceCandidate(const TPicture* picture, const e3_GUID& format, int attempt) const;
    std::wstring PatternCandidate(const e3_GUID& format) const;
    void SetNames(e3_SAVED_PICTURE& record, const std::wstring& path, const std::wstring& name);
    bool IsFree(const std::wstring& path, const TPicture* picture);
    void WriteAll();
    void Write(const e3_SAVED_PICTURE& record);
    e3_PTR<e3_STREAM> Encode(const e3_SAVED_PICTURE& record);
    const wchar_t* Keep(const std::wstring& text) { return request.arena->NewStrW(text.c_str()); }

    e3_SAVE_PICTURES& request;
    e3_CONTEXT* const context;
    const std::wstring folder;
    e3_SAVED_PICTURE* first = nullptr;
    int candidates = 0; // of all pictures

    // Whose file is which, in lower case. The images that the pictures came from are theirs too, so
    // that none is overwritten with another one.
    std::unordered_map<std::wstring, const TPicture*> owners;
};

PICTURESAVER::PICTURESAVER(e3_SAVE_PICTURES& request, e3_CONTEXT* context)
    : request(request), context(context), folder(OutputFolder(request))
{
    for (TPicture* picture : e3Each<TPicture>(request.pictures)) {
        picture->saveRecord = nullptr; // of an earlier call, whose arena may have gone
        if (picture->sourceName.Length())
            owners.try_emplace(Lower(picture->sourceName.GetBuffer()), picture);
    }
}

bool PICTURESAVER::Run()
{
    constexpr int STATUS = 0;
    wchar_t status[256] = L"";
    context->GetStatusText(STATUS, status, std::size(status));
    ++context->progressSuspended; // that of the encoders
    const bool isNamed = NameAll();
    WriteAll();
    --context->progressSuspended;
    context->SetStatusText(STATUS, L"%s", status);
    return isNamed;
}

// --- Names

// An interrupted call leaves no records.
bool PICTURESAVER::NameAll()
{
    e3_SAVED_PICTURE* last = nullptr;
    for (TPicture* picture : e3Each<TPicture>(request.pictures)) {
        e3_SAVED_PICTURE* const record = context->interruptFlags ? nullptr : Name(picture);
        if (!record) {
            first = nullptr;
            for (TPicture* named : e3Each<TPicture>(request.pictures))
                named->saveRecord = nullptr;
            return context->interruptFlags;
        }
        (last ? last->next : first) = record;
        last = picture->saveRecord = record;
    }
    if (first)
        request.records = first;
    return true;
}

e3_SAVED_PICTURE* PICTURESAVER::Name(TPicture* picture)
{
    void* const memory = request.arena->GetMemZ(sizeof(e3_SAVED_PICTURE));
    if (!memory)
        return nullptr;
    auto* const record = new (memory) e3_SAVED_PICTURE;
    record->picture = picture;
    record->format = HasFormat(request, picture->format) ? picture->format : request.format;
    const bool isLinked = picture->sourceName.Length() && !(request.flags & SPF_CONVERTALL) &&
                          HasFormat(request, picture->format);
    if (isLinked)
        NameLinked(*record, picture);
    else if (request.flags & SPF_TEMPFILES)
        NameTemporary(*record);
    else
        NameNew(*record, picture);
    return record;
}

void PICTURESAVER::SetNames(e3_SAVED_PICTURE& record, const std::wstring& path,
                            const std::wstring& name)
{
    record.path.wide = Keep(path);
    record.name.wide = Keep(name);
}

void PICTURESAVER::NameLinked(e3_SAVED_PICTURE& record, const TPicture* picture)
{
    const std::wstring path = picture->sourceName.GetBuffer();
    record.recordFlags = SPR_LINKED;
    record.existed = true;
    SetNames(record, path, FileName(path).empty() ? path : FileName(path));
}

void PICTURESAVER::NameTemporary(e3_SAVED_PICTURE& record)
{
    std::error_code error;
    std::string path = std::filesystem::temp_directory_path(error) / "e3d-XXXXXX";
    const int file = mkstemp(path.data());
    if (file < 0)
        return;
    close(file);
    const std::wstring wide = e3Wide(path.c_str());
    SetNames(record, wide, FileName(wide));
    record.temporary = true;
}

void PICTURESAVER::NameNew(e3_SAVED_PICTURE& record, const TPicture* picture)
{
    const std::wstring source = Text(picture->sourceName.GetBuffer());
    if (const CACHEDNAME* const cached = FindCachedName(source)) {
        SetNames(record, cached->path, cached->name);
        return;
    }
    const bool needsNew =
        request.flags & SPF_NEWNAMEIFEXISTS && !(request.flags & SPF_KEEPEXISTING);
    const bool comparesBytes = request.waiting && !(request.flags & SPF_KEEPEXISTING);
    e3_PTR<e3_STREAM> bytes;
    for (int attempt = 0;; ++attempt, ++candidates) {
        std::wstring name = SourceCandidate(picture, record.format, attempt);
        if (name.empty())
            name = PatternCandidate(record.format);
        const std::wstring path = e3AbsoluteName(folder.c_str(), name.c_str());
        record.existed = e3IsFileExist(path.c_str());
        if (record.existed && comparesBytes && !bytes)
            bytes = Encode(record);
        const bool isOthers = record.existed && comparesBytes && !Holds(path, bytes);
        if ((record.existed && needsNew) || isOthers || !IsFree(path, picture))
            continue;
        ++candidates;
        if (g_pictures_cache && !source.empty())
            g_pictures_cache->try_emplace(Lower(source), path, name);
        SetNames(record, path, name);
        return;
    }
}

bool PICTURESAVER::IsFree(const std::wstring& path, const TPicture* picture)
{
    return owners.try_emplace(Lower(path), picture).first->second == picture;
}

// The name of the source file, numbered from the second attempt on. Empty when there is none.
std::wstring PICTURESAVER::SourceCandidate(const TPicture* picture, const e3_GUID& format,
                                           int attempt) const
{
    constexpr size_t LONGEST = 200, SHORT = 8; // room for the number and the extension
    const std::wstring source = Text(picture->sourceName.GetBuffer());
    const auto& extensions = Extensions(format);
    const size_t start = source.find_last_of(L"/\\");
    if (!(request.flags & SPF_SOURCENAMES) || start == std::wstring::npos ||
        (!request.altExtension && extensions.empty()))
        return {};
    const std::wstring file = source.substr(start + 1);
    const size_t dot = file.rfind('.');
    if (!dot || dot == std::wstring::npos)
        return {};
    const std::wstring number = attempt ? std::to_wstring(attempt) : L"";
    const size_t room =
        request.flags & SPF_SHORTNAMES ? SHORT - std::min<size_t>(number.size(), 3) : LONGEST;
    return file.substr(0, std::min(dot, room)) + number + L'.' +
           (request.altExtension ? request.altExtension : extensions[0]);
}

std::wstring PICTURESAVER::PatternCandidate(const e3_GUID& format) const
{
    std::wstring pattern = Text(request.pattern);
    const auto& extensions = Extensions(format);
    const size_t dot = pattern.rfind('.');
    if (!request.altExtension && !extensions.empty() && dot != std::wstring::npos) {
        const std::wstring extension = Lower(pattern.substr(dot + 1));
        const auto isEqual = [&](const std::wstring& other) { return Lower(other) == extension; };
        if (std::none_of(extensions.begin(), extensions.end(), isEqual))
            pattern = pattern.substr(0, dot + 1) + Literal(extensions[0]);
    }
    return Numbered(pattern, candidates);
}

// --- Writing

void PICTURESAVER::WriteAll()
{
    const bool keepsExisting = request.flags & SPF_KEEPEXISTING || request.waiting;
    if (request.flags & SPF_NAMESONLY)
        return;
    for (const e3_SAVED_PICTURE* record = first; record && !context->interruptFlags;
         record = record->next)
        if (record->path.wide && !(record->recordFlags & SPR_LINKED) &&
            !(keepsExisting && record->existed))
            Write(*record);
}

void PICTURESAVER::Write(const e3_SAVED_PICTURE& record)
{
    context->SetStatusText(0, L"Saving: %s", record.path.wide);
    const e3_PTR<e3_STREAM> bytes = Encode(record);
    const wchar_t* const source = bytes ? bytes->_GetFileName() : nullptr;
    if (source && !wcscmp(source, record.path.wide))
        return; // it is there
    const auto writeTo = [&](const std::wstring& path) {
        const e3_PTR<E3_FILESTREAM> file(
            new E3_FILESTREAM(path.c_str(), E3_STREAM_FILE | E3_STREAM_WRITE | E3_STREAM_REPLACE));
        return bytes && !file->GetStatus() &&
               bytes->CopyTo(file.get(), 0, -1) == bytes->GetSize() && file->Commit();
    };
    if (!request.waiting) {
        writeTo(record.path.wide);
    } else if (static_cast<TPicture*>(record.picture)->header) {
        FileReplacement& file = request.waiting->emplace_back(e3Narrow(record.path.wide));
        if (!writeTo(e3Wide(file.GetPath().c_str())))
            file.GiveUp();
    }
}

// The file of a picture. The encoded bytes that it came from are better than those of an encoder.
e3_PTR<e3_STREAM> PICTURESAVER::Encode(const e3_SAVED_PICTURE& record)
{
    auto* const picture = static_cast<TPicture*>(record.picture);
    const auto fit = [this](int size) {
        if (request.flags & SPF_POW2)
            size = GetPowSize(size, LARGESTSIZE);
        return request.maxSize > 0 ? std::min(size, request.maxSize) : size;
    };
    const int width = fit(picture->width), height = fit(picture->height);
    const bool isResized = width != picture->width || height != picture->height;
    if (!isResized && record.format == picture->format)
        if (e3_PTR<e3_STREAM> source = picture->OpenSource())
            return source;
    const e3_PTR<TPicture> resized(isResized ? picture->Rescale(width, height, 1, nullptr)
                                             : nullptr);
    TPicture* const shown = isResized ? resized.get() : picture;
    const e3_PTR<e3_STREAM> made(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_OWNMEMORY));
    const bool isMade = shown && made &&
                        shown->SaveEx(made, &record.format, context, request.quality) &&
                        !made->GetStatus();
    return isMade ? made : nullptr;
}

// --- What modules read

void PICTURESAVER::Refer(int kind)
{
    enum { REFER_RELATIVE, REFER_PATH, REFER_NAME };
    for (e3_SAVED_PICTURE* record = first; record; record = record->next) {
        wchar_t relative[E3_MAXPATH] = L"";
        const bool isRelative =
            record->path.wide && e3GetRelativePath(folder.c_str(), record->path.wide, relative);
        record->relativePath.wide = isRelative ? Keep(relative) : record->name.wide;
        if (kind == REFER_RELATIVE)
            record->reference = record->relativePath;
        else if (kind == REFER_PATH)
            record->reference = record->path;
        else if (kind == REFER_NAME)
            record->reference = record->name;
    }
}

void PICTURESAVER::AddPrefix(const std::wstring& prefix)
{
    for (e3_SAVED_PICTURE* record = first; record; record = record->next)
        for (e3_SAVEDTEXT* text : {&record->name, &record->reference})
            if (text->wide)
                text->wide = Keep(prefix + text->wide);
}

void PICTURESAVER::Finish()
{
    if (request.flags & SPF_WIDE)
        return;
    for (e3_SAVED_PICTURE* record = first; record; record = record->next) {
        for (e3_SAVEDTEXT* text :
             {&record->path, &record->name, &record->relativePath, &record->reference})
            text->narrow = request.arena->NewStrA(e3Narrow(text->wide).c_str());
        record->recordFlags |= SPR_NARROW;
    }
}

// --- The user's settings for the textures of a format

class TEXTURESETTINGS
{
public:
    TEXTURESETTINGS(e3_CONTEXT* context, const e3_GUID* root) : context(context), root(root) {}

    uint32_t Number(const char* name, uint32_t value = 0) const
    {
        return context->GetValueI(root, name, value);
    }
    std::wstring Wide(const char* name) const
    {
        wchar_t text[E3_MAXPATH] = L"";
        return context->GetValueW(root, name, text, E3_MAXPATH) ? text : L"";
    }
    std::string Narrow(const char* name) const
    {
        std::vector<char> text(32768);
        return context->GetValueC(root, name, text.data(), int(text.size())) ? text.data() : "";
    }

private:
    e3_CONTEXT* const context;
    const e3_GUID* const root;
};

bool IsPictureFormat(const FILETYPE* type, uint32_t capability)
{
    return type && (type->flags & E3_FORMAT_KIND) == E3_FORMAT_PICTURE && type->flags & capability;
}

const wchar_t* Keep(e3_SAVE_PICTURES& request, const std::wstring& text)
{
    return request.arena->NewStrW(text.c_str());
}

// Names are those of the output file, with a number.
void ChooseFormat(e3_SAVE_PICTURES& request, const TEXTURESETTINGS& settings)
{
    std::wstring tail = L"%d.bmp";
    if (request.format.IsNull()) {
        e3_GUID wanted;
        const bool isWritable =
            wanted.FromStr(settings.Narrow("txt\\type").c_str()) &&
            IsPictureFormat(GetFileINFO(&wanted, E3_FORMAT_WRITE), E3_FORMAT_WRITE);
        request.format = isWritable ? wanted : IID_FT_BMP;
        if (const auto& extensions = Extensions(request.format); !extensions.empty())
            tail = L"%d." + Literal(request.altExtension ? request.altExtension : extensions[0]);
        request.pattern = Keep(request, L"pic" + tail);
    }
    constexpr size_t SHORT = 6;
    const std::wstring output = Text(request.output);
    if (output.find_first_of(L"/\\") == std::wstring::npos)
        return;
    std::wstring base = FileName(output);
    base.resize(std::min(base.find('.'), base.size()));
    if (request.flags & SPF_SHORTNAMES)
        base.resize(std::min(base.size(), SHORT));
    request.pattern = Keep(request, Literal(base) + tail);
}

void ChooseLinks(e3_SAVE_PICTURES& request, const TEXTURESETTINGS& settings)
{
    std::vector<e3_GUID> formats;
    if (!settings.Number("txt\\StoreLinks"))
        return;
    if (settings.Number("txt\\StoreAllLinks")) {
        for (const FILETYPE* type : e3Each<FILETYPE>(api->fileTypes))
            if (IsPictureFormat(type, E3_FORMAT_READ))
                formats.push_back(type->e3_type);
    } else {
        const std::string links = settings.Narrow("txt\\links");
        for (size_t i = 0; (i = links.find('{', i)) != std::string::npos; ++i)
            if (e3_GUID format; format.FromStr(links.c_str() + i))
                formats.push_back(format);
    }
    auto* const kept = static_cast<e3_GUID*>(
        request.arena->GetMem(static_cast<uint32_t>(formats.size() * sizeof(e3_GUID))));
    if (!kept)
        return;
    std::copy(formats.begin(), formats.end(), kept);
    request.linkFormats = kept;
    request.linkCount = static_cast<int>(formats.size());
}

void ChooseFolder(e3_SAVE_PICTURES& request, const TEXTURESETTINGS& settings, e3_CONTEXT* context)
{
    constexpr int NOFOLDER = 199; // text
    const std::wstring folder = settings.Wide("txt\\folder");
    if (folder.empty() || !settings.Number("txt\\docopy"))
        return;
    std::error_code error;
    if (std::filesystem::is_directory(e3Narrow(folder.c_str()), error)) {
        request.output = Keep(request, folder);
        request.flags &= ~SPF_OUTPUTISFILE;
        return;
    }
    e3_MSGINFO info;
    info.kind = 2;
    context->Message(&info, L"%s", Lstr(NOFOLDER));
}

} // namespace

// --- The cache

void BeginPicturesCache() { g_pictures_cache.emplace(); }

void EndPicturesCache() { g_pictures_cache.reset(); }

bool GetPictureCachedName(const wchar_t* source, wchar_t* path, wchar_t* name)
{
    const CACHEDNAME* const cached = FindCachedName(Text(source));
    if (!cached || cached->path.size() >= E3_MAXPATH || cached->name.size() >= E3_MAXPATH)
        return false;
    strcpyW(path, cached->path.c_str());
    strcpyW(name, cached->name.c_str());
    return true;
}

int GetPowSize(int n, int max)
{
    constexpr int LARGEST = 1 << 30;
    if (n > LARGEST)
        return 1;
    return std::min(static_cast<int>(std::bit_ceil(static_cast<unsigned>(std::max(n, 1)))), max);
}

// --- The scene's operations

e3_COLLECTION* TSCENE3D::GetPicturesList(e3_COLLECTION* list, uint32_t mask)
{
    constexpr uint32_t USUALMAPS = 0xFFFF, CUBEFACES = 1u << 30, LABELS = 1u << 31;
    if (!mask)
        mask = USUALMAPS;
    e3_PTR<e3_COLLECTION> found(e3_COLLECTION::Create());
    if (!found)
        return nullptr;
    std::unordered_set<const TPicture*> known;
    const auto add = [&](TPicture* picture) {
        if (known.insert(picture).second)
            found->Insert(picture);
    };
    for (const MATERIAL3D* material : e3Each<MATERIAL3D>(list ? list : materials)) {
        for (int map = 0; map < MAP_COUNT; ++map) {
            TPicture* const picture = material->maps[map].picture;
            if (!picture || !(mask >> map & 1) ||
                (picture->flags & e3_PICTURE_GENERATED && !(mask & LABELS)))
                continue;
            add(picture);
            for (TPicture* face = picture->next; face && mask & CUBEFACES; face = face->next)
                add(face);
        }
    }
    return found->count ? found.release() : nullptr;
}

bool TSCENE3D::StdSavePictures(e3_SAVE_PICTURES* request, e3_CONTEXT* context)
{
    if (!request || !request->pictures || !request->arena || !context)
        return false;
    PICTURESAVER saver(*request, context);
    const bool isDone = saver.Run();
    saver.Finish();
    return isDone;
}

bool TSCENE3D::StdSavePictures2(e3_SAVE_PICTURES* request, e3_CONTEXT* context, e3_STREAM* stream,
                                const e3_GUID* settingsRoot, uint32_t skip)
{
    constexpr uint32_t KEEPEXISTING = 1, NEWNAMES = 2; // "txt\existing"
    constexpr uint32_t LARGESTPOWER = 14;
    if (!request || !request->pictures || !request->arena || !context)
        return false;
    const TEXTURESETTINGS settings(context, settingsRoot);
    if (!settings.Number("txt\\enable", 1))
        return false;

    const uint32_t existing = settings.Number("txt\\existing");
    request->flags |= SPF_SOURCENAMES;
    if (existing == KEEPEXISTING)
        request->flags |= SPF_KEEPEXISTING;
    if (existing == NEWNAMES)
        request->flags |= SPF_NEWNAMEIFEXISTS;
    request->quality = -1;
    if (settings.Number("txt\\convertExtension"))
        if (const std::wstring other = settings.Wide("txt\\alternateExtension"); !other.empty())
            request->altExtension = Keep(*request, other);
    const bool isEmbedded = settings.Number("txt\\in3d");
    if (isEmbedded)
        request->flags |= SPF_TEMPFILES;
    if (!request->output) {
        request->output = Keep(*request, Text(stream ? stream->_GetFileName() : nullptr));
        request->flags |= SPF_OUTPUTISFILE;
    }
    ChooseFormat(*request, settings);
    if (!(skip & SP2_NOLINKS))
        ChooseLinks(*request, settings);
    if (!(skip & SP2_NORESCALE) && settings.Number("txt\\Rescale")) {
        request->flags |= SPF_POW2;
        request->maxSize = 1 << std::min(settings.Number("txt\\maxsize", 8), LARGESTPOWER);
    }
    if (!(skip & SP2_NOCOPY))
        ChooseFolder(*request, settings, context);

    PICTURESAVER saver(*request, context);
    const bool isDone = saver.Run();
    saver.Refer(isEmbedded ? 1 : static_cast<int>(settings.Number("txt\\FullPath")));
    if (!(skip & SP2_NOPREFIX) && settings.Number("txt\\useprefix"))
        saver.AddPrefix(settings.Wide("txt\\prefix"));
    saver.Finish();
    return isDone;
}
