#include "ErrorLog.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TempFolder.h"
#include "TestContext.h"

#include <cmath>
#include <filesystem>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

using PICTURE = e3_PTR<TPicture>;

constexpr int WIDTH = 37, HEIGHT = 23;

// Smooth enough for JPEG, and no two corners alike.
PICTURE NewGradient(bool withAlpha = false)
{
    PICTURE picture(new TPicture(WIDTH, HEIGHT, withAlpha));
    for (int y = 0; y < HEIGHT; ++y)
        for (int x = 0; x < WIDTH; ++x) {
            unsigned char* const pixel = picture->GetScanLine(y) + x * (withAlpha ? 4 : 3);
            pixel[0] = static_cast<uint8_t>(6 * x);
            pixel[1] = static_cast<uint8_t>(200 - 5 * y);
            pixel[2] = static_cast<uint8_t>(30 + 2 * x + 3 * y);
            if (withAlpha)
                pixel[3] = static_cast<uint8_t>(10 * y + 10);
        }
    return picture;
}

// The largest difference of a colour byte; 256 for pictures of another size or depth.
int Difference(TPicture& a, TPicture& b)
{
    if (!a.header || !b.header || a.width != b.width || a.height != b.height ||
        a.header->bits != b.header->bits)
        return 256;
    int most = 0;
    for (int y = 0; y < a.height; ++y)
        for (int i = 0; i < a.width * a.header->bits / 8; ++i)
            most = std::max(most, std::abs(a.GetScanLine(y)[i] - b.GetScanLine(y)[i]));
    return most;
}

// Remembers what it is told to keep.
class Settings : public TestContext
{
public:
    bool SetValueI(const e3_GUID*, const char* name, uint32_t value) override
    {
        written.push_back(value);
        settings[name] = std::to_wstring(value);
        return true;
    }

    std::vector<uint32_t> written;
};

class PictureFile : public testing::Test
{
protected:
    bool Load(TPicture& picture, const std::string& file)
    {
        return picture.LoadA(folder.File(file).c_str(), &context);
    }
    bool Save(TPicture& picture, const std::string& file, const e3_GUID& format, float quality = -1)
    {
        return picture.SaveA(folder.File(file).c_str(), &format, &context, quality);
    }

    // Writes the picture as scene files hold it, and reads it into a new one.
    PICTURE ThroughScene(TPicture& picture)
    {
        const auto stream = NewMemoryStream();
        stream->NewChunk(1);
        EXPECT_EQ(picture.Save(stream.get(), &context), 1);
        stream->CloseChunk();
        stream->Seek(0, e3_SEEK_START);
        stream->OpenChunk(nullptr);
        PICTURE copy(new TPicture);
        EXPECT_EQ(copy->Load(stream.get(), &context), 1);
        return copy;
    }

    RunningEngine engine;
    TempFolder folder;
    TestContext context;
};

} // namespace

TEST_F(PictureFile, ComesBackFromEveryFormatThatIsWritten)
{
    const struct {
        const char* file;
        e3_GUID format;
        int difference; // a picture may come back with
        bool keepsAlpha;
        int maskedDifference; // of one with an alpha channel
    } cases[] = {
        {"a.png", IID_FT_PNG, 0, true, 0},
        {"a.tif", IID_FT_TIF, 0, true, 0},
        {"a.bmp", IID_FT_BMP, 0, false, 0},
        {"a.jpg", IID_FT_JPG, 12, false, 12},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file);
        const PICTURE plain = NewGradient(), masked = NewGradient(true);
        const PICTURE copy(new TPicture);
        ASSERT_TRUE(Save(*plain, c.file, c.format));
        ASSERT_TRUE(Load(*copy, c.file));
        EXPECT_LE(Difference(*plain, *copy), c.difference);
        EXPECT_EQ(copy->format, c.format);
        EXPECT_EQ(copy->sourceSize, std::filesystem::file_size(folder.path / c.file));
        EXPECT_EQ(copy->sourceName.GetBuffer(), e3Wide(folder.File(c.file).c_str()));

        ASSERT_TRUE(Save(*masked, c.file, c.format));
        ASSERT_TRUE(Load(*copy, c.file));
        EXPECT_EQ(copy->header->bits, c.keepsAlpha ? 32 : 24);
        EXPECT_LE(Difference(c.keepsAlpha ? *masked : *PICTURE(masked->Convert(24)), *copy),
                  c.maskedDifference);
    }
}

