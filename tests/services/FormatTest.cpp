#include "ErrorLog.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TempFolder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

constexpr e3_GUID GUID(uint32_t number) { return {number, 0, 0, {}}; }

// An engine without modules, and formats that tests register themselves.
class Formats : public testing::Test
{
protected:
    Formats() : engine(folder.path) {}

    FILETYPE* Register(uint32_t id, const wchar_t* extensions, const char* signature = "",
                       uint32_t flags = E3_FORMAT_SCENE | E3_FORMAT_READ)
    {
        const e3_GUID guid = GUID(id);
        FILETYPE* const type = api->RegisterType(
            extensions, (L"Format " + std::to_wstring(id)).c_str(), 0, flags, &guid);
        type->signature = signature;
        return type;
    }

    uint32_t Detect(const std::string& content, FTINFO* query = nullptr)
    {
        const e3_PTR<e3_STREAM> stream(
            e3_STREAM::CreateFromMemory(const_cast<char*>(content.data()), content.size()));
        const FILETYPE* const type = e3GetFileFormat(stream.get(), query);
        EXPECT_EQ(stream->GetPos(), 0);
        return type ? type->e3_type.first : 0;
    }

    std::vector<uint32_t> Order()
    {
        std::vector<uint32_t> ids;
        for (int i = 0; i < api->fileTypes->count; ++i)
            ids.push_back(static_cast<FILETYPE*>(api->fileTypes->At(i))->e3_type.first);
        return ids;
    }

    TempFolder folder;
    RunningEngine engine;
};

} // namespace

TEST_F(Formats, AreRecognisedByRules)
{
    const std::string size =
        std::string("data\0\0\0\0", 8).replace(4, 1, 1, 8); // ends with its size
    const struct {
        std::string data;
        const char* rules;
        int verdict;
    } cases[] = {
        {"MZ..", "#signature{'M','Z'} ", 1},
        {"MZ..", "# signature { 0x4D, 0x5a } ", 1},
        {"MZ..", "#signature{\"MZ\" 3 4} ", 1},
        {"MX..", "#signature{'M','Z'} ", 0},
        {"a  b", "#SIGNATURE { \"a  b\" } ", 1},
        {size, "#signature{$seek -4 $filesize} ", 1},
        {size, "#signature{$seek -4, $filesize} ", 0},
        {"MZ..", "#signature{'M'} #antisignature{,'Z'} ", -1},
        {"MZ..", "#signature{'M'} #signature{'Z'} ", 1},
        {"MZ..", "#signature{'M'} # ", 0},
        {"MZ..", "#signature{} ", 1},
        {"MZ..", "#signature{\"MZ ", 0},
        {"MZ..", "#signature{'M", 0},
        {"MZ..", "#signature{$seek", 0},
        {"MZ..", "#signature{$seek 2000000000, 0x00} ", 1},
        {std::string(100, 'a') + "b", "#signature{$seek 100 'b'} ", 1},
    };
    for (const auto& c : cases) {
        const e3_PTR<e3_STREAM> stream(
            e3_STREAM::CreateFromMemory(const_cast<char*>(c.data.data()), c.data.size()));
        EXPECT_EQ(detTYPE(stream.get()).Analyze(c.rules), c.verdict) << c.rules;
    }
    const std::string longWord = "#signature{" + std::string(500, 'w') + " 'M'} ";
    const e3_PTR<e3_STREAM> stream(e3_STREAM::CreateFromMemory(const_cast<char*>("MZ"), 2));
    EXPECT_EQ(detTYPE(stream.get()).Analyze(longWord.c_str()), 1);
}

TEST_F(Formats, AreDetectedByContentNameAndHint)
{
    FILETYPE* const first = Register(1, L"aaa", "#signature{'A'} ");
    FILETYPE* const second = Register(2, L"bbb,ccc", "#signature{'A'} ");
    Register(3, L"ddd,img*");
    Register(4, L"eee", "#signature{'E'} ",
             E3_FORMAT_PICTURE | E3_FORMAT_NEEDSNAME | E3_FORMAT_READ);

    EXPECT_EQ(Detect("A"), 2u) << "the last one that knows the content";
    EXPECT_EQ(Detect("X"), 0u);
    EXPECT_EQ(Detect("E"), 0u) << "the content alone doesn't tell";
    FTINFO query;
    query.hint = first;
    EXPECT_EQ(Detect("A", &query), 1u);
    query.hint = second;
    EXPECT_EQ(Detect("X", &query), 2u) << "nothing better than the hint";
    query = {};
    query.after = second;
    EXPECT_EQ(Detect("A", &query), 0u);
    query = {};
    query.kind = E3_FORMAT_PICTURE;
    EXPECT_EQ(Detect("A", &query), 0u);

    folder.Write("x.ddd", "?");
    folder.Write("image", "?");
    folder.Write("x.eee", "E");
    folder.Write("x.bbb", "A");
    const auto byName = [&](const wchar_t* name) {
        return api->GetFileTypeByFullName(folder.WideFile(name).c_str()).first;
    };
    EXPECT_EQ(byName(L"x.ddd"), 3u);
    EXPECT_EQ(byName(L"image"), 0u) << "patterns begin with * or ?";
    EXPECT_EQ(byName(L"x.eee"), 4u);
    EXPECT_EQ(byName(L"x.bbb"), 2u);
    EXPECT_EQ(byName(L"missing.ddd"), 3u) << "what can't be opened is known by its name";
    first->enabled = false;
    second->enabled = false;
    EXPECT_EQ(Detect("A"), 0u);
    EXPECT_EQ(api->GetFileType(L"DDD"), GUID(3));
    EXPECT_EQ(api->GetFileTypeEx(L"a/b.ddd"), GUID(3));
}

