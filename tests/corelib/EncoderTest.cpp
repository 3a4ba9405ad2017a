/*
 * Tests the way between bytes and texts through encoders, and the register that finds encoders by
 * name. decoded() and encoded() wrap the conversions of String and hand back the result together
 * with an error code, where 0 means none. Tables of rows cover single cases; long texts and random
 * bytes then cover buffer limits and the way back. Added encoders stay registered for the rest of
 * the process, so a test restores the default it changed, and replacing UTF-8 is left to a child
 * process.
 */
#include "Text.h"

#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

using namespace QxCore;
using namespace std::string_literals;

namespace
{

String decoded(const std::string& bytes, const Encoder* encoder, int& error)
{
    String text;
    error = text.decode(bytes.data(), static_cast<int>(bytes.size()), encoder);
    return text;
}

std::string encoded(const String& text, const Encoder* encoder, int& error)
{
    const char* bytes;
    int count;
    error = text.encode(bytes, count, encoder);
    // Every encoded text must be followed by four zero bytes, so that a reader of any character
    // width finds its end. They are not part of count.
    EXPECT_EQ(std::string(bytes + count, 4), "\0\0\0\0"s);
    return {bytes, static_cast<size_t>(count)};
}

struct Row {
    const char* encoder;
    // A std::string, because the bytes may contain zeros; the rows with zeros use the s suffix to
    // keep them.
    std::string bytes;
    const char* text;
    int error = 0;
};

// An encoder with names of a test's own.
class NamedEncoder : public Encoder
{
public:
    // Keeps only the pointer to the names, so they must live as long as the encoder. alive, if
    // given, becomes false in the destructor.
    NamedEncoder(const char* names, bool* alive = nullptr) : names(names), alive(alive) {}
    ~NamedEncoder() override
    {
        if (alive)
            *alive = false;
    }
    void getEncodings(String& out) const override { out = names; }

private:
    const char* names;
    bool* alive;
};

} // namespace

TEST(Encoders, DecodeBytes)
{
    // The expected text shows units beyond plain characters in hexadecimal: E2 82 AC gives 2000 +
    // 80 + 2C = 20AC. U+1F600 becomes a pair: less 10000 it is F600, whose upper bits give D83D
    // and lower ten DE00. A bad sequence leaves FFFD and decoding goes on, while an incomplete one
    // at the end is left out and reported as 38.
    const Row rows[] = {
        {"UTF-8", "\xE2\x82\xAC", "<20AC>"},
        {"UTF-8", "\xF0\x9F\x98\x80", "<D83D><DE00>"},
        {"UTF-8", "a\xC0\x80z", "a<FFFD>z", 37}, // not the shortest form
        {"UTF-8", "a\xE2\x82", "a", 38},         // cut off
        {"UTF-8", "\xE2\x28\xA1", "<FFFD>(<FFFD>", 37},
        {"UTF-8", "\xF4\x90\x80\x80", "<FFFD>", 37}, // beyond the last character
        {"UTF-8", "\xED\xA0\x80", "<D800>"},
        {"UTF-8", "a\xFFz", "a<FFFD>z", 37},
        {"UTF-8", "caf\xE9\nnext", "caf<FFFD><A>next", 37}, // is Latin-1
        {"US-ASCII",
         "A\xC3"
         "A",
         "A<FFFD>A", 37},
        {"BINARY", "\x00\x80\xFF"s, "<0><80><FF>"},
        {"CP1252", "\x80\x81\xE9\x9F", "<20AC><FFFD><E9><178>"},
        {"LATIN1", "\x80\xE9", "<FFFD><E9>", 44},
        {"MACINTOSH", "a\xDB\x8E\xF0", "a<20AC><E9><F8FF>"},
        {"UCS-2LE", "\x41\x00\x42"s, "A", 38},
        {"UTF-16", "\x20\xAC\xD8\x3D"s, "<20AC><D83D>"},
        {"UTF-32", "\x00\x01\xF6\x00"s, "<D83D><DE00>"},
        {"UTF-32LE", "\x00\xF6\x01\x00\x41\x00\x00\x00"s, "<D83D><DE00>A"},
        {"UTF-32", "\x00\x11\x00\x00\x00\x00\x00\x41"s, "<FFFD>A", 37},
        {"UTF-32", "\x00\x00\x00\x41\x00"s, "A", 38},
        {"ISO-8859-15", "\xA4", "<20AC>"},
        {"EUC-JP", "\xC6\xFC", "<65E5>"},
        {"EUC-JP", "a\xC6", "a", 38},
        {"EUC-JP", "a\xFFz", "a<FFFD>z", 37},
    };
    for (const Row& row : rows) {
        int error;
        EXPECT_EQ(shown(decoded(row.bytes, Encoder::get(row.encoder), error)), row.text)
            << row.encoder;
        EXPECT_EQ(error, row.error) << row.encoder << " " << row.text;
    }
}