TEST_F(PictureFile, ReadsTargaAndGif)
{
    // Two pixels side by side: red and blue.
    std::string targa(18, '\0');
    targa[2] = 2;   // true colour
    targa[12] = 2;  // width
    targa[14] = 1;  // height
    targa[16] = 24; // bits
    targa += std::string("\0\0\xFF\xFF\0\0", 6);
    folder.Write("a.tga", targa);
    folder.Write("a.gif", std::string("GIF89a\2\0\1\0\x80\0\0\xFF\0\0\0\0\xFF"
                                      ",\0\0\0\0\2\0\1\0\0\2\2\x44\x0A\0;",
                                      35));
    for (const char* file : {"a.tga", "a.gif"}) {
        const PICTURE picture(new TPicture);
        ASSERT_TRUE(Load(*picture, file)) << file;
        ASSERT_EQ(picture->width, 2);
        EXPECT_EQ(picture->GetTexel(0, 0), 0x0000FFu) << file;
        EXPECT_EQ(picture->GetTexel(1, 0), 0xFF0000u) << file;
    }
}

TEST_F(PictureFile, ReadsTiffFilesOfOtherPrograms)
{
    // Two pixels, one above the other.
    const auto makeTiff = [](uint16_t channels, uint16_t orientation, uint16_t alphaKind,
                             const std::string& pixels) {
        constexpr uint16_t SHORT = 3, PIXELS = 200, BITS = 220;
        // Tags and their values, which are numbers or places in the file.
        const uint16_t entries[][2] = {{256, 1},           {257, 2},
                                       {258, BITS},        {259, 1},
                                       {262, 2},           {273, PIXELS},
                                       {274, orientation}, {277, channels},
                                       {278, 2},           {279, uint16_t(pixels.size())},
                                       {338, alphaKind}};
        std::string file("II*\0\x8\0\0\0", 8);
        const auto add = [&](uint32_t value, int bytes) {
            file.append(reinterpret_cast<const char*>(&value), bytes);
        };
        const int count = channels == 4 ? 11 : 10;
        add(count, 2);
        for (int i = 0; i < count; ++i) {
            add(entries[i][0], 2);
            add(SHORT, 2);
            add(entries[i][0] == 258 ? channels : 1, 4);
            add(entries[i][1], 4);
        }
        file.resize(PIXELS);
        file += pixels;
        file.resize(BITS);
        return file + std::string("\x8\0\x8\0\x8\0\x8\0", 8);
    };
    constexpr uint16_t MULTIPLIED = 1, PLAIN = 2, UPRIGHT = 1, BOTTOMFIRST = 4;
    const struct {
        const char* name;
        std::string file;
        uint32_t above; // as GetTexel has it
    } cases[] = {
        {"rows", makeTiff(3, UPRIGHT, 0, "\x1\x2\x3\x4\x5\x6"), 0x030201},
        {"bottom first", makeTiff(3, BOTTOMFIRST, 0, "\x1\x2\x3\x4\x5\x6"), 0x060504},
        {"alpha", makeTiff(4, UPRIGHT, PLAIN, "\x10\x20\x30\x40\x1\x1\x1\x1"), 0x302010},
        {"multiplied by alpha", makeTiff(4, UPRIGHT, MULTIPLIED, "\x10\x20\x30\x40\x1\x1\x1\x1"),
         0xBF8040},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        folder.Write("a.tif", c.file);
        const PICTURE picture(new TPicture);
        ASSERT_TRUE(Load(*picture, "a.tif"));
        ASSERT_EQ(picture->height, 2);
        EXPECT_EQ(picture->GetTexel(0, 1), c.above);
    }
}

TEST_F(PictureFile, IsKnownByItsContent)
{
    ASSERT_TRUE(Save(*NewGradient(), "wrong.jpg", IID_FT_PNG));
    const PICTURE picture(new TPicture);
    ASSERT_TRUE(Load(*picture, "wrong.jpg"));
    EXPECT_EQ(picture->format, IID_FT_PNG);
}