TEST_F(Formats, AreRecognisedByTheEndOfALongPath)
{
    Register(1, L"aaa");
    std::string deep;
    for (int i = 0; i < 3; ++i)
        deep += std::string(120, 'd') + '/';
    std::filesystem::create_directories(folder.path / deep);
    folder.Write(deep + "x.aaa", "?");
    const e3_PTR<e3_STREAM> stream(
        e3_STREAM::CreateW(nullptr, e3Wide(folder.File(deep + "x.aaa").c_str()).c_str(), 0x101));
    ASSERT_TRUE(stream);
    EXPECT_EQ(e3GetFileFormat(stream.get(), nullptr), GetFileTypeByExt(L"x.aaa", L"aaa", nullptr));
}

TEST_F(Formats, AreSortedByPriorityAndName)
{
    Register(3, L"c");
    Register(1, L"b");
    Register(2, L"a")->priority = 1;
    Register(1, L"a");
    api->SortFileTypes();
    EXPECT_THAT(Order(), ElementsAre(2, 1, 1, 3));
    EXPECT_STREQ(static_cast<FILETYPE*>(api->fileTypes->At(1))->extensions.GetBuffer(), L"a");
}

// A module that registers a format again replaces it in place.
TEST_F(Formats, ReplaceThemselves)
{
    const ErrorLog log;
    wchar_t name[] = L"Name", extensions[] = L"a,,b";
    e3_FILETYPE type;
    type.name = name;
    type.extensions = extensions;
    type.e3_type = GUID(5);
    type.flags = E3_FORMAT_SCENE | E3_FORMAT_READ;
    EXPECT_EQ(api->RegisterTYPE(&type), 1);
    EXPECT_THAT(log.texts, ElementsAre("RegisterTYPE:\ne3_FILETYPE::hInstance - null"));
    EXPECT_EQ(api->RegisterTYPE(&type), 1);
    type.flags = E3_FORMAT_SCENE | E3_FORMAT_WRITE;
    EXPECT_EQ(api->RegisterTYPE(&type), 2);
    EXPECT_EQ(GetFileINFO(&type.e3_type, 0)->extList, (std::vector<std::wstring>{L"a", L"", L"b"}));

    wchar_t back[E3_MAXPATH];
    e3_FILETYPE info;
    info.name = back;
    EXPECT_TRUE(api->GetFileTypeInfo(&type.e3_type, &info));
    EXPECT_STREQ(back, L"Name");
    EXPECT_TRUE(api->GetFileTypeByIndex(1, &info));
    EXPECT_EQ(info.flags, E3_FORMAT_SCENE | E3_FORMAT_WRITE);
    EXPECT_FALSE(api->GetFileTypeByIndex(2, &info));
}

