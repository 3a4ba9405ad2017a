/*
 * Checks which pictures a scene lists and under which names it writes them beside an exported
 * file. Add puts a picture into a map of the default material, Save collects the pictures into the
 * request and runs the export, and Names reads the resulting chain of records. Saved clears the
 * request and replaces the settings first, but files written earlier stay in the folder and can
 * influence the names that follow. The last tests cover the name cache of a batch and the rounding
 * to powers of two.
 */
#include "RunningEngine.h"
#include "TempFolder.h"
#include "TestContext.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

using NAMES = std::vector<std::string>;

// A scene with pictures from files beside it, and what a module asks for.
class TexturesAsFiles : public testing::Test
{
protected:
    TexturesAsFiles()
    {
        std::filesystem::create_directories(folder.path / "maps");
        std::filesystem::create_directories(folder.path / "out");
        output = folder.WideFile(L"out/house.dat");
        request.arena = arena.get();
    }

    // In the next map of the default material; an empty name: made by somebody.
    TPicture* Add(const std::wstring& source, const e3_GUID& format = IID_FT_PNG, int size = 4)
    {
        // The pointer returned at the end is borrowed: this reference ends with the function, and
        // the material's map keeps the picture.
        const e3_PTR<TPicture> picture(new TPicture(size, size, false));
        // The counter rises before its use, so the first picture gets colour 0x10203 and map 1,
        // the second 0x20406 and map 2.
        picture->Clear(0x10203 * ++added);
        // A source with a drive, such as C:\tex\wood.tga, is just a name without a file behind it.
        // Other names are written below the test folder, so their files really exist.
        if (!source.empty() && source[1] != ':')
            picture->SaveW(folder.WideFile(source).c_str(), &format, nullptr, -1);
        picture->format = format;
        if (!source.empty())
            picture->sourceName.Set(source[1] == ':' ? source.c_str()
                                                     : folder.WideFile(source).c_str());
        scene->defaultMaterial->SetParam(e3MapParam(MATERIAL_MAPID(added), MAPPARAM_PICTURE),
                                         reinterpret_cast<e3_WORD>(picture.get()), e3_VALUE_OBJECT);
        return picture.get();
    }

    bool Save(uint32_t skip = 0)
    {
        // The request gets a bare pointer, so the member has to keep the collection alive for the
        // call and for tests that look at it later.
        pictures = e3Take(scene->GetPicturesList(nullptr, 0));
        request.pictures = pictures.get();
        request.output = output.c_str();
        // Added to the flags that are already there, so those chosen by Saved remain in force.
        request.flags |= SPF_OUTPUTISFILE;
        return scene->StdSavePictures2(&request, &context, nullptr, nullptr, skip);
    }
    NAMES Names(e3_SAVEDTEXT e3_SAVED_PICTURE::*text = &e3_SAVED_PICTURE::name) const
    {
        NAMES names;
        // A record without the wanted text yields an empty string, which keeps the result aligned
        // with the records.
        for (const e3_SAVED_PICTURE* record = request.records; record; record = record->next)
            names.push_back((record->*text).narrow ? (record->*text).narrow : "");
        return names;
    }
    // Starts anew with these settings.
    NAMES Saved(const std::map<std::string, std::wstring>& settings, uint32_t flags = 0)
    {
        // This also wipes the arena pointer and the old records, so the arena must be set again
        // before Save.
        request = {};
        request.arena = arena.get();
        request.flags = flags;
        context.settings = settings;
        EXPECT_TRUE(Save());
        return Names();
    }

    // Declared first, so it starts before the scene, pictures and arena and is destroyed after
    // them.
    RunningEngine engine;
    TempFolder folder;
    TestContext context;
    e3_PTR<e3_MEM> arena{e3_MEM::Create()};
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_PTR<e3_COLLECTION> pictures;
    // The request points into this string, so it must not change while a save is running.
    std::wstring output;
    e3_SAVE_PICTURES request;
    int added = 0;
};

TEST_F(TexturesAsFiles, ListsEachPictureOnce)
{
    // Without pictures the result is null and not an empty collection; the lambda below reads the
    // collection unchecked and relies on there being a picture.
    EXPECT_EQ(scene->GetPicturesList(nullptr, 0), nullptr);
    TPicture* const wood = Add(L"");
    TPicture* const label = Add(L"");
    label->flags |= e3_PICTURE_GENERATED;
    wood->next = new TPicture(4, 4, false);
    MATERIAL3D* const second = scene->CreateMaterial(0);
    second->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_PICTURE), reinterpret_cast<e3_WORD>(wood),
                     e3_VALUE_OBJECT);
    const auto list = [&](uint32_t mask) {
        const e3_PTR<e3_COLLECTION> found(scene->GetPicturesList(nullptr, mask));
        return std::vector<void*>(found->items, found->items + found->count);
    };
    // Two materials use wood, yet it appears once. The generated label and the chained picture are
    // left out.
    EXPECT_THAT(list(0), ElementsAre(wood));
    // Bit 30 adds pictures chained through next, bit 31 in the line below adds generated ones
    // instead.
    EXPECT_THAT(list(0xFFFF | 1u << 30), ElementsAre(wood, wood->next));
    EXPECT_THAT(list(0xFFFF | 1u << 31), ElementsAre(wood, label));
}

