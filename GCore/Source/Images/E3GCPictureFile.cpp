// Pictures in files, streams and scene files. The modules of the formats decode and encode; this
// side chooses them, judges what they did and remembers where a picture came from.
#include "common/Saturate.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCFileFormat.h"
#include "Foundation/E3GCFileStream.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCPlatform.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCExport.h"

#include <cstring>
#include <filesystem>

namespace
{

// What a scene file keeps of a picture, in this order. The format stands in front of the image,
// because its reader needs it.
enum : uint16_t {
    CHUNK_IMAGE = 0x1001, // the whole file, as its format has it
    CHUNK_FORMAT = 0x1002,
    CHUNK_NAME = 0x1003,
    CHUNK_PACKED = 0x1004, // in place of the image, when the picture has no pixels
};

constexpr const char* QUALITYSETTING = "e_quality"; // of JPEG files, in percent
constexpr uint32_t USUALQUALITY = 66;

enum : int {
    PICTURE_NOTFOUND = 0,
    PICTURE_LOADED = 1,
    PICTURE_DAMAGED = 2,
};

e3_PTR<e3_STREAM> OpenFile(const wchar_t* file)
{
    return e3_PTR<e3_STREAM>(
        e3_STREAM::CreateW(nullptr, file, E3_STREAM_FILE | E3_STREAM_READ | E3_STREAM_SILENT));
}

// With all its digits, since a file may change soon after it was loaded.
int64_t GetFileTime(const wchar_t* file)
{
    std::error_code ignored;
    return std::filesystem::last_write_time(e3Narrow(file), ignored).time_since_epoch().count();
}

e3_PTR<e3_STREAM> NewMemoryStream()
{
    return e3_PTR<e3_STREAM>(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_OWNMEMORY));
}

// The next format behind the given one that recognises the file.
FILETYPE* FindFormat(e3_STREAM* stream, FILETYPE* after)
{
    FTINFO query;
    query.kind = E3_FORMAT_PICTURE;
    query.after = after;
    query.flags = FTINFO_READCONTENT | FTINFO_TRYNAME | FTINFO_CHECKCAPABILITY;
    return e3GetFileFormat(stream, &query);
}

FILETYPE* FindWriter(const e3_GUID& format)
{
    FILETYPE* const type = GetFileINFO(&format, E3_FORMAT_WRITE);
    return type && (type->flags & E3_FORMAT_KIND) == E3_FORMAT_PICTURE ? type : nullptr;
}

void Tell(e3_CONTEXT* context, const wchar_t* text)
{
    e3_MSGINFO info;
    info.kind = 1;
    info.module = hInstance;
    if (context)
        context->Message(&info, L"%s", text);
    else if (api)
        api->MessageEx(&info, L"%s", text);
}

// Loads into *picture, or into a new one when that is null.
int _GetPicture(TPicture** picture, const wchar_t* name, const e3_GUID* format, e3_CONTEXT* context)
{
    if (!api || !name)
        return PICTURE_NOTFOUND;
    wchar_t replaced[E3_MAXPATH];
    const std::wstring file = api->PreprocessFileName(name, replaced, nullptr) ? replaced : name;

    const e3_PTR<TPicture> made(*picture ? nullptr : new TPicture);
    TPicture* const target = made ? made.get() : *picture;
    FILETYPE* type = nullptr;
    for (bool isFirst = true;; isFirst = false) {
        // A module may leave the stream anywhere, so each one gets its own.
        const auto stream = OpenFile(file.c_str());
        FILETYPE* const wanted = isFirst && format ? GetFileINFO(format, 0) : nullptr;
        type = wanted ? wanted : stream ? FindFormat(stream.get(), type) : nullptr;
        if (!stream || !type)
            return isFirst ? PICTURE_NOTFOUND : PICTURE_DAMAGED;
        target->Destroy(); // or an earlier image would pass for this one
        type->Func2d(E3_FORMATOP_LOADPICTURE, stream.get(), target, context);
        if (context)
            context->SetProgress(-1, -1, 0);
        if (!target->handle || !target->header)
            continue;
        target->sourceSize = stream->GetSize();
        target->format = type->e3_type;
        target->PostLoad(file.c_str());
        if (made)
            target->AddRef();
        *picture = target;
        return PICTURE_LOADED;
    }
}

// Carries the quality where the caller's settings don't: this host forgets what it is told to keep.
class QUALITYCONTEXT final : public E3_CONTEXT
{
public:
    explicit QUALITYCONTEXT(uint32_t percent) : percent(percent) {}

    uint32_t GetValueI(const e3_GUID* root, const char* name, uint32_t value) override
    {
        return strcmp(name, QUALITYSETTING) ? E3_CONTEXT::GetValueI(root, name, value) : percent;
    }

private:
    const uint32_t percent;
};

} // namespace

// --- Loading