// Reader and writer of one format have the same GUID.
TEST_F(Formats, KeepTheirConfiguration)
{
    const auto registerAll = [this] {
        api->fileTypes->FreeAll();
        Register(7, L"a", "", E3_FORMAT_SCENE | E3_FORMAT_READ);
        Register(7, L"a", "", E3_FORMAT_SCENE | E3_FORMAT_WRITE)->order = -1;
        Register(8, L"b");
        Register(9, L"c");
        api->SortFileTypes();
    };
    const e3_GUID guid = GUID(7);
    registerAll();
    const auto unchanged = NewMemoryStream();
    EXPECT_FALSE(api->SaveFiletypeConfig(unchanged.get()));

    GetFileINFO(&guid, E3_FORMAT_WRITE)->enabled = false;
    const auto disabled = NewMemoryStream();
    EXPECT_TRUE(api->SaveFiletypeConfig(disabled.get()));
    registerAll();
    disabled->Seek(0, e3_SEEK_START);
    api->LoadFiletypeConfig(disabled.get());
    EXPECT_TRUE(GetFileINFO(&guid, E3_FORMAT_READ)->enabled);
    EXPECT_FALSE(GetFileINFO(&guid, E3_FORMAT_WRITE)->enabled);

    api->fileTypes->Swap(2, 3);
    EXPECT_THAT(Order(), ElementsAre(7, 7, 9, 8));
    const auto reordered = NewMemoryStream();
    api->SaveFiletypeConfig(reordered.get());
    registerAll();
    Register(6, L"new");
    api->SortFileTypes();
    EXPECT_THAT(Order(), ElementsAre(6, 7, 7, 8, 9));
    reordered->Seek(0, e3_SEEK_START);
    api->LoadFiletypeConfig(reordered.get());
    EXPECT_THAT(Order(), ElementsAre(6, 7, 7, 9, 8));
    EXPECT_FALSE(GetFileINFO(&guid, E3_FORMAT_WRITE)->enabled);
}

TEST_F(Formats, IgnoreNonsenseInTheConfiguration)
{
    Register(7, L"a");
    const std::string text =
        "enable=0\n[other]\n{x\n[formats]\n{00000007-0000-0000-0000-000000000000}\nno value\n"
        "colour=1\n{garbage}\nenable=0\n" +
        std::string(1000, 'x');
    const e3_PTR<e3_STREAM> stream(
        e3_STREAM::CreateFromMemory(const_cast<char*>(text.data()), text.size()));
    EXPECT_TRUE(api->LoadFiletypeConfig(stream.get()));
    const e3_GUID guid = GUID(7);
    EXPECT_TRUE(GetFileINFO(&guid, 0)->enabled);
}

TEST(SiblingFile, LiesBesideTheOtherOrWhereItsWholePathSays)
{
    const RunningEngine engine;
    const TempFolder folder;
    std::filesystem::create_directories(folder.path / "models");
    folder.Write("brick.png", "");
    folder.Write("models/wood.png", "");
    const auto find = [&](const std::wstring& name) {
        wchar_t found[E3_MAXPATH];
        api->GetSiblingFile(folder.WideFile(L"models/house.obj").c_str(), name.c_str(), found);
        return std::wstring(found);
    };
    EXPECT_EQ(find(L"C:\\textures\\wood.png"), folder.WideFile(L"models/wood.png"));
    EXPECT_EQ(find(folder.WideFile(L"brick.png")), folder.WideFile(L"brick.png"));
    EXPECT_EQ(find(L"../brick.png"), folder.WideFile(L"brick.png"));
}

TEST(CacheText, IsReadInBothForms)
{
    const auto stream = NewMemoryStream();
    WriteStr(stream.get(), "narrow");
    WriteStr(stream.get(), L"wide");
    WriteStr(stream.get(), L"longer than the buffer");
    WriteStr(stream.get(), std::string(40000, 'x').c_str());
    WriteStr(stream.get(), static_cast<const char*>(nullptr));
    stream->WriteWord(0x1234);
    stream->Seek(0, e3_SEEK_START);
    wchar_t wide[8];
    char narrow[8];
    EXPECT_EQ(ReadStrW(stream.get(), wide, 8), 6);
    EXPECT_STREQ(wide, L"narrow");
    EXPECT_EQ(ReadStr(stream.get(), narrow, 8), 4);
    EXPECT_STREQ(narrow, "wide");
    EXPECT_EQ(ReadStrW(stream.get(), wide, 8), 22);
    EXPECT_STREQ(wide, L"longer ");
    EXPECT_EQ(ReadStr(stream.get(), narrow, 8), 32767);
    EXPECT_EQ(ReadStrW(stream.get()), nullptr);
    EXPECT_EQ(stream->ReadWord(), 0x1234) << "nothing is left over";
}

TEST(Settings, HaveAPathBelowTheirRoot)
{
    const RunningEngine engine;
    const e3_GUID root = GUID(1);
    const struct {
        const e3_GUID* root;
        const char *name, *key, *value;
    } cases[] = {
        {nullptr, "(machine|user)a\\b\\c", "?a?a\\b", "c"},
        {nullptr, "plain", "", "plain"},
        {&root, "plain", "Plugins\\{00000001-0000-0000-0000-000000000000}\\", "plain"},
        {nullptr, "(other)a\\b", "a", "b"},
        {nullptr, "(open", "", "(open"},
    };
    for (const auto& c : cases) {
        char key[E3_MAXPATH];
        const char* name = c.name;
        EXPECT_TRUE(api->GetValuePath(c.root, &name, key));
        EXPECT_STREQ(key, c.key);
        EXPECT_STREQ(name, c.value);
    }
    EXPECT_EQ(api->GetValueI(nullptr, "x", 7), 7u);
    wchar_t text[8] = L"mine";
    EXPECT_FALSE(api->GetValueW(nullptr, "x", text, 8));
    EXPECT_STREQ(text, L"mine");
    wchar_t folder[E3_MAXPATH];
    EXPECT_TRUE(api->GetSpecialFolderW(0, folder, E3_MAXPATH));
    EXPECT_EQ(folder, e3Wide((PluginFolder() + "/").c_str()));
}

