/*
 * Measures, decodes, copies, reads and formats UTF-8 text, on strings with characters of one to
 * four bytes, stray bytes and truncated ends. The reading calls share one temporary file and run
 * in its order, each going on where the one before stopped. The formatting calls share a buffer of
 * 32 bytes, which a lambda turns into a string, so an expected text also shows where the output
 * was cut.
 */
#include "gui/utf8.h"
#include <cstdlib>
#include <gtest/gtest.h>

TEST(Utf8, CountsAndReads) {
    const struct {
        const char* Text;
        i32 Size, Bytes, Characters; // of the first character; of all, without stray bytes
    } CASES[] = {{"A", 1, 1, 1},
                 {"été", 2, 5, 3},
                 {"€uro", 3, 6, 4},
                 {"\xF0\x9F\x98\x80", 4, 4, 1},
                 {"a\x80"
                  "b",
                  1, 2, 2},
                 {"\xF8z", 0, 1, 1},
                 {"\xE4\xBD", 3, 2, 1} /* ends inside its character */,
                 {"", 1, 0, 0}};
    for (const auto& c : CASES) {
        EXPECT_EQ(utf8_char_size(c.Text), c.Size) << c.Text;
        EXPECT_EQ(utf8_token_size(c.Text, 0), c.Bytes) << c.Text;
        EXPECT_EQ(utf8_strlen(c.Text), c.Characters) << c.Text;
    }
    EXPECT_EQ(utf8_token_size("été;x", ';'), 5);

    // 9 is a marker: the broken character and the stray byte must leave it alone, and "€" then
    // sets it to 3.
    u8 length = 9;
    EXPECT_EQ(utf8_getwc("\xC3"
                         "A",
                         &length),
              0);
    EXPECT_EQ(utf8_getwc("\x80", &length), 65535);
    EXPECT_EQ(length, 9);
    EXPECT_EQ(utf8_getwc("€", &length), 0x20AC);
    EXPECT_EQ(length, 3);

    char copy[16];
    // The limit counts characters, not bytes: "łód" has 3 characters in 5 bytes.
    EXPECT_STREQ(utf8_strncpy(copy, "łódź", 3), "łód");

    std::FILE* file = std::tmpfile();
    std::fputs("abcdéf\nx\xFFy\nlast", file);
    std::rewind(file);
    // Room for 5 characters of up to 4 bytes each and the final zero: 5 * 4 + 1 = 21.
    char line[21];
    EXPECT_STREQ(utf8_fgets(line, 5, file), "abcdé");
    EXPECT_STREQ(utf8_fgets(line, 5, file), "f\n");
    // The x before the bad byte is lost with it; the next call goes on with "y".
    EXPECT_EQ(utf8_fgets(line, 5, file), nullptr) << "a byte that is none";
    EXPECT_STREQ(utf8_fgets(line, 5, file), "y\n");
    EXPECT_EQ(utf8_fgets(line, 5, file), nullptr) << "a last line without its end";
    std::fclose(file);
}

// Formats come from translations: no format may read or write outside the caller's memory.
TEST(Utf8, FormatsSafely) {
    char out[32];
    const auto format = [&](const char* text, auto... args) {
        utf8_sprintf(out, text, args...);
        return std::string(out);
    };
    EXPECT_EQ(format("%05d|%-4s|%x|%%", 42, "ab", 255), "00042|ab  |ff|%");
    EXPECT_EQ(format("%3d%c %u", -7, '!', u16{65535}), " -7! 65535");
    EXPECT_EQ(format("%04d", -7), "-007");
    EXPECT_EQ(format("%s (%%d) : %%s", "Leiste 您"), "Leiste 您 (%d) : %s");
    // An unknown conversion letter is dropped together with its width and the text behind it goes
    // on: "%l" vanishes and "d" stays.
    EXPECT_EQ(format("%ld", 1), "d");
    EXPECT_EQ(format("a%5ib%n", 1), "ab");
    EXPECT_EQ(format("Guide %s!", 7), "Guide !") << "a text for a number";
    EXPECT_EQ(format("Guide %d!", "seven"), "Guide !");
    EXPECT_EQ(format("%d and %d and %s", 1), "1 and  and ") << "more than there are values";
    EXPECT_EQ(format("100 %"), "100 ");
    EXPECT_EQ(format("%-0"), "");
    EXPECT_EQ(format("%s", "0123456789012345678901234567890您"), "0123456789012345678901234567890");
    EXPECT_EQ(format("%99d", 1).size(), 31u);
    // 29 digits and the 3 bytes of 您 make 32, which leaves no place for the zero, so the character
    // is dropped whole and nothing follows it.
    EXPECT_EQ(format("01234567890123456789012345678您 more"), "01234567890123456789012345678")
        << "cut between characters";
}