TEST(Encoders, EncodeTexts)
{
    struct {
        const char* encoder;
        const char16_t* text;
        std::string bytes;
        int error = 0;
    } const rows[] = {
        {"UTF-8", u"z\u00E9\u20AC\U0001F600", "z\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80"},
        {"UTF-8", u"a\xDC00z", "a", 37},
        {"UTF-8", u"a\xD83D", "a", 38},
        {"US-ASCII", u"a\u00E9z", "a?z", 37},
        {"BINARY", u"\u20AC", "\xAC"},
        {"CP1252", u"\u20AC\u2122\u00E9\u0081\u0151", "\x80\x99\xE9\x81?", 37},
        {"ISO-8859-1", u"\u00E9\u20AC", "\xE9?", 37},
        {"MAC-ROMAN", u"\u00E9\u0151", "\x8E?", 37},
        {"UTF-16BE", u"\u20AC", "\x20\xAC"},
        {"UTF-16LE", u"\u20AC", "\xAC\x20"},
        {"UTF-32", u"\U0001F600", "\x00\x01\xF6\x00"s},
        {"UTF-32LE", u"\xDC00", "", 37},
        {"EUC-JP", u"\u65E5", "\xC6\xFC"},
        // The way back to the first state belongs to the text.
        {"ISO-2022-JP", u"\u65E5", "\x1B$BF|\x1B(B"},
    };
    for (const auto& row : rows) {
        int error;
        EXPECT_EQ(encoded(text(row.text), Encoder::get(row.encoder), error), row.bytes)
            << row.encoder;
        EXPECT_EQ(error, row.error) << row.encoder;
        // Takes no argument and speaks of the latest conversion, so no other may come between.
        EXPECT_EQ(String::getEncodedLength(), static_cast<int>(row.bytes.size()));
    }
}

// The host's texts have 4-byte characters in the machine's order.
TEST(Encoders, PassTheTextsOfTheHost)
{
    const wchar_t* const host = L"\u00E9\U0001F600";
    const auto* const characters = reinterpret_cast<const unsigned*>(host);
    // One constructor finds the end by the zero, the other is told the number of characters.
    for (const String& text : {String(characters), String(characters, 2)}) {
        EXPECT_EQ(shown(text), "<E9><D83D><DE00>");
        EXPECT_STREQ(reinterpret_cast<const wchar_t*>(text.encodeUtf32()), host);
    }
    String text("old");
    // A null pointer must clear the old text, not keep it.
    text = static_cast<const unsigned*>(nullptr);
    EXPECT_EQ(*text.encodeUtf32(), 0u);
}

TEST(Encoders, AreFoundByAnyOfTheirNames)
{
    // Case, "-", "_" and a leading "x-" make no difference to a name.
    for (const char* name : {"utf_8", "UTF-8", "x-utf-8", "Utf8"})
        EXPECT_EQ(Encoder::get(name), Encoder::getUtf8()) << name;
    EXPECT_EQ(Encoder::get("iso_8859-1"), Encoder::get("latin1"));
    EXPECT_EQ(Encoder::get("no such encoding"), nullptr);
    EXPECT_EQ(Encoder::get(""), nullptr);
    EXPECT_EQ(Encoder::get("koi8-r"), Encoder::get("KOI8_R"));
    EXPECT_EQ(Encoder::get("ASCII//IGNORE,LATIN1"), nullptr); // would take the name of another

    EXPECT_TRUE(Encoder::addAlias(*Encoder::getAscii(), "my_enc"));
    // The alias is itself found through an alias, written with the other separator, and must lead
    // to the same encoder.
    EXPECT_TRUE(Encoder::addAlias("my-enc", "mine"));
    EXPECT_EQ(Encoder::get("MINE"), Encoder::getAscii());
    EXPECT_FALSE(Encoder::addAlias(*Encoder::getAscii(), ""));
    EXPECT_FALSE(Encoder::addAlias("no such encoding", "x"));
}