TEST_F(TexturesAsFiles, AreNamedAfterTheirSources)
{
    Add(L"C:\\tex\\wood.tga");
    Add(L"D:\\maps\\Wood.png");
    Add(L"");
    // Wood collides with wood although the case differs, so it gets a number. The picture without
    // a source borrows "house" from the output file.
    EXPECT_THAT(Saved({{"txt\\type", L"?"}}), ElementsAre("wood.bmp", "Wood1.bmp", "house3.bmp"));
    EXPECT_THAT(Saved({}, SPF_SHORTNAMES), ElementsAre("wood.bmp", "Wood1.bmp", "house3.bmp"));
    EXPECT_THAT(Names(&e3_SAVED_PICTURE::path)[0], folder.File("out/wood.bmp"));

    char png[40];
    const std::string format = IID_FT_PNG.ToStr(png);
    const std::wstring type = e3Wide(format.c_str());
    EXPECT_THAT(Saved({{"txt\\type", type}}), ElementsAre("wood.png", "Wood1.png", "house3.png"));
    // Loading the files proves that they were written at the reported paths and can be read as
    // pictures.
    for (const std::string& name : Names(&e3_SAVED_PICTURE::path)) {
        const e3_PTR<TPicture> written(new TPicture);
        EXPECT_TRUE(written->LoadA(name.c_str(), nullptr)) << name;
    }
    // The call before left wood.png, Wood1.png and house3.png. The first name is taken and becomes
    // wood1.png, Wood.png does not exist in that spelling and is free, and house3 moves on to
    // house4.
    EXPECT_THAT(Saved({{"txt\\type", type}, {"txt\\existing", L"2"}}),
                ElementsAre("wood1.png", "Wood.png", "house4.png"))
        << "existing files stay";
}

TEST_F(TexturesAsFiles, NeverTakeTheFileOfAnotherPicture)
{
    // The output now lies in the folder of the second picture's source, so the first picture, also
    // called wood, would overwrite that source.
    output = folder.WideFile(L"maps/house.dat");
    Add(L"C:\\tex\\wood.tga");
    Add(L"maps/wood.png");
    const std::string before = folder.Read("maps/wood.png");
    char png[40];
    EXPECT_THAT(Saved({{"txt\\type", e3Wide(IID_FT_PNG.ToStr(png))}}),
                ElementsAre("wood1.png", "wood.png"));
    EXPECT_EQ(folder.Read("maps/wood.png"), before);
}

TEST_F(TexturesAsFiles, CanStayWhereTheyAre)
{
    Add(L"maps/wood.png");
    const std::map<std::string, std::wstring> links = {{"txt\\StoreLinks", L"1"},
                                                       {"txt\\StoreAllLinks", L"1"}};
    EXPECT_THAT(Saved(links), ElementsAre("wood.png"));
    EXPECT_EQ(request.records->recordFlags & SPR_LINKED, SPR_LINKED);
    EXPECT_TRUE(request.records->existed);
    // A linked picture is not written again; the record refers to the source file.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path / "out"));

    const std::string path = folder.File("maps/wood.png");
    const std::pair<const wchar_t*, std::string> references[] = {
        {L"0", "../maps/wood.png"}, {L"1", path}, {L"2", "wood.png"}, {L"3", ""}};
    // The same linked file is referred to in four ways: relative to the output, by its full path,
    // by its bare name, or not at all.
    for (const auto& [kind, reference] : references) {
        auto settings = links;
        settings["txt\\FullPath"] = kind;
        Saved(settings);
        EXPECT_THAT(Names(&e3_SAVED_PICTURE::reference), ElementsAre(reference));
    }
    auto settings = links;
    settings.insert({{"txt\\useprefix", L"1"}, {"txt\\prefix", L"tex/"}});
    EXPECT_THAT(Saved(settings), ElementsAre("tex/wood.png"));
}

