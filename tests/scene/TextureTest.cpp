/*
 * Checks how a scene finds the pictures that its materials name, shares one picture among several
 * maps, and drops it when the last user lets go. The fixture writes two small PNG files into a
 * temporary folder and places the scene's file name there, so that bare names are looked up beside
 * it. A test driver stands behind the scene and records the calls it gets, which shows when a
 * texture goes to the driver and when it is taken back.
 */
#include "RunningEngine.h"
#include "TempFolder.h"
#include "TestContext.h"
#include "TestDriver.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

// A scene whose file lies beside a folder with pictures.
class Textures : public testing::Test
{
protected:
    Textures()
    {
        // The pictures lie at two depths: wood.png is beside the scene's file, while steel.png is
        // one folder below and isn't found by its bare name alone.
        std::filesystem::create_directories(folder.path / "maps");
        for (const std::string name : {"wood.png", "maps/steel.png"}) {
            const e3_PTR<TPicture> picture(new TPicture(4, 4, 0));
            EXPECT_TRUE(picture->SaveW(e3Wide(folder.File(name).c_str()).c_str(), &IID_FT_PNG,
                                       nullptr, -1));
        }
        scene->fileName.Set(folder.WideFile(L"model.x").c_str());
        scene->driver = driver.get();
        first = scene->CreateMaterial(0);
        second = scene->CreateMaterial(0);
    }
    // Detaches the driver first, so that nothing the scene does while it is destroyed can reach
    // it.
    ~Textures() override { scene->driver = nullptr; }

    void Name(MATERIAL3D* material, int map, const std::wstring& name)
    {
        material->maps[map].fileName.Set(name.c_str());
    }
    // Hands over the calls recorded so far and leaves an empty list, so that the next check sees
    // only newer calls.
    std::vector<std::string> TakeCalls() { return std::exchange(driver->calls, {}); }

    RunningEngine engine;
    TempFolder folder;
    e3_PTR<TestDriver> driver{new TestDriver};
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    MATERIAL3D *first = nullptr, *second = nullptr;
};

TEST_F(Textures, AreSharedAndCounted)
{
    Name(first, 0, L"C:\\models\\wood.png"); // lies beside the scene now
    Name(first, 1, L"wood.png");
    Name(second, 0, folder.WideFile(L"wood.png"));
    Name(second, 1, L"missing.png");
    scene->LoadTextures(nullptr, false);
    TPicture* const wood = first->maps[0].picture;
    ASSERT_NE(wood, nullptr);
    EXPECT_EQ(first->maps[1].picture, wood);
    EXPECT_EQ(second->maps[0].picture, wood);
    EXPECT_EQ(second->maps[1].picture, nullptr);
    // Uses are counted by map index: index 0 is used by both materials, index 1 by the first one
    // alone, and the scene's total is 2 + 1 = 3.
    EXPECT_THAT((std::vector{wood->GetUsageInfo(0), wood->GetUsageInfo(1), wood->sceneUses}),
                ElementsAre(2, 1, 3));
    // Three maps show the picture, but it is loaded once for each map index in use, so there are
    // two loads.
    EXPECT_THAT(TakeCalls(), ElementsAre("LoadTexture", "LoadTexture"));

    // Index 1 loses its only user here, so the driver unloads that texture at once.
    scene->DeletePicture(&first->maps[1].picture, 1);
    EXPECT_THAT(TakeCalls(), ElementsAre("UnloadTexture"));
    scene->DeletePicture(&first->maps[0].picture, 0);
    EXPECT_THAT(TakeCalls(), IsEmpty()) << "the other material shows it";
    scene->DeletePicture(&second->maps[0].picture, 0);
    EXPECT_EQ(scene->pictures->count, 0);
}

TEST_F(Textures, AreFoundInTheFoldersOfTheSettings)
{
    TestContext context;
    scene->fileName.Set(L"");
    Name(first, 0, L"steel.png");
    EXPECT_FALSE(scene->LoadTexture(first, 0, &context));
    context.settings["Textures\\0"] = folder.path.wstring();
    EXPECT_FALSE(scene->LoadTexture(first, 0, &context));
    // The search goes below a folder only when its "_sub" entry is set; steel.png lies in maps, so
    // the folder alone wasn't enough.
    context.settings["Textures\\0_sub"] = L"1";
    EXPECT_TRUE(scene->LoadTexture(first, 0, &context));
    EXPECT_NE(first->maps[0].picture, nullptr);

    // The next folder follows when there is nothing below the first.
    context.settings["Textures\\0"] = (folder.path / "maps").wstring();
    context.settings["Textures\\1"] = folder.path.wstring();
    Name(second, 0, L"wood.png");
    EXPECT_TRUE(scene->LoadTexture(second, 0, &context));
}

TEST_F(Textures, AreSoughtBeyondDamagedFiles)
{
    TestContext context;
    const std::string whole = folder.Read("maps/steel.png");
    // Twenty bytes end inside the PNG header: the file exists and is found first, but it can't be
    // read as a picture.
    folder.Write("steel.png", whole.substr(0, 20));
    Name(first, 0, L"steel.png");
    EXPECT_FALSE(scene->LoadTexture(first, 0, &context));
    context.settings["Textures\\0"] = (folder.path / "maps").wstring();
    EXPECT_TRUE(scene->LoadTexture(first, 0, &context));
    EXPECT_NE(first->maps[0].picture, nullptr);
}

TEST_F(Textures, MayBeReplacedByThemselves)
{
    scene->ReplaceTexture(first, L"wood.png", 0);
    TPicture* const wood = first->maps[0].picture;
    ASSERT_NE(wood, nullptr);
    // The map already shows this picture and is its only user. If the old use were given up before
    // the new one is counted, the picture would be gone before it is set again.
    scene->ReplaceTexture2(first, wood, 0); // nobody else holds it
    EXPECT_EQ(first->maps[0].picture, wood);
    EXPECT_THAT((std::vector{wood->GetUsageInfo(0), wood->sceneUses, scene->pictures->count}),
                ElementsAre(1, 1, 1));
    EXPECT_TRUE(wood->stages[0].loaded);
    scene->ReplaceTexture(first, L"", 0);
    EXPECT_EQ(first->maps[0].picture, nullptr);
}

TEST_F(Textures, ServeOthersTooUntilTheyAreGivenBack)
{
    TestContext context;
    // Each load counts as a use of the one picture, so it takes two calls of UnLoadTextureEx
    // before it leaves the scene.
    e3_PICTURE* const loaded = scene->LoadTextureExA(first, "maps/steel.png", &context);
    e3_PICTURE* const again = scene->LoadTextureExA(first, "maps/steel.png", &context);
    ASSERT_NE(loaded, nullptr);
    EXPECT_EQ(again, loaded);
    scene->UnLoadTextureEx(again);
    EXPECT_EQ(scene->pictures->count, 1);
    scene->UnLoadTextureEx(loaded);
    EXPECT_EQ(scene->pictures->count, 0);
    EXPECT_EQ(scene->LoadTextureExA(nullptr, "missing.png", &context), nullptr);
    EXPECT_EQ(context.messages.size(), 1u);
}

} // namespace