int GetPicture(TPicture** picture, const wchar_t* file, e3_GUID* format, e3_CONTEXT* context,
               uint32_t options)
{
    const TWaiting waiting;
    *picture = nullptr;
    const int answer = _GetPicture(picture, file, format, context);
    if (*picture && options & e3_PICTURECHECK_RUN)
        (*picture)->CheckBitCount(static_cast<int>(options));
    return answer;
}

bool TPicture::LoadW(const wchar_t* file, e3_CONTEXT* context)
{
    TPicture* self = this;
    return _GetPicture(&self, file, nullptr, context) == PICTURE_LOADED;
}

bool TPicture::LoadA(const char* file, e3_CONTEXT* context)
{
    return file && LoadW(e3Wide(file).c_str(), context);
}

bool TPicture::LoadEx(e3_STREAM* stream, const e3_GUID* wanted, e3_CONTEXT* context)
{
    FILETYPE* const type = GetFileINFO(wanted, 0);
    if (!type)
        return false;
    const e3_GUID kept = type->e3_type; // wanted may be our own field
    Destroy();
    const bool answer = type->Func2d(E3_FORMATOP_LOADPICTURE, stream, this, context);
    if (pixels)
        format = kept;
    const int chunk = stream->GetCurrentChunkSize();
    sourceSize = chunk > 0 ? chunk : stream->GetSize();
    return answer;
}

void TPicture::PostLoad(const wchar_t* file)
{
    sourceTime = GetFileTime(file);
    sourceName.Set(file);
}

bool TPicture::Reload(const wchar_t* file, e3_CONTEXT* context)
{
    const std::wstring path = file ? file : L""; // it may be our own name, which goes with Done
    const auto stream = OpenFile(path.c_str());
    FILETYPE* const type = stream ? FindFormat(stream.get(), nullptr) : nullptr;
    if (!type)
        return false;
    const uint32_t usesAlpha = flags & e3_PICTURE_USEALPHA; // the materials' wish, not the file's
    Done();
    const bool decoded =
        type->Func2d(E3_FORMATOP_LOADPICTURE, stream.get(), this, context) && header;
    if (!decoded)
        CreatePlaceholder();
    format = type->e3_type;
    sourceSize = stream->GetSize();
    PostLoad(path.c_str());
    flags |= usesAlpha;
    CheckBitCount(usesAlpha ? e3_PICTURECHECK_RUN | e3_PICTURECHECK_ALPHA : e3_PICTURECHECK_RUN);
    return true;
}

void TPicture::CreatePlaceholder() { Create(24, 32, 32); }

// --- Saving

bool SavePicture(e3_PICTURE* picture, e3_STREAM* stream, FILETYPE* type, e3_CONTEXT* context,
                 float quality)
{
    if (type->e3_type != IID_FT_JPG || quality < 0)
        return type->Func2d(E3_FORMATOP_SAVEPICTURE, stream, picture, context);

    const uint32_t percent = Saturate<uint32_t>(quality * 100 + 0.5f);
    const auto read = [&] { return context->GetValueI(&IID_FT_JPG, QUALITYSETTING, USUALQUALITY); };
    const uint32_t before = context ? read() : 0;
    if (context)
        context->SetValueI(&IID_FT_JPG, QUALITYSETTING, percent);
    const bool isKept = context && read() == percent;
    const e3_PTR<e3_CONTEXT> carrier(isKept ? nullptr : new QUALITYCONTEXT(percent));
    const bool answer =
        type->Func2d(E3_FORMATOP_SAVEPICTURE, stream, picture, isKept ? context : carrier.get());
    if (context && before != ~0u)
        context->SetValueI(&IID_FT_JPG, QUALITYSETTING, before);
    return answer;
}

// Whatever fails leaves an older file as it was.
bool SavePicture(e3_PICTURE* picture, const wchar_t* file, const e3_GUID& format,
                 e3_CONTEXT* context, float quality)
{
    FILETYPE* const type = FindWriter(format);
    const auto image = NewMemoryStream();
    if (!file || !picture->header || !type || !image ||
        !SavePicture(picture, image.get(), type, context, quality) || image->GetStatus())
        return false;
    const e3_PTR<E3_FILESTREAM> stream(
        new E3_FILESTREAM(file, E3_STREAM_FILE | E3_STREAM_WRITE | E3_STREAM_REPLACE));
    if (stream->GetStatus())
        return false;
    StreamCopyTo(image.get(), stream.get(), 0, -1);
    return stream->Commit();
}

bool TPicture::SaveW(const wchar_t* file, const e3_GUID* wanted, e3_CONTEXT* context, float quality)
{
    return wanted && SavePicture(this, file, *wanted, context, quality);
}

bool TPicture::SaveA(const char* file, const e3_GUID* wanted, e3_CONTEXT* context, float quality)
{
    return file && SaveW(e3Wide(file).c_str(), wanted, context, quality);
}