TEST_F(TexturesAsFiles, AreCopiedWhenNothingChanges)
{
    TPicture* const wood = Add(L"maps/wood.jpg", IID_FT_JPG);
    char jpg[40];
    const std::wstring type = e3Wide(IID_FT_JPG.ToStr(jpg));
    const std::string bytes = folder.Read("maps/wood.jpg") + "!"; // no encoder would write that
    folder.Write("maps/wood.jpg", bytes);
    // The file was changed behind the picture's back, so it is read again before the export.
    wood->Reload(folder.WideFile(L"maps/wood.jpg").c_str(), &context);
    EXPECT_THAT(Saved({{"txt\\type", type}}), ElementsAre("wood.jpg"));
    // The extra byte at the end survives a copy but not a fresh encoding, so equal bytes prove
    // that the file was copied.
    EXPECT_EQ(folder.Read("out/wood.jpg"), bytes);

    Add(L"maps/large.png", IID_FT_PNG, 300);
    EXPECT_THAT(Saved({{"txt\\Rescale", L"1"}}), ElementsAre("wood.bmp", "large.bmp"));
    const e3_PTR<TPicture> small(new TPicture);
    EXPECT_TRUE(small->LoadA(folder.File("out/large.bmp").c_str(), nullptr));
    // The side of 300 shrinks to the power of two below it instead of growing to 512.
    EXPECT_EQ(small->width, 256);
}

TEST_F(TexturesAsFiles, SurviveStrangePatternsAndInterrupts)
{
    Add(L"");
    Add(L"");
    // The name holds printf directives, which must come through as plain text with just the number
    // added.
    output = folder.WideFile(L"out/50%s%n.dat");
    EXPECT_THAT(Saved({}), ElementsAre("50%s%n0.bmp", "50%s%n1.bmp"));

    const auto names = [&](const wchar_t* pattern) {
        request.pattern = pattern;
        // Set afresh for each pattern. Here only names are asked for, using the pictures that the
        // last Saved left in the request.
        request.flags = SPF_NAMESONLY | SPF_NEWNAMEIFEXISTS | SPF_OUTPUTISFILE;
        request.format = IID_FT_BMP;
        EXPECT_TRUE(scene->StdSavePictures(&request, &context));
        return Names();
    };
    EXPECT_THAT(names(L"p%03d.bmp"), ElementsAre("p000.bmp", "p001.bmp"));
    EXPECT_THAT(names(L"p.bmp"), ElementsAre("p.bmp", "p1.bmp")) << "without a number, too";

    context.interruptFlags = e3_INTERRUPT_STOP;
    // Otherwise Names could read the records of the call before. The interrupted call still
    // returns true but yields no records.
    request.records = nullptr;
    EXPECT_THAT(names(L"p%d.bmp"), IsEmpty());
    // No picture may keep pointing to a record of a run that was broken off.
    EXPECT_EQ(static_cast<TPicture*>(pictures->At(0))->saveRecord, nullptr);
    EXPECT_FALSE(scene->StdSavePictures(nullptr, &context));
}

TEST_F(TexturesAsFiles, KeepTheirNamesInABatch)
{
    Add(L"C:\\tex\\wood.tga");
    BeginPicturesCache();
    EXPECT_THAT(Saved({{"txt\\existing", L"2"}}), ElementsAre("wood.bmp"));
    // wood.bmp exists by now and existing files are to stay, but within the batch the same source
    // gets the same name again.
    EXPECT_THAT(Saved({{"txt\\existing", L"2"}}), ElementsAre("wood.bmp"));
    wchar_t path[E3_MAXPATH], name[E3_MAXPATH];
    // The cache finds the source although the case of drive and folder differs.
    EXPECT_TRUE(GetPictureCachedName(L"c:\\TEX\\wood.tga", path, name));
    EXPECT_STREQ(name, L"wood.bmp");
    EndPicturesCache();
    EXPECT_FALSE(GetPictureCachedName(L"C:\\tex\\wood.tga", path, name));
    // With the batch over, the file on disk counts again and the name moves on to wood1.bmp.
    EXPECT_THAT(Saved({{"txt\\existing", L"2"}}), ElementsAre("wood1.bmp"));
}

TEST(PowerOfTwo, IsTheNextOne)
{
    // The second argument caps the result: 5 becomes 8, while 3000 would need 4096 and stops at
    // 1024. Zero and negative numbers give 1.
    for (const auto& [n, power] :
         {std::pair(-1, 1), {0, 1}, {1, 1}, {5, 8}, {8, 8}, {1000, 1024}, {3000, 1024}})
        EXPECT_EQ(GetPowSize(n, 1024), power) << n;
    // The next power would be 2^31, which does not fit an int; the result is 1 and the search must
    // still end.
    EXPECT_EQ(GetPowSize((1 << 30) + 1, 1024), 1);
}

} // namespace
