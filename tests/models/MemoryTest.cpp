// A model that is loaded while memory is short is whole, or nothing of it is there.
#include "ModelFixture.h"
#include "TempFolder.h"

#include <array>
#include <fstream>
#include <sys/resource.h>
#include <unistd.h>

#ifndef __SANITIZE_ADDRESS__ // which reserves terabytes

TEST_F(ModelTest, LoadsWholeOrNotAtAllWhenMemoryEnds)
{
    constexpr uint32_t FACES = 300'000;
    std::string file(80, ' ');
    const auto add = [&](const auto& values) {
        file.append(reinterpret_cast<const char*>(&values), sizeof values);
    };
    add(FACES);
    for (uint32_t i = 0; i < FACES; ++i) {
        const auto x = float(i);
        add(std::array<float, 12>{0, 0, 1, x, 0, 0, x + 1, 0, 0, x, 1, 0});
        add(uint16_t());
    }
    const TempFolder folder;
    folder.Write("model.stl", file);

    const ErrorLog log;
    rlimit usual;
    getrlimit(RLIMIT_AS, &usual);
    constexpr rlim_t LEAST = 32 << 20, STEP = 2 << 20; // the program that reads models starts
    bool isLoaded = false;
    for (rlim_t more = LEAST; !isLoaded; more += STEP) {
        rlim_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        const rlimit low = {pages * getpagesize() + more, usual.rlim_max};
        setrlimit(RLIMIT_AS, &low);
        isLoaded = scene->LoadObject(Open(folder.File("model.stl")).get(), &context, 0, nullptr);
        setrlimit(RLIMIT_AS, &usual);
    }
    ASSERT_EQ(GetMeshes().size(), 1u);
    EXPECT_EQ(GetMeshes()[0]->facecount, FACES);
}

TEST_F(ModelTest, X3dHasTheMemoryForPartsThatShareOneLongListOfPoints)
{
    constexpr size_t LONG = 1 << 20, SETS = 800;
    std::string sets;
    for (size_t i = 0; i < SETS; ++i) {
        const std::string set = i % 2 ? "IndexedLineSet" : "IndexedFaceSet";
        const std::string points =
            i ? "USE='a'" : "DEF='a' point='0 0 0 1 0 0 0 1 0" + std::string(LONG, ' ') + '\'';
        sets += "<Shape><" + set + " coordIndex='0 1 2'><Coordinate " + points + "/></" + set +
                "></Shape>";
    }
    const TempFolder folder;
    folder.Write("a.x3d", "<?xml version=\"1.0\"?><X3D><Scene>" + sets + "</Scene></X3D>");
    EXPECT_TRUE(Load(folder.File("a.x3d")));
}

#endif