bool TPicture::SaveEx(e3_STREAM* stream, const e3_GUID* wanted, e3_CONTEXT* context, float quality)
{
    FILETYPE* const type = wanted ? FindWriter(*wanted) : nullptr;
    return type && SavePicture(this, stream, type, context, quality);
}

void TPicture::SetLastSave(const wchar_t* file) { lastSave.Set(file); }

bool TPicture::SetSourceFile(e3_STREAM* stream)
{
    if (stream) {
        stream->AddRef();
    } else {
        sourceSize = 0; // which no picture's file has
        format.SetNull();
    }
    if (source)
        source->Release();
    source = stream;
    return true;
}

e3_PTR<e3_STREAM> TPicture::OpenSource() const
{
    if (source)
        return e3Share(source);
    const wchar_t* const name = sourceName.GetBuffer();
    e3_PTR<e3_STREAM> file = sourceSize ? OpenFile(name) : nullptr;
    const bool isSame = file && file->GetSize() == sourceSize && GetFileTime(name) == sourceTime;
    return isSame ? std::move(file) : nullptr;
}

// --- In scene files

E3RESULT TPicture::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    if (saveRecord && saveRecord->format.IsNull())
        e3ASSERT(nullptr);
    if (saveRecord || header || !format.IsNull())
        SaveImage(stream, context);
    name.Save(stream, CHUNK_NAME);
    return 1;
}

// The scene may have written the picture into a file of its own already. PNG takes the place of
// formats that are only read, and keeps pictures that came from no file.
void TPicture::SaveImage(e3_STREAM* stream, e3_CONTEXT* context)
{
    e3_GUID written = saveRecord ? saveRecord->format : format;
    e3_PTR<e3_STREAM> image;
    if (saveRecord) {
        image = saveRecord->recordFlags & SPR_NARROW
                    ? OpenFile(e3Wide(saveRecord->path.narrow).c_str())
                    : OpenFile(saveRecord->path.wide);
    } else if (!format.IsNull()) {
        image = OpenSource(); // or a JPEG picture would lose a little with each save
    }
    if (!saveRecord && !image) {
        FILETYPE* writer = FindWriter(written);
        if (!writer && (writer = FindWriter(IID_FT_PNG)))
            written = IID_FT_PNG;
        image = NewMemoryStream();
        if (!header || !writer || !image || !SavePicture(this, image.get(), writer, context, -1))
            image.reset();
    }
    written.Save(stream, CHUNK_FORMAT);
    if (!image) {
        Tell(context, L"error:A picture could not be saved");
        return;
    }
    stream->NewChunk(saveRecord || header ? CHUNK_IMAGE : CHUNK_PACKED);
    image->CopyTo(stream, 0, -1);
    stream->CloseChunk();
}

E3RESULT TPicture::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    e3_GUID stored;
    E3RESULT result = 1;
    while (result > 0 && stream->CanReadChunk()) {
        int size = 0;
        switch (stream->OpenChunk(&size)) {
        case CHUNK_FORMAT:
            stored.Load(stream);
            if (stored.IsNull())
                e3ASSERT(nullptr);
            break;
        case CHUNK_IMAGE:
            result = LoadImage(stream, size, stored, context);
            break;
        case CHUNK_PACKED:
            result = LoadPacked(stream, size, stored);
            break;
        case CHUNK_NAME:
            name.Load(stream);
            break;
        }
        stream->CloseChunk();
    }
    if (result < 0)
        Tell(context, L"Invalid image data");
    return result;
}

E3RESULT TPicture::LoadPacked(e3_STREAM* stream, int size, const e3_GUID& stored)
{
    const auto image = NewMemoryStream();
    if (!image)
        return E3_OUTOFMEMORY;
    Destroy();
    if (StreamCopyTo(stream, image.get(), stream->GetPos(), size) != size)
        return E3_FAILED;
    SetSourceFile(image.get());
    format = stored;
    sourceSize = size;
    return 1;
}

E3RESULT TPicture::LoadImage(e3_STREAM* stream, int size, const e3_GUID& stored,
                             e3_CONTEXT* context)
{
    const auto image = NewMemoryStream();
    if (!image)
        return E3_OUTOFMEMORY;
    Destroy();
    if (StreamCopyTo(stream, image.get(), stream->GetPos(), size) == size) {
        image->Seek(0, e3_SEEK_START);
        if (context)
            ++context->progressSuspended;
        LoadEx(image.get(), &stored, context);
        if (context)
            --context->progressSuspended;
        const FILETYPE* const type = GetFileINFO(&stored, 0);
        if (type && type->flags & E3_FORMAT_KEEPSOURCE) {
            image->Seek(size, e3_SEEK_START);
            image->Truncate();
            SetSourceFile(image.get());
        }
    }
    if (!header) {
        CreatePlaceholder();
        Tell(context, L"Invalid image data");
    }
    format = stored;
    sourceSize = size;
    return 1;
}
