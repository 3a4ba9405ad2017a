#include "GCore.h"
#include "RunningEngine.h"
#include "Streams.h"

#include <cstring>
#include <gtest/gtest.h>

namespace
{

template<class T> e3_WORD Word(T* value) { return reinterpret_cast<e3_WORD>(value); }

class Param : public testing::Test
{
protected:
    template<class T> void Set(int id, T value, e3_VALUETYPE type)
    {
        EXPECT_TRUE(block->SetValue(id, Word(&value), type));
    }

    RunningEngine engine;
    e3_PTR<e3_PARAM> block{e3_PARAM::Create()};
};

TEST_F(Param, AnIdHoldsOneValueOfOneType)
{
    Set(5, 1.5f, e3_VALUE_FLOAT);
    double wide = 0;
    EXPECT_EQ(block->GetValue(5, Word(&wide), e3_VALUE_DOUBLE), 1u); // a float widens
    EXPECT_EQ(wide, 1.5);
    POINT3D point;
    EXPECT_EQ(block->GetValue(5, Word(&point), e3_VALUE_POINT3D), 0u);

    Set(5, POINT3D(1, 2, 3), e3_VALUE_POINT3D);
    EXPECT_EQ(block->GetCount(), 1);
    EXPECT_EQ(block->GetValue(5, Word(&point), e3_VALUE_POINT3D), 1u);
    EXPECT_EQ(point, POINT3D(1, 2, 3));

    EXPECT_EQ(block->GetValue(6, 7, e3_VALUE_INT), 7u); // the caller's default
    EXPECT_FALSE(block->SetValue(6, 1, e3_VALUE_BOOL));
    EXPECT_EQ(block->GetCount(), 1);
}

TEST_F(Param, TextsReadInEveryStringType)
{
    ASSERT_TRUE(block->SetValue(7, Word("abc"), e3_VALUE_STRINGA));
    e3_STRING string;
    char narrow[e3_PARAM::TEXTSIZE];
    wchar_t wide[e3_PARAM::TEXTSIZE];
    EXPECT_TRUE(block->GetValue(7, Word(&string), e3_VALUE_STRING));
    EXPECT_TRUE(block->GetValue(7, Word(narrow), e3_VALUE_STRINGA));
    EXPECT_TRUE(block->GetValue(7, Word(wide), e3_VALUE_STRINGW));
    EXPECT_EQ(string.Compare(L"abc"), 0);
    EXPECT_STREQ(narrow, "abc");
    EXPECT_STREQ(wide, L"abc");
}

TEST_F(Param, HoldsAReferenceOnAnObject)
{
    e3_PTR<e3_PARAM> object(e3_PARAM::Create());
    ASSERT_TRUE(block->SetValue(9, Word(object.get()), e3_VALUE_OBJECT));
    EXPECT_TRUE(block->SetValue(9, Word(object.get()), e3_VALUE_OBJECT));
    EXPECT_EQ(block->GetValue(9, 0, e3_VALUE_OBJECT), Word(object.get()));
    EXPECT_EQ(object->AddRef(), 3);
    EXPECT_EQ(object->Release(), 2);

    EXPECT_TRUE(block->SetValue(9, 0, e3_VALUE_OBJECT)); // null removes the id
    EXPECT_EQ(block->GetCount(), 0);
    EXPECT_EQ(object->AddRef(), 2);
    object->Release();
}

TEST_F(Param, CopiesBinaryData)
{
    ASSERT_TRUE(block->SetValueD(8, "12345", 5));
    char part[4] = "...";
    EXPECT_EQ(block->GetValueD(8, nullptr, 0), 5);
    EXPECT_EQ(block->GetValueD(8, part, 2), 2);
    EXPECT_STREQ(part, "12.");
    EXPECT_EQ(block->GetValueD(9, part, 2), 0);
}

TEST_F(Param, ComparesWithoutRegardToOrder)
{
    const e3_PTR<e3_PARAM> other(e3_PARAM::Create());
    Set(1, 1.0f, e3_VALUE_FLOAT);
    block->SetValue(2, 5, e3_VALUE_INT);
    other->SetValue(2, 5, e3_VALUE_INT);
    EXPECT_FALSE(block->Compare(other.get()));
    float one = 1;
    other->SetValue(1, Word(&one), e3_VALUE_FLOAT);
    EXPECT_TRUE(block->Compare(other.get()));

    const e3_GUID guid{}; // never equal to anything
    other->SetValue(3, Word(&guid), e3_VALUE_GUID);
    EXPECT_FALSE(other->Compare(other.get()));
}

TEST_F(Param, ComesBackFromAStreamWithEveryType)
{
    MATRIX3D matrix;
    matrix.SetRotateZ(0.5);
    e3_PTR<e3_PARAM> object(e3_PARAM::Create());
    block->SetValue(1, uint32_t(-7), e3_VALUE_INT);
    Set(2, 0.5f, e3_VALUE_FLOAT);
    Set(3, 0.25, e3_VALUE_DOUBLE);
    Set(4, POINT3D(1, 2, 3), e3_VALUE_POINT3D);
    Set(5, POINT2D(4, 5), e3_VALUE_POINT2D);
    Set(6, matrix, e3_VALUE_MATRIX);
    block->SetValue(7, Word(L"\x416 text"), e3_VALUE_STRINGW);
    block->SetValueD(8, "\0\1\2", 3);
    block->SetValue(9, Word(object.get()), e3_VALUE_OBJECT);

    for (int mode : {0, 1}) {
        const e3_PTR<e3_STREAM> stream = NewMemoryStream();
        stream->SetBinaryMode(static_cast<E3_STREAM_BINARY_MODE>(mode));
        EXPECT_EQ(block->Save(stream.get(), nullptr), 1);
        stream->Seek(0, e3_SEEK_START);
        const e3_PTR<e3_PARAM> loaded(e3_PARAM::Create());
        EXPECT_EQ(loaded->Load(stream.get(), nullptr), 1);
        EXPECT_TRUE(block->Compare(loaded.get())) << "binary mode " << mode;
    }
}

TEST_F(Param, FindsEachOfManyValues)
{
    for (int id = 100; id > 0; --id)
        block->SetValue(id, id, e3_VALUE_INT);
    for (int id = 1; id <= 100; id += 2)
        EXPECT_TRUE(block->DeleteValue(id));
    Set(2, 0.5f, e3_VALUE_FLOAT); // takes the place of a number
    EXPECT_EQ(block->GetCount(), 50);
    for (int id = 3; id <= 100; ++id)
        EXPECT_EQ(block->GetValue(id, 0, e3_VALUE_INT), id % 2 ? 0u : id) << id;
    block->Clear();
    EXPECT_EQ(block->GetValue(4, 0, e3_VALUE_INT), 0u);
}

TEST_F(Param, DropsTypesThatItCannotStore)
{
    const e3_PTR<e3_STREAM> stream = NewMemoryStream();
    stream->WriteLong(2);
    stream->WriteLong(1);
    stream->WriteWord(e3_VALUE_FLOAT4);
    for (float f : {1, 2, 3, 4})
        stream->WriteFloat(f);
    stream->WriteLong(2);
    stream->WriteWord(e3_VALUE_INT);
    stream->WriteLong(5);
    stream->Seek(0, e3_SEEK_START);
    EXPECT_EQ(block->Load(stream.get(), nullptr), 1);
    EXPECT_EQ(block->GetCount(), 1);
    EXPECT_EQ(block->GetValue(2, 0, e3_VALUE_INT), 5u);
}

TEST_F(Param, DescribesItselfInLines)
{
    block->SetValue(0x7001, 3, e3_VALUE_INT);
    Set(0x7002, POINT2D(1, 2.5f), e3_VALUE_POINT2D);
    const e3_PTR<e3_STREAM> stream = NewMemoryStream();
    EXPECT_TRUE(block->GetInfo(stream.get()));
    EXPECT_EQ(WideText(stream.get()), L"28673\tint\t3\r\n28674\tPOINT2D\t1,2.5\r\n");
}

} // namespace
