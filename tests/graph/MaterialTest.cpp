#include "ErrorLog.h"
#include "MessageLog.h"
#include "Streams.h"
#include "TestScene.h"

#include <cmath>
#include <gmock/gmock.h>
#include <numbers>

using testing::ElementsAre;

namespace
{

constexpr int MapParam(int map, MATERIAL_MAPPARAM part)
{
    return e3_PARAM_MAP + map * e3_PARAM_MAPSTEP + part;
}

// Eight pixels in one row, as if decoded from a file's chunk: it has a format but no file name.
class Picture : public TPicture
{
public:
    explicit Picture(uint8_t shade)
    {
        std::fill(std::begin(row), std::end(row), shade);
        header = &bitmap;
        width = bitmap.width = 8;
        height = bitmap.height = 1;
        bitmap.bits = 32;
        stride = sizeof row;
        format = IID_FT_BMP;
    }
    unsigned char* GetScanLine(int) override { return row; }
    int AddSceneRef() override { return ++sceneUses; }
    int ReleaseScene() override { return --sceneUses; }
    E3RESULT Save(e3_STREAM*, e3_CONTEXT*) override { return ++saves; }

    int saves = 0;

private:
    ~Picture() override { header = nullptr; }

    e3_BITMAPINFOHEADER bitmap;
    unsigned char row[32];
};

class Material : public testing::Test
{
protected:
    e3_PTR<MATERIAL3D> New() { return e3_PTR<MATERIAL3D>(new MATERIAL3D(nullptr)); }

    void Copy(MATERIAL3D* from, MATERIAL3D* to)
    {
        const auto stream = NewMemoryStream();
        stream->NewChunk(1);
        from->Save(stream.get(), nullptr);
        stream->CloseChunk();
        stream->Seek(0, e3_SEEK_START);
        stream->OpenChunk(nullptr);
        to->Load(stream.get(), nullptr);
        EXPECT_TRUE(stream->IsEOF() || stream->CloseChunk());
    }

    e3_PTR<MATERIAL3D> material = New();
};

} // namespace

TEST_F(Material, StartsPlain)
{
    EXPECT_EQ(material->diffuse, POINT3D());
    EXPECT_EQ(material->glossiness, 0.2f);
    EXPECT_EQ(material->opacity, 1);
    EXPECT_EQ(material->maps[MAP_DIFFUSE].flags, 0x10u);
    EXPECT_EQ(material->maps[MAP_REFLECTION].source, 0xFFFF);
    EXPECT_TRUE(material->IsDefault());
    e3SetFloat(material.get(), e3_PARAM_MATERIALOPACITY, 0.5f);
    EXPECT_FALSE(material->IsDefault());
    char name[64];
    material->GetDisplayNameA(name, 64);
    EXPECT_STREQ(name, "Material #-1");
}

TEST_F(Material, KeepsAmountsInTheirRanges)
{
    const struct {
        int id;
        float value, kept;
    } cases[] = {
        {e3_PARAM_GLOSSINESS, 5, 2},
        {e3_PARAM_SPECULARSTRENGTH, -1, 0},
        {e3_PARAM_SPECULARSTRENGTH, 30, 20},
        {e3_PARAM_REFLECTION, 30, 30},
    };
    for (const auto& c : cases) {
        e3SetFloat(material.get(), c.id, c.value);
        EXPECT_EQ(e3GetFloat(material.get(), c.id), c.kept) << c.id;
    }
}

TEST_F(Material, TellsOnlyOfRealChanges)
{
    MessageLog log;
    const auto material = New();
    log.Listen(material.get(), "m");
    e3SetPoint(material.get(), e3_PARAM_DIFFUSE, {});
    EXPECT_THAT(log.Take(), ElementsAre());
    e3SetPoint(material.get(), e3_PARAM_DIFFUSE, {1, 0, 0});
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"m", e3_MSG_PROPERTIES, 0}));
    material->SetParam(e3_PARAM_TEXTUREALPHA, 1, e3_VALUE_BOOL);
    material->SetParam(e3_PARAM_TEXTUREALPHA, 5, e3_VALUE_BOOL);
    EXPECT_EQ(log.Take().size(), 1u);
    EXPECT_EQ(material->GetParam(e3_PARAM_TEXTUREALPHA, 0, e3_VALUE_BOOL), 1u);
}