TEST_F(PictureFile, LeavesNoOldImageUnderANewName)
{
    const PICTURE picture = NewGradient();
    EXPECT_FALSE(Load(*picture, "missing.png"));
    EXPECT_TRUE(picture->header) << "nothing has been tried yet";
    folder.Write("damaged.png", "\x89PNG\r\n\x1A\n and then nonsense");
    EXPECT_FALSE(Load(*picture, "damaged.png"));
    EXPECT_EQ(picture->header, nullptr);
    EXPECT_EQ(picture->sourceName.Length(), 0);

    TPicture* loaded = picture.get();
    EXPECT_EQ(GetPicture(&loaded, folder.WideFile(L"damaged.png").c_str(), nullptr, nullptr, 0), 2);
    EXPECT_EQ(loaded, nullptr);
    EXPECT_EQ(GetPicture(&loaded, folder.WideFile(L"missing.png").c_str(), nullptr, nullptr, 0), 0);
}

TEST_F(PictureFile, ChecksAlphaOnRequest)
{
    ASSERT_TRUE(Save(*NewGradient(true), "a.png", IID_FT_PNG));
    const std::wstring file = folder.WideFile(L"a.png");
    for (const uint32_t options : {0, 1, 3}) {
        TPicture* loaded;
        ASSERT_EQ(GetPicture(&loaded, file.c_str(), nullptr, &context, options), 1);
        EXPECT_EQ((loaded->flags & e3_PICTURE_USEALPHA) != 0, options == 3);
        loaded->Release();
    }
}

TEST_F(PictureFile, SurvivesDamage)
{
    for (const auto& [file, format] : {std::pair("a.png", IID_FT_PNG),
                                       {"a.jpg", IID_FT_JPG},
                                       {"a.bmp", IID_FT_BMP},
                                       {"a.tif", IID_FT_TIF}}) {
        ASSERT_TRUE(Save(*NewGradient(), file, format));
        const std::string whole = folder.Read(file);
        const PICTURE picture(new TPicture);
        for (size_t i = 0; i < whole.size(); i += i < 64 ? 1 : whole.size() / 16) {
            std::string changed = whole;
            changed[i] = static_cast<char>(~changed[i]);
            for (const std::string& damaged : {whole.substr(0, i), changed}) {
                folder.Write(file, damaged);
                const bool isLoaded = Load(*picture, file);
                EXPECT_EQ(isLoaded, picture->header != nullptr);
            }
        }
    }
}

// Of one colour, but its pixels would need more than a gigabyte.
TEST_F(PictureFile, IsRefusedWhenItsSizeIsOutOfAllProportion)
{
    const char webp[] =
        "RIFF\x22\0\0\0WEBPVP8L\x16\0\0\0/\xFE\xBF\xFF\x0F(r\xC9*\xD3\xFF\x02\0\0\0\0\0"
        "\0\0\0\0\0";
    folder.Write("a.webp", std::string(webp, sizeof webp - 1));
    EXPECT_FALSE(Load(*PICTURE(new TPicture), "a.webp"));
}

TEST_F(PictureFile, LeavesNothingBehindWhenSavingFails)
{
    EXPECT_FALSE(Save(*PICTURE(new TPicture), "empty.png", IID_FT_PNG));
    EXPECT_FALSE(Save(*NewGradient(), "a.tga", IID_FT_TGA)) << "is only read";
    EXPECT_FALSE(Save(*NewGradient(), "a.xyz", e3_GUID{1, 2, 3, {}}));
    const ErrorLog log;
    std::filesystem::create_symlink("/dev/full", folder.path / "full.png");
    EXPECT_FALSE(Save(*NewGradient(), "full.png", IID_FT_PNG));
    const std::filesystem::directory_iterator files(folder.path);
    EXPECT_EQ(std::distance(begin(files), end(files)), 1) << "the link was there before";
}

TEST_F(PictureFile, TakesTheQualityOfJpegs)
{
    const PICTURE picture = NewGradient();
    const auto size = [&](e3_CONTEXT* settings, float quality) {
        const auto stream = NewMemoryStream();
        EXPECT_TRUE(picture->SaveEx(stream.get(), &IID_FT_JPG, settings, quality));
        return stream->GetSize();
    };
    const int coarse = size(&context, 0.05f), fine = size(&context, 0.95f);
    EXPECT_LT(coarse, fine);
    EXPECT_EQ(size(nullptr, 0.05f), coarse) << "without any settings, too";

    Settings settings;
    settings.settings["e_quality"] = L"95";
    EXPECT_EQ(size(&settings, 0.05f), coarse);
    EXPECT_THAT(settings.written, ElementsAre(5, 95));
    settings.written.clear();
    EXPECT_EQ(size(&settings, -1), fine);
    EXPECT_THAT(settings.written, IsEmpty());
}