TEST(Encoders, ThatAreReplacedStayForTheirHolders)
{
    static bool alive = true; // the encoder lives until the library stops
    const Encoder* const first = new NamedEncoder("TEST-A,TEST-B", &alive);
    const Encoder* const second = new NamedEncoder("TEST-A");
    const Encoder* const third = new NamedEncoder("TEST-B");
    Encoder::add(*first);
    const Encoder* const before = Encoder::getDefault();
    Encoder::setDefault(*first);
    // Takes one of the two names. The first encoder can still be found by the other and so remains
    // the default.
    Encoder::add(*second);
    EXPECT_EQ(Encoder::get("test-b"), first);
    EXPECT_EQ(Encoder::getDefault(), first);
    // Takes its last name, and now the default passes to the newcomer without a call of
    // setDefault. The old one must not be deleted, as somebody may still hold it.
    Encoder::add(*third);
    EXPECT_EQ(Encoder::get("test-a"), second);
    EXPECT_EQ(Encoder::getDefault(), third);
    EXPECT_TRUE(alive);
    Encoder::setDefault(*before);
    Encoder::add(*first); // comes back, and is still deleted only once
    EXPECT_EQ(Encoder::get("test-a"), first);

    const auto replaceUtf8 = [] {
        const Encoder* const utf8 = Encoder::getUtf8();
        String names;
        utf8->getEncodings(names);
        const std::string all = shown(names);
        // exit does not destroy local objects, so the names in all remain valid for the encoder
        // until the process has ended.
        Encoder::add(*new NamedEncoder(all.c_str()));
        exit(Encoder::getUtf8() == utf8 || Encoder::getUtf8() != Encoder::get("UTF-8"));
    };
    EXPECT_EXIT(replaceUtf8(), ::testing::ExitedWithCode(0), "");
}

// Long texts pass converters of unknown length in pieces.
TEST(Encoders, ConvertLongTexts)
{
    String text;
    // Every third character is an "a", which makes ISO-2022-JP switch its state over and over. In
    // EUC-JP the text takes 1667 + 2 * 3333 = 8333 bytes.
    for (int i = 0; i < 5000; ++i)
        text += static_cast<unsigned short>(i % 3 ? 0x65E5 : 'a');
    for (const char* name : {"EUC-JP", "ISO-2022-JP", "UTF-8", "UTF-32"}) {
        int error;
        const std::string bytes = encoded(text, Encoder::get(name), error);
        EXPECT_EQ(error, 0);
        EXPECT_TRUE(decoded(bytes, Encoder::get(name), error) == text) << name;
        EXPECT_EQ(error, 0);
    }
}

// Whatever the bytes are, conversions stay inside their buffers, tell what they did, and give back
// what they took.
TEST(Encoders, RandomInputEndsCleanly)
{
    std::mt19937 random(4);
    for (const char* name : {"US-ASCII", "CP1252", "LATIN1", "MACINTOSH", "UTF-16", "UTF-32LE",
                             "UTF-8", "EUC-JP", "ISO-2022-JP", "UTF-7"}) {
        const Encoder* const encoder = Encoder::get(name);
        for (int round = 0; round < 3000; ++round) {
            std::string bytes(random() % 12, 0);
            // One byte in four is a zero or the escape character, which random bytes would seldom
            // give and which switches the state in ISO-2022-JP.
            for (char& byte : bytes)
                byte = static_cast<char>(random() % 4 ? random() : random() % 2 * 0x1B);
            const int room = static_cast<int>(random() % 8);
            // One unit more than the encoder is told of; it starts as 0 and must still be 0
            // afterwards, even if the room is 0.
            std::vector<unsigned short> units(room + 1);
            // Both counts go in as limits and come back as what was used.
            int consumed = static_cast<int>(bytes.size()), produced = room;
            encoder->toUnicode(bytes.data(), consumed, units.data(), produced, false);
            ASSERT_LE(consumed, static_cast<int>(bytes.size()));
            ASSERT_LE(produced, room);
            ASSERT_EQ(units[room], 0);

            int error;
            const String text = decoded(bytes, encoder, error);
            const std::string again = encoded(text, encoder, error);
            // The error is now that of encoding, so texts the encoder cannot write are left out.
            // Broken UTF-8 input still takes part, since UTF-8 can write the FFFD it turned into.
            if (!error && text.find("\x1B") < 0) { // some encodings switch with it
                EXPECT_TRUE(decoded(again, encoder, error) == text) << name;
            }
        }
    }
}