TEST(XmlDocument, DescribesAFormat)
{
    const RunningEngine engine;
    const e3_GUID guid = GUID(1);
    FILETYPE* const type = api->RegisterType(L"a", L"A", 0, E3_FORMAT_SCENE, &guid);
    e3_XMLNODE* node = nullptr;
    EXPECT_EQ(api->QueryFormatInfo(&guid, node, 0), 0) << "nobody describes it";
    EXPECT_EQ(node, nullptr);

    const e3_PTR<e3_EXTENSION> document(api->CreateExtension(E3_XMLDOCUMENT));
    node = dynamic_cast<e3_XMLNODE*>(document.get());
    ASSERT_NE(node, nullptr);
    node->SetDeclaration(L"xml version=\"1.0\"");
    e3_XMLNODE* format = node->AddChild("Format");
    type->QueryFormatInfo(format, 0);
    format->SetText(L"1 < 2");
    const auto stream = NewMemoryStream();
    EXPECT_TRUE(node->SaveText(stream.get()));
    const auto bytes = Bytes(stream.get());
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()),
              "<?xml version=\"1.0\"?>\n<Format>\n"
              "  <Info GUID=\"{00000001-0000-0000-0000-000000000000}\" flags=\"1\" />1 &lt; "
              "2</Format>\n");
}

TEST(XmlDocument, ReadsAndChangesElements)
{
    const RunningEngine engine;
    const e3_PTR<e3_EXTENSION> extension(api->CreateExtension(E3_XMLDOCUMENT));
    auto* const document = dynamic_cast<e3_XMLNODE*>(extension.get());
    ASSERT_NE(document, nullptr);
    const auto load = [&](std::string text) {
        const e3_PTR<e3_STREAM> stream(e3_STREAM::CreateFromMemory(text.data(), text.size()));
        return document->LoadText(stream.get());
    };
    EXPECT_EQ(load("<Format><Info"), E3_FAILED);
    EXPECT_EQ(load("<Format><Info flags='1'/></Format>"), 1);

    e3_XMLNODE* const format = document->FindChild(L"Format");
    ASSERT_NE(format, nullptr);
    EXPECT_EQ(format->FindChild(L"info"), nullptr);
    format->FindChild(L"Info")->SetAttribute(L"flags", L"\x416 \"2\"");
    EXPECT_NE(format->AddChild("Property"), format->AddChild("Property")) << "always a new one";
    const auto stream = NewMemoryStream();
    document->SaveText(stream.get());
    const auto bytes = Bytes(stream.get());
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()),
              "<Format>\n  <Info flags=\"\u0416 &quot;2&quot;\" />\n  <Property />\n"
              "  <Property />\n</Format>\n");
}

TEST(XmlDocument, DescribesTheParametersOfLights)
{
    const RunningEngine engine;
    const e3_PTR<e3_EXTENSION> extension(api->CreateExtension(E3_XMLDOCUMENT));
    const e3_PTR<e3_EXTENSION> light(api->CreateExtension("e3_light"));
    auto* const document = dynamic_cast<e3_XMLNODE*>(extension.get());
    ASSERT_NE(document, nullptr);
    EXPECT_EQ(light->QueryInfo(document, 0), 1);
    const auto stream = NewMemoryStream();
    document->SaveText(stream.get());
    const auto bytes = Bytes(stream.get());
    const std::string text(bytes.begin(), bytes.end());
    size_t place = 0;
    for (const char* part :
         {"<?xml version=\"1.0\"?>", "<Interface>", "<Properties>", "<Category name=\"Light\">",
          "prop=\"406\" readonly=\"1\"", "type=\"color\" default=\"0\" min=\"0\" max=\"1e31\"",
          "prop=\"400\" readonly=\"1\"", "prop=\"401\" />", "prop=\"402\" />", "prop=\"403\" />",
          "<Category name=", "prop=\"407\" readonly=\"1\"", "prop=\"408\" />", "prop=\"409\" />",
          "prop=\"410\" />", "</Category>\n    </Category>"}) {
        place = text.find(part, place);
        ASSERT_NE(place, std::string::npos) << part << " is missing in\n" << text;
    }
}
