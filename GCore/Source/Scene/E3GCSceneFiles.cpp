// The list of the files that a model uses, such as its textures.
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCMemory.h"
#include "Graph/E3GCMaterial.h"
#include "Images/E3GCPicture.h"
#include "Scene/E3GCExport.h"
#include "Scene/E3GCScene.h"

#include <algorithm>

namespace
{

constexpr e3_WORD FIRSTPOINTER = 0x10000; // smaller values are numbers

const wchar_t* GetCategory(const wchar_t* category)
{
    constexpr e3_WORD LAST = 8;
    constexpr int FIRSTTEXT = 26;
    const auto number = reinterpret_cast<e3_WORD>(category);
    if (!number || number >= FIRSTPOINTER)
        return category;
    return Lstr(FIRSTTEXT - 1 + static_cast<int>(std::min(number, LAST)));
}

const wchar_t* GetName(const wchar_t* path)
{
    const wchar_t* name = path;
    for (const wchar_t* c = path; c && *c; ++c)
        if (*c == '/' || *c == '\\')
            name = c + 1;
    return name;
}

} // namespace

// The records outlast the memory that a load gives to its module.
int TSCENE3D::AddFileW(const wchar_t* name, const wchar_t* path, const wchar_t* category,
                       uint32_t fileFlags)
{
    if (!name)
        name = GetName(path);
    if (!name || !*name)
        return 0;
    if (!fileMemory)
        fileMemory.reset(e3_MEM::Create());
    if (!fileMemory)
        return 0;
    USEDFILE** place = &usedFiles;
    for (; USEDFILE* const file = *place; place = &file->next) {
        if (my_wcscasecmp(file->name, name))
            continue;
        if (path && !file->path) {
            file->path = fileMemory->NewStrW(path);
            return 1;
        }
        if (path && my_wcscasecmp(file->path, path))
            continue;
        file->flags = fileFlags & ~USEDFILE_NOCOUNT;
        if (!(fileFlags & USEDFILE_NOCOUNT))
            ++file->useCount;
        return file->useCount;
    }
    void* const memory = fileMemory->GetMem(sizeof(USEDFILE));
    const wchar_t* const ownName = fileMemory->NewStrW(name);
    if (!memory || !ownName)
        return 0;
    *place = new (memory) USEDFILE{fileMemory->NewStrW(path), ownName,
                                   fileMemory->NewStrW(GetCategory(category)), nullptr, fileFlags};
    return 1;
}

int TSCENE3D::AddFileA(const char* name, const char* path, const char* category, uint32_t fileFlags)
{
    const bool isText = reinterpret_cast<e3_WORD>(category) >= FIRSTPOINTER;
    const std::wstring wideName = e3Wide(name), widePath = e3Wide(path),
                       wideCategory = isText ? e3Wide(category) : L"";
    return AddFileW(name ? wideName.c_str() : nullptr, path ? widePath.c_str() : nullptr,
                    isText ? wideCategory.c_str() : reinterpret_cast<const wchar_t*>(category),
                    fileFlags);
}

void TSCENE3D::FinishUsedFilesList()
{
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials)) {
        for (const MATERIALMAP& map : material->maps) {
            if (!map.fileName.Length())
                continue;
            const bool isLoaded = map.picture && map.picture->handle;
            AddFileW(map.fileName.GetBuffer(),
                     isLoaded ? map.picture->sourceName.GetBuffer() : nullptr,
                     reinterpret_cast<const wchar_t*>(USEDFILE_TEXTURE),
                     isLoaded                   ? USEDFILE_FOUND
                     : material->texturesLoaded ? USEDFILE_NOTFOUND
                                                : USEDFILE_NOTSEARCHED);
        }
    }
}