TEST_F(Material, DerivesWhatPaintingReads)
{
    e3SetPoint(material.get(), e3_PARAM_DIFFUSE, {2, 0.5f, -1});
    e3SetPoint(material.get(), e3_PARAM_SPECULAR, {1, 1, 1});
    e3SetFloat(material.get(), e3_PARAM_SPECULARSTRENGTH, 0.5f);
    e3SetFloat(material.get(), e3_PARAM_GLOSSINESS, 0.5f);
    e3SetFloat(material.get(), e3_PARAM_MATERIALOPACITY, 0.5f);
    material->Update(0);
    EXPECT_EQ(material->diffuse, POINT3D(1, 0.5f, 0));
    EXPECT_EQ(material->packedDiffuse, 0x007FFFu);
    EXPECT_EQ(material->litSpecular, POINT3D(0.5f, 0.5f, 0.5f));
    EXPECT_FLOAT_EQ(material->phong, 64);
    EXPECT_EQ(material->alpha, 127);
    EXPECT_TRUE(material->transparent);
    EXPECT_NEAR(PhongToGlossiness(64), 0.5, 1e-9);
    EXPECT_EQ(PhongToGlossiness(0), 0);
}

TEST_F(Material, PlacesTexturesByScaleOffsetAndAngle)
{
    const auto map = [&](POINT2D point) {
        material->Update(0);
        POINT2D out;
        material->MapPoint(point, out, MAP_DIFFUSE);
        return out;
    };
    e3SetFloat(material.get(), MapParam(MAP_DIFFUSE, MAPPARAM_USCALE), 2);
    EXPECT_EQ(map({0.5f, 0.5f}), POINT2D(1, 0.5f));
    e3SetFloat(material.get(), e3_PARAM_MAP0USCALE, 1);
    material->SetParam(MapParam(MAP_DIFFUSE, MAPPARAM_FLAGS), MAPFLAG_CENTERED, e3_VALUE_INT);
    e3SetFloat(material.get(), MapParam(MAP_DIFFUSE, MAPPARAM_ANGLE),
               std::numbers::pi_v<float> / 2);
    EXPECT_NEAR(map({1, 0.5f}).x, 0.5, 1e-6);
    EXPECT_NEAR(map({1, 0.5f}).y, 1, 1e-6);
    EXPECT_EQ(e3SetFloat(material.get(), MapParam(26, MAPPARAM_USCALE), 7), 0u)
        << "there is no such map";
    EXPECT_EQ(e3SetFloat(material.get(), e3_PARAM_MAP + 17, 7), 1u);
}

TEST_F(Material, NamesItsTexturesInOneWay)
{
    const struct {
        const wchar_t *given, *kept;
    } cases[] = {
        {L"file://a/b.png \t ", L"a\\b.png"},
        {L"a/b.png", L"a\\b.png"},
        {L"plain.png", L"plain.png"},
        {L"", L""},
        {L"FILE://x", L"x"},
    };
    for (const auto& c : cases) {
        material->SetParam(MapParam(MAP_BUMP, MAPPARAM_FILEW), reinterpret_cast<e3_WORD>(c.given),
                           e3_VALUE_STRINGW);
        wchar_t name[260] = L"";
        material->GetParam(MapParam(MAP_BUMP, MAPPARAM_FILEW), reinterpret_cast<e3_WORD>(name),
                           e3_VALUE_STRINGW);
        EXPECT_STREQ(name, c.kept);
    }
    material->SetParam(e3_PARAM_MAP1FILE, reinterpret_cast<e3_WORD>("x.png"), e3_VALUE_STRINGA);
    char name[260];
    material->GetParam(e3_PARAM_MAP1FILE, reinterpret_cast<e3_WORD>(name), e3_VALUE_STRINGA);
    EXPECT_STREQ(name, "x.png");
}

