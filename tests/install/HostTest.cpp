// What somebody else gets: the library is installed, and the host of the first page is built
// against it and started.
#include "TempFolder.h"
#include "VirtualDisplay.h"

#include <csignal>
#include <gtest/gtest.h>
#include <set>
#include <sys/prctl.h>
#include <sys/wait.h>

namespace
{

// The first piece of C++ on the page.
std::string ReadExample()
{
    std::ifstream file(SOURCE_DIR "/README.md");
    const std::string page{std::istreambuf_iterator<char>(file), {}};
    const std::string begin = "```cpp\n";
    const size_t from = page.find(begin) + begin.size();
    return page.substr(from, page.find("```\n", from) - from);
}

// How many colours the middle of the screen has.
size_t CountColors()
{
    GdkPixbuf* const picture = gdk_pixbuf_get_from_drawable(nullptr, gdk_get_default_root_window(),
                                                            nullptr, 100, 100, 0, 0, 400, 300);
    std::set<std::string> colors;
    for (int y = 0; y < 300; ++y)
        for (int x = 0; x < 400; ++x)
            colors.emplace(reinterpret_cast<char*>(gdk_pixbuf_get_pixels(picture)) +
                               y * gdk_pixbuf_get_rowstride(picture) +
                               x * gdk_pixbuf_get_n_channels(picture),
                           3);
    g_object_unref(picture);
    return colors.size();
}

TEST(Install, LetsTheHostOfTheFirstPageShowAModel)
{
    ASSERT_TRUE(VirtualDisplay::Open());
    const TempFolder folder;
    folder.Write("host.cpp", ReadExample());
    folder.Write("Würfel.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nv 0 0 1\n"
                               "f 1 3 2\nf 1 2 4\nf 1 4 3\nf 2 3 4\n");
    const std::string place = folder.File("usr");
    const std::string build = "cmake --install '" BUILD_DIR "' --prefix '" + place +
                              "' >/dev/null && cd '" + folder.path.string() +
                              "' && export PKG_CONFIG_PATH='" + place +
                              "/lib/pkgconfig' && c++ -std=c++17 " SANITIZERS
                              " host.cpp -o host $(pkg-config --cflags --libs TeruRT gtk+-2.0)";
    ASSERT_EQ(std::system(build.c_str()), 0);
    folder.Write("CMakeLists.txt", "cmake_minimum_required(VERSION 3.25)\nproject(host CXX)\n"
                                   "find_package(TeruRT 1.0 REQUIRED)\n");
    const std::string find = "cd '" + folder.path.string() +
                             "' && cmake -B build -DCMAKE_PREFIX_PATH='" + place + "' >/dev/null";
    EXPECT_EQ(std::system(find.c_str()), 0);

    const size_t before = CountColors();
    const pid_t host = fork();
    if (!host) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        unsetenv("DRAV_INSTALL_DIR");
        setenv("LD_LIBRARY_PATH", (place + "/lib").c_str(), 1);
        execl(folder.File("host").c_str(), "host", folder.File("Würfel.obj").c_str(), nullptr);
        _exit(1);
    }
    size_t colors = before;
    for (int tenths = 0; tenths < 300 && colors < before + 3; ++tenths) {
        usleep(100000);
        colors = CountColors();
    }
    EXPECT_GE(colors, before + 3); // the window's background, and sides in different light
    EXPECT_EQ(waitpid(host, nullptr, WNOHANG), 0); // it is still there
    kill(host, SIGKILL);
    waitpid(host, nullptr, 0);
}

} // namespace
