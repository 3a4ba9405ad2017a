#include "ErrorLog.h"
#include "RunningEngine.h"
#include "TempFolder.h"
#include "TestDriver.h"

#include <gmock/gmock.h>
#include <strings.h>

namespace
{

struct DRIVERS {
    std::vector<std::string> names;
    int version = E3_INTERFACE_VERSION;
    int size = DRIVER_RENDERSIZE;
} installed;

class NamedDriver : public TestDriver
{
public:
    explicit NamedDriver(const std::string& name) : name(name)
    {
        caps[DRIVER_CAPS_RENDERSIZE] = installed.size;
    }
    const char* GetInterfaceName() override { return name.c_str(); }
    int GetInterfaceVersion() override
    {
        return name == E3_DEFAULTDRIVER ? int(E3_INTERFACE_VERSION) : installed.version;
    }

private:
    std::string name;
};

e3_WORD CreateDriver(e3_WORD message, e3_WORD name, e3_WORD)
{
    if (message == E3DLL_CREATEEXTENSION)
        for (const std::string& each : installed.names)
            if (!strcasecmp(each.c_str(), reinterpret_cast<const char*>(name)))
                return reinterpret_cast<e3_WORD>(static_cast<e3_EXTENSION*>(new NamedDriver(each)));
    return 0;
}

class Drivers : public testing::Test
{
protected:
    Drivers() { api->AddNotifyCALLBACK(CreateDriver); }
    ~Drivers() override { RemoveDriver(driver, true); }

    std::string Choose(const char* name, DRIVERS available)
    {
        installed = available;
        return ChooseDriver(&driver, name) ? driver->GetInterfaceName() : "";
    }

    TempFolder noModules;
    RunningEngine engine{noModules.path};
    ErrorLog log;
    DRIVER3D* driver = nullptr;
};

} // namespace

TEST_F(Drivers, FallBackToTheDefaultOne)
{
    const DRIVERS both{{"Fast", E3_DEFAULTDRIVER}};
    EXPECT_EQ(Choose("fast", both), "Fast");
    DRIVER3D* const kept = driver;
    EXPECT_EQ(Choose("FAST", both), "Fast");
    EXPECT_EQ(driver, kept);
    EXPECT_EQ(Choose("missing", both), E3_DEFAULTDRIVER);
    EXPECT_EQ(Choose(nullptr, both), E3_DEFAULTDRIVER);
    EXPECT_EQ(Choose("Fast", {both.names, 143}), E3_DEFAULTDRIVER) << "an outdated driver";
    EXPECT_TRUE(log.texts.empty());
    EXPECT_EQ(Choose("missing", {}), "");
    EXPECT_EQ(driver, nullptr);
    EXPECT_THAT(log.texts, testing::ElementsAre("Software driver not found!"));
}

TEST_F(Drivers, AreUsedWithAWarningWhenBuiltForOtherRecords)
{
    EXPECT_EQ(Choose("Fast", {{"Fast"}, E3_INTERFACE_VERSION, 100}), "Fast");
    EXPECT_THAT(log.texts, testing::ElementsAre(
                               testing::HasSubstr("Driver (Fast) was not properly compiled.")));
}

TEST_F(Drivers, ShareABackgroundPicture)
{
    const e3_PTR<TestDriver> first(new TestDriver), second(new TestDriver);
    const e3_PTR<TPicture> picture(new TPicture);
    for (TPicture* background : {picture.get(), static_cast<TPicture*>(nullptr)}) {
        first->SetBkImage(background);
        second->SetBkImage(background);
    }
    EXPECT_THAT(first->calls, testing::ElementsAre("LoadTexture"));
    EXPECT_THAT(second->calls, testing::ElementsAre("UnloadTexture"));
    EXPECT_EQ(picture->AddRef(), 2);
    picture->Release();
}

TEST_F(Drivers, GiveTheirBackgroundBackWhenTheyGo)
{
    const e3_PTR<TPicture> picture(new TPicture);
    DRIVER3D* removed = new TestDriver;
    removed->SetBkImage(picture.get());
    RemoveDriver(removed, true);
    EXPECT_EQ(picture->stages[0].uses, 0);
    EXPECT_EQ(picture->AddRef(), 2);
    picture->Release();
}

TEST_F(Drivers, AskForSettings)
{
    EXPECT_EQ(DRIVER_GetData(nullptr, 1), 4096u);
    EXPECT_EQ(DRIVER_GetData(nullptr, 2), 1u);
    EXPECT_EQ(DRIVER_GetData(nullptr, 4), 32u);
    EXPECT_EQ(DRIVER_GetData(nullptr, 99), 0u);
}