TEST_F(Material, HoldsThePicturesOfItsMaps)
{
    const ErrorLog log;
    const e3_PTR<TPicture> picture(new TPicture);
    const e3_WORD word = reinterpret_cast<e3_WORD>(picture.get());
    const int id = MapParam(MAP_BUMP, MAPPARAM_PICTURE);
    const int& uses = picture->stages[MAP_BUMP].uses;
    for (int i = 0; i < 2; ++i)
        material->SetParam(id, word, e3_VALUE_INT);
    EXPECT_EQ(material->GetParam(id, 0, e3_VALUE_INT), word);
    EXPECT_EQ(material->GetPicture(MAP_BUMP), picture.get());
    EXPECT_EQ(material->GetPicture(MAP_DIFFUSE), nullptr);
    EXPECT_EQ(uses, 1);
    e3_PTR<MATERIAL3D> copy(material->Clone(0));
    EXPECT_EQ(copy->GetPicture(MAP_BUMP), picture.get());
    EXPECT_EQ(uses, 2);
    material->SetParam(id, 0, e3_VALUE_INT);
    EXPECT_EQ(material->GetPicture(MAP_BUMP), nullptr);
    EXPECT_EQ(uses, 1);
    copy.reset();
    EXPECT_EQ(uses, 0);
    EXPECT_EQ(picture->AddRef(), 2);
    picture->Release();
}

// A scene keeps only one of equal materials.
TEST_F(Material, WithOneSideDiffersFromOthers)
{
    const auto other = New();
    material->flags |= e3_FLAG_NEVERSHOWHIDDEN;
    EXPECT_FALSE(*other == *material);
    other->DuplicateFrom(material.get());
    EXPECT_TRUE(other->IsOneSided());
    EXPECT_TRUE(*other == *material);
    const auto loaded = New();
    Copy(material.get(), loaded.get());
    EXPECT_TRUE(loaded->IsOneSided());
    loaded->SetParam(e3_PARAM_SHOWHIDDEN, 1, e3_VALUE_BOOL);
    EXPECT_FALSE(loaded->IsOneSided());
}

TEST_F(Material, ComesBackFromAStream)
{
    e3SetPoint(material.get(), e3_PARAM_AMBIENT, {0.1f, 0.2f, 0.3f});
    e3SetPoint(material.get(), e3_PARAM_EMISSIVE, {0.4f, 0.5f, 0.6f});
    e3SetFloat(material.get(), e3_PARAM_GLOSSINESS, 0.2f);
    e3SetFloat(material.get(), e3_PARAM_VALUE233, 7);
    material->SetParam(e3_PARAM_USE233, 1, e3_VALUE_BOOL);
    material->SetParam(e3_PARAM_SHOWHIDDEN, 1, e3_VALUE_BOOL);
    material->maps[MAP_REFLECTION].source = 0;
    material->maps[MAP_REFLECTION].fileName.Set(L"sky.png");
    e3SetFloat(material.get(), MapParam(25, MAPPARAM_AMOUNT), 0.5f);
    e3SetFloat(material.get(), MapParam(25, MAPPARAM_VOFFSET), 3);
    material->SetNameW(L"paint");

    const auto loaded = New();
    Copy(material.get(), loaded.get());
    EXPECT_TRUE(*loaded == *material);
    EXPECT_EQ(loaded->name, material->name);
    EXPECT_EQ(loaded->value233, 7);
    EXPECT_EQ(loaded->maps[25].vOffset, 3);
    EXPECT_TRUE(loaded->flags & e3_FLAG_ALWAYSSHOWHIDDEN);
}

// The scene's own defaults must not get into a material that is loaded.
TEST_F(Material, LoadsItsSpecularStrengthIntoAnyScene)
{
    TestScene* const scene = new TestScene;
    scene->render->defaultSpecularStrength = 0.25f;
    const e3_PTR<MATERIAL3D> loaded(new MATERIAL3D(scene));
    EXPECT_EQ(loaded->specularStrength, 0.25f);
    Copy(material.get(), loaded.get());
    EXPECT_EQ(loaded->specularStrength, 1);
    scene->Release();
}