TEST_F(PictureFile, IsReadAgainIntoTheSamePicture)
{
    ASSERT_TRUE(Save(*NewGradient(), "a.png", IID_FT_PNG));
    const PICTURE picture(new TPicture);
    ASSERT_TRUE(Load(*picture, "a.png"));
    picture->stages[2] = {true, 3};
    picture->AddSceneRef();
    picture->flags |= e3_PICTURE_USEALPHA;
    const auto reload = [&] { return picture->Reload(picture->sourceName.GetBuffer(), &context); };

    folder.Write("a.png", "\x89PNG nonsense");
    EXPECT_TRUE(reload());
    EXPECT_EQ(picture->width, 32) << "a black square takes its place";
    EXPECT_EQ(picture->GetTexel(16, 16), 0u);

    ASSERT_TRUE(Save(*NewGradient(true), "a.png", IID_FT_PNG));
    EXPECT_TRUE(reload());
    EXPECT_EQ(Difference(*picture, *NewGradient(true)), 0);
    EXPECT_EQ(picture->format, IID_FT_PNG);
    EXPECT_TRUE(picture->flags & e3_PICTURE_USEALPHA);
    EXPECT_TRUE(picture->stages[2].loaded);
    EXPECT_EQ(picture->GetUsageInfo(2), 3);
    EXPECT_EQ(picture->sceneUses, 1);

    std::filesystem::remove(folder.path / "a.png");
    EXPECT_FALSE(reload());
    EXPECT_EQ(picture->width, WIDTH);
}

TEST_F(PictureFile, TravelsInSceneFiles)
{
    const struct {
        e3_GUID format, comesBackAs;
        int mostDifference;
    } cases[] = {
        {IID_FT_PNG, IID_FT_PNG, 0},
        {IID_FT_JPG, IID_FT_JPG, 12},
        {IID_FT_GIF, IID_FT_PNG, 0}, // can't be written
        {IID_FT_NULL, IID_FT_PNG, 0},
    };
    for (const auto& c : cases) {
        const PICTURE picture = NewGradient();
        picture->format = c.format;
        picture->name.Set(L"posx");
        const PICTURE copy = ThroughScene(*picture);
        EXPECT_LE(Difference(*picture, *copy), c.mostDifference);
        EXPECT_EQ(copy->format, c.comesBackAs);
        EXPECT_EQ(copy->name.Compare(L"posx"), 0);
        EXPECT_GT(copy->sourceSize, 0);
        EXPECT_EQ(copy->source ? copy->source->GetSize() : 0, copy->sourceSize);
    }
    EXPECT_THAT(context.messages, IsEmpty());

    const PICTURE photo = NewGradient();
    photo->format = IID_FT_JPG;
    const PICTURE saved = ThroughScene(*photo), again = ThroughScene(*saved);
    EXPECT_EQ(Bytes(again->source), Bytes(saved->source)) << "saving again loses nothing";

    const PICTURE empty(new TPicture);
    empty->name.Set(L"posx");
    EXPECT_EQ(ThroughScene(*empty)->header, nullptr);
    EXPECT_THAT(context.messages, IsEmpty()) << "there is nothing but the name";
}

TEST_F(PictureFile, TellsWhatASceneFileCouldNotKeep)
{
    const PICTURE empty(new TPicture);
    empty->format = IID_FT_PNG;
    EXPECT_EQ(ThroughScene(*empty)->header, nullptr);
    EXPECT_THAT(context.messages, ElementsAre(L"error:A picture could not be saved"));
    context.messages.clear();

    // The scene has written the picture into a file of its own, and that holds no image.
    folder.Write("a.png", "nonsense");
    const std::wstring file = folder.WideFile(L"a.png");
    e3_SAVED_PICTURE record;
    record.path.wide = file.c_str();
    record.format = IID_FT_PNG;
    const PICTURE picture = NewGradient();
    picture->saveRecord = &record;
    const PICTURE copy = ThroughScene(*picture);
    EXPECT_THAT(context.messages, ElementsAre(L"Invalid image data"));
    EXPECT_EQ(copy->width, 32);
    EXPECT_EQ(copy->header->bits, 24);
    EXPECT_EQ(copy->format, IID_FT_PNG);
}