TEST_F(Material, ShowsAndStoresItsPictures)
{
    const ErrorLog errors;
    const e3_PTR<Picture> picture(new Picture(1)), twin(new Picture(1)), other(new Picture(2));
    const auto show = [](MATERIAL3D* on, Picture* shown) {
        on->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_PICTURE), reinterpret_cast<e3_WORD>(shown),
                     e3_VALUE_ANY);
    };
    show(material.get(), other.get());
    show(material.get(), picture.get());
    EXPECT_EQ(other->sceneUses, 0);
    EXPECT_EQ(picture->sceneUses, 1);
    EXPECT_EQ(picture->stages[MAP_DIFFUSE].uses, 1);
    material->Update(0);
    EXPECT_EQ(material->mapMask, 1u);
    EXPECT_EQ(material->litDiffuse, POINT3D(1, 1, 1));
    EXPECT_FALSE(material->transparent);
    picture->flags |= e3_PICTURE_USEALPHA;
    material->Update(0);
    EXPECT_TRUE(material->transparent);

    const auto same = New();
    show(same.get(), twin.get());
    EXPECT_TRUE(*same == *material);
    show(same.get(), other.get());
    EXPECT_FALSE(*same == *material);
    material->maps[MAP_DIFFUSE].fileName.Set("a.png"); // names the picture, whatever it shows now
    same->maps[MAP_DIFFUSE].fileName.Set("a.png");
    EXPECT_TRUE(*same == *material);

    EXPECT_EQ(material->Save(NewMemoryStream().get(), nullptr), 1);
    EXPECT_EQ(picture->saves, 1);
    show(material.get(), nullptr);
    EXPECT_EQ(picture->sceneUses, 0);
}

// Many programs write pictures with an empty one.
TEST_F(Material, UsesAnAlphaChannelThatSaysSomething)
{
    for (const uint32_t alpha : {0x00u, 0x80u, 0xFFu}) {
        const e3_PTR<TPicture> picture(new TPicture(2, 2, 1));
        picture->Clear(alpha << 24 | 0xFFFFFF);
        const auto material = New();
        material->SetParam(e3_PARAM_TEXTUREALPHA, 1, e3_VALUE_BOOL);
        material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_PICTURE),
                           reinterpret_cast<e3_WORD>(picture.get()), e3_VALUE_ANY);
        material->Update(0);
        EXPECT_EQ(material->transparent, alpha == 0x80) << alpha;
    }
}

TEST_F(Material, StepsAsideForTheDefaultLook)
{
    e3SetPoint(material.get(), e3_PARAM_DIFFUSE, {1, 0, 0});
    material->maps[MAP_BUMP].fileName.Set(L"x.png");
    material->Copy(nullptr);
    material->SetDefault();
    material->Copy(nullptr); // keeps the first backup
    EXPECT_EQ(material->diffuse, POINT3D());
    EXPECT_EQ(material->maps[MAP_BUMP].fileName.Length(), 0);
    const auto stream = NewMemoryStream();
    stream->NewChunk(1);
    material->Save(stream.get(), nullptr);
    stream->CloseChunk();
    stream->Seek(0, e3_SEEK_START);
    stream->OpenChunk(nullptr);
    const auto loaded = New();
    loaded->Load(stream.get(), nullptr);
    EXPECT_EQ(loaded->diffuse, POINT3D(1, 0, 0)) << "it is stored with its own look";
    EXPECT_EQ(loaded->maps[MAP_BUMP].fileName.Length(), 5);
    material->Restore();
    material->Restore();
    EXPECT_EQ(material->diffuse, POINT3D(1, 0, 0));
    EXPECT_EQ(material->maps[MAP_BUMP].fileName.Length(), 5);
}

TEST_F(Material, TellsItsShaderOfChanges)
{
    class Shader : public e3_SHADER
    {
    public:
        void DeleteThis() override { delete this; }
        const char* GetInterfaceName() override { return "test_shader"; }
        int Attach(e3_MATERIAL*, e3_WORD, e3_WORD) override { return ++attached; }
        int attached = 0;
    };
    const e3_PTR<Shader> shader(new Shader);
    material->SetShaderEx(shader.get());
    material->SetShaderEx(shader.get());
    material->Update(0);
    material->Update(0x200);
    EXPECT_EQ(shader->attached, 3);
    material->SetShaderEx(nullptr);
    EXPECT_EQ(material->shader, nullptr);
}
