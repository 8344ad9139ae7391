/*
 * Checks the search, the readers and the editors of markups on small texts held in memory. The
 * functions share the cursor CurrentPos: a search puts it just behind the name of a tag, and
 * readers and editors start from there. A failed search or read inside an intact text leaves the
 * cursor where it was. The edit helper runs one change and returns the whole text, so a misplaced
 * blank or line break shows up as well.
 */
#include "Fixture.h"

namespace {
// Holds the traps for a search: a tag inside a comment, attributes on two lines, a name that
// begins like another one, a double quote between single quotes, and a second tag on the same
// line.
const char* const CLEAN = "<?text?>\n<!-- <Other> -->\n<CONFIG Signature=\"4699\">\n"
                          "<Clean>\n <Const Enable=\"1\"\n        Nb=\"40\"/>\n</Clean>\n\n"
                          "<Config/>\n<Later>\n  <Conf a='it\"s'/> <Hidden/>\n</Later>\n</CONFIG>\n";

i32 at(const std::string& text, const std::string& word) { // just after the word
    return static_cast<i32>(text.find(word) + word.size());
}
}

TEST(Markup, SearchFollowsLinesNotNesting) {
    T_RamFile file;
    set_Text(&file, CLEAN);
    ASSERT_EQ(find_Markup(&file, "CONFIG", "CONFIG"), 0);
    ASSERT_EQ(find_Markup(&file, "Clean", "CONFIG"), 0);
    const i32 clean = file.CurrentPos;
    EXPECT_EQ(clean, at(CLEAN, "<Clean"));
    // Const begins with the same letters and Config lies behind the end of Clean; neither may
    // count as Conf.
    EXPECT_EQ(find_Markup(&file, "Conf", "Clean"), XML_RET_MARKUP_NOT_FOUND);
    EXPECT_EQ(file.CurrentPos, clean);
    ASSERT_EQ(find_Markup(&file, "Const", "Clean"), 0);
    EXPECT_EQ(file.CurrentPos, at(CLEAN, "<Const"));
    u8 nb = 0;
    // Nb stands on the second line of the tag, and reading it does not move the cursor.
    EXPECT_EQ(read_AttributeContent_Byte(&file, "Nb", &nb), 0);
    EXPECT_EQ(nb, 40);
    EXPECT_EQ(file.CurrentPos, at(CLEAN, "<Const"));

    EXPECT_EQ(find_Markup(&file, "Hidden", "CONFIG"), XML_RET_MARKUP_NOT_FOUND); // second on its line
    EXPECT_EQ(find_Markup(&file, "Conf", "CONFIG"), 0); // in a later section, not <Config/>
    // The blank and the a only serve to pass over Config; minus 2 leads back to the end of the
    // name Conf.
    EXPECT_EQ(file.CurrentPos, at(CLEAN, "<Conf a") - 2);
    char text[10];
    EXPECT_EQ(read_AttributeContent_String(&file, "a", text), 0);
    EXPECT_STREQ(text, "it\"s");
    EXPECT_EQ(find_Markup(&file, "CONFIG", "CONFIG"), 0); // from the top again
}

TEST(Markup, ATextThatEndsInASearchIsReleased) {
    catch_Asserts();
    T_RamFile file;
    // Clean is never closed, so the search for its child runs into the end of the text.
    set_Text(&file, "<CONFIG>\n<Clean>\n</CONFIG>\n");
    EXPECT_EQ(find_Markup(&file, "Const", "Clean"), XML_RET_DAMAGED);
    EXPECT_EQ(file.Data, nullptr);
    EXPECT_EQ(file.Length, -1);
    // After the release a further search is an error of the caller and fails an assertion.
    EXPECT_BROKEN(find_Markup(&file, "Const", "Clean"));
}

TEST(Markup, WalksFromMarkupToMarkup) {
    T_RamFile file;
    set_Text(&file, "<CONFIG>\n<A>some text\n <Name/>\n <B c=\"1\">\n</A>\n</CONFIG>\n");
    // The name goes in as the current markup and comes out as the next one.
    char name[20] = "CONFIG";
    EXPECT_EQ(get_NextMarkup(&file, name, sizeof name, "CONFIG"), 0);
    EXPECT_STREQ(name, "A");
    char text[6];
    // Five characters and the terminator just fill the array.
    EXPECT_EQ(read_MarkupContent(&file, text, 5), 5);
    EXPECT_STREQ(text, "some ");
    file.CurrentPos = 0;
    ASSERT_EQ(find_Markup(&file, "A", "CONFIG"), 0);
    EXPECT_EQ(get_NextMarkup(&file, name, sizeof name, "A"), 0);
    // The slash stays part of the name when no blank stands before it.
    EXPECT_STREQ(name, "Name/");
    EXPECT_EQ(get_NextMarkup(&file, name, sizeof name, "A"), 0);
    EXPECT_STREQ(name, "B");
    const i32 pos = file.CurrentPos;
    // The end of A ends the walk, and the cursor stays at B.
    EXPECT_EQ(get_NextMarkup(&file, name, sizeof name, "A"), XML_RET_MARKUP_NOT_FOUND);
    EXPECT_EQ(file.CurrentPos, pos);
}

TEST(Markup, ReadsNumbersInEveryNotation) {
    struct Case {
        const char* value;
        i32 status, as_int, as_short, as_word;
    };
    // Only the Int reader knows octal and hexadecimal: 010 is 8 for it but 10 for the others, and
    // 0x10 is 16 but 0 for them, as they stop at the x. The 16-bit readers keep the low bits, so
    // 65535 becomes -1 as a Short and -1 becomes 65535 as a Word. Text behind the digits is
    // ignored.
    for (const Case& c : {Case{"010", 0, 8, 10, 10}, Case{"0x10", 0, 16, 0, 0},
                          Case{"65535", 0, 65535, -1, 65535}, Case{"-1", 0, -1, -1, 65535},
                          Case{" 7 mm", 0, 7, 7, 7}, Case{"abc", -499, 0, 0, 0}, Case{"", -499, 0, 0, 0}}) {
        T_RamFile file;
        set_Text(&file, std::string("<M other=\"x\" v=\"") + c.value + "\"/>\n");
        // Just behind the M, where a search would have left the cursor.
        file.CurrentPos = 2;
        // A start value of 77 tells a zero that was stored from a variable that was not touched.
        i32 i = 77;
        i16 s = 77;
        u16 w = 77;
        u32 d = 77;
        EXPECT_EQ(read_AttributeContent_Int(&file, "v", &i), c.status) << c.value;
        EXPECT_EQ(i, c.as_int) << c.value;
        read_AttributeContent_Short(&file, "v", &s);
        EXPECT_EQ(s, c.as_short) << c.value;
        read_AttributeContent_Word(&file, "v", &w);
        EXPECT_EQ(w, c.as_word) << c.value;
        // A missing attribute keeps the variable, whereas a value without digits sets it to 0.
        EXPECT_EQ(read_AttributeContent_Dword(&file, "missing", &d), XML_RET_ATTR_NOT_FOUND);
        EXPECT_EQ(d, 77u);
    }
}

TEST(Markup, RefusesAValueThatIsNoByte) {
    T_RamFile file;
    u8 byte = 7;
    auto set = [&](const char* value) {
        set_Text(&file, std::string("<M v=\"") + value + "\"/>\n");
        file.CurrentPos = 2;
    };
    set("abc");
    // The status reports the failure, yet the byte is overwritten with 0.
    EXPECT_EQ(read_AttributeContent_Byte(&file, "v", &byte), XML_RET_DAMAGED);
    EXPECT_EQ(byte, 0);
    set("5");
    // Each number other than 0 would be too much for a flag, so 5 is stored as 1.
    EXPECT_EQ(read_AttributeContent_Boolean(&file, "v", &byte), 0);
    EXPECT_EQ(byte, 1);
    set("256");
    // 256 is one more than a byte holds. The assertion comes before the store, so the byte keeps
    // its 1.
    EXPECT_BROKEN(read_AttributeContent_Byte(&file, "v", &byte));
    EXPECT_EQ(byte, 1);
}

TEST(Markup, SurvivesBrokenValues) {
    // The fault lies in front of the wanted attribute in three of the tags, and in the third one
    // the value has no closing quote.
    for (const char* tag :
         {"<M a=\"1\n\" v=\"2\"/>\n", "<M a=\"1\xFF\" v=\"2\"/>\n", "<M v=\"2", "<M \xFF v=\"2\"/>\n"}) {
        T_RamFile file;
        set_Text(&file, tag);
        file.CurrentPos = 2;
        char text[4] = "x";
        EXPECT_EQ(read_AttributeContent_String(&file, "v", text), XML_RET_DAMAGED) << tag;
        EXPECT_EQ(file.CurrentPos, 2);
        // Unlike a search that finds no end, a reader keeps the text.
        EXPECT_NE(file.Data, nullptr);
    }
    T_RamFile file; // a tag without attributes does not reach into the next one
    set_Text(&file, "<M>\n<N v=\"2\"/>\n");
    file.CurrentPos = 2;
    char text[4];
    EXPECT_EQ(read_AttributeContent_String(&file, "v", text), XML_RET_ATTR_NOT_FOUND);
    set_Text(&file, "<M v=\"12345\"/>\n");
    file.CurrentPos = 2;
    // Cutting the value to three characters and the terminator is no failure.
    EXPECT_EQ(read_AttributeContent_String(&file, "v", text), 0);
    EXPECT_STREQ(text, "123");
}

// Every edit as the whole text before and after; the cursor starts after the first "<M" or "<P".
namespace {
std::string edit(const std::string& text, const std::function<void(T_RamFile*)>& change) {
    T_RamFile file;
    set_Text(&file, text);
    // For "  <M" the M is at 3, so the cursor becomes 4. Without any "<" the search gives npos,
    // and adding 1 makes the cursor 0.
    file.CurrentPos = static_cast<i32>(text.find_first_of("MP", text.find('<'))) + 1;
    file.Modified = 0;
    change(&file);
    // Modified must be set exactly when the text has changed, or update_ConfigFile would skip an
    // edit or write for nothing.
    EXPECT_EQ(file.Modified, text != get_Text(file));
    const std::string result = get_Text(file);
    close_RamFile(&file);
    return result;
}
}

TEST(MarkupEdit, InsertsAndRenamesAttributes) {
    const auto insert = [](const char* name) {
        return [=](T_RamFile* f) { EXPECT_EQ(insert_Attribute(f, name), 0); };
    };
    // A blank before the slash is used up instead of doubled.
    EXPECT_EQ(edit("<M />\n", insert("Enable")), "<M Enable=\"\"/>\n");
    EXPECT_EQ(edit("<M>\n", insert("Enable")), "<M Enable=\"\">\n");
    // The "/>" inside the quotes does not end the tag. A further attribute goes on a new line
    // below the first one, here after 5 blanks.
    EXPECT_EQ(edit("  <M a=\"/>\"/>\n", insert("bc")), "  <M a=\"/>\"\n     bc=\"\"/>\n");
    EXPECT_EQ(edit("<M />\n",
                   [](T_RamFile* f) {
                       // insert_Attribute leaves the cursor where the modify call fills the new
                       // empty value. The next insertion needs the cursor back at the name.
                       insert_Attribute(f, "Enable");
                       modify_AttributeContent_BYTE(f, 1);
                       f->CurrentPos = 2;
                       insert_Attribute(f, "Nb");
                       modify_AttributeContent_Int(f, -5);
                   }),
              "<M Enable=\"1\"\n   Nb=\"-5\"/>\n");

    const auto remove = [](const char* name) {
        return [=](T_RamFile* f) { EXPECT_EQ(remove_Attribute(f, name), 0); };
    };
    // The blank or line break around the removed attribute goes with it, so c moves up to the line
    // of a. In an opening tag one blank stays before the ">".
    EXPECT_EQ(edit("<M a=\"1\" b=\"2\" c=\"3\"/>\n", remove("b")), "<M a=\"1\" c=\"3\"/>\n");
    EXPECT_EQ(edit("<M a=\"1\" b=\"2\"/>\n", remove("b")), "<M a=\"1\"/>\n");
    EXPECT_EQ(edit("<M a=\"1\" b=\"2\">\n", remove("b")), "<M a=\"1\" >\n");
    EXPECT_EQ(edit("<M a=\"1\"\n   b=\"2\"\n   c=\"3\"/>\n", remove("b")), "<M a=\"1\" c=\"3\"/>\n");
    EXPECT_EQ(edit("<M a=\"1\"/>\n",
                   [](T_RamFile* f) {
                       EXPECT_EQ(remove_Attribute(f, "b"), XML_RET_ATTR_NOT_FOUND);
                       EXPECT_EQ(replace_Attribute(f, "b", "c"), XML_RET_ATTR_NOT_FOUND);
                       EXPECT_EQ(f->CurrentPos, 2);
                   }),
              "<M a=\"1\"/>\n");
    // Only the name changes; the value and the rest stay, though the new name is longer.
    EXPECT_EQ(edit("<M Old=\"1\" b=\"2\"/>\n",
                   [](T_RamFile* f) { EXPECT_EQ(replace_Attribute(f, "Old", "NewName"), 0); }),
              "<M NewName=\"1\" b=\"2\"/>\n");
}

TEST(MarkupEdit, ReplacesValuesOfAnyLength) {
    const auto write = [](const char* value) {
        return [=](T_RamFile* f) {
            ASSERT_EQ(find_Attribute(f, "v"), 0);
            EXPECT_EQ(modify_AttributeContent_String(f, value), 0);
        };
    };
    EXPECT_EQ(edit("<M v=\"12\" b=\"2\"/>\n", write("3")), "<M v=\"3\" b=\"2\"/>\n");
    EXPECT_EQ(edit("<M v=\"3\" b=\"2\"/>\n", write("1234")), "<M v=\"1234\" b=\"2\"/>\n");
    // A typed name must not end the value or damage the file for the next start.
    EXPECT_EQ(edit("<M v=\"\"/>\n", write("a\"b\nc\rd\xFF'e")), "<M v=\"a b c d 'e\"/>\n");
    // Only the kind of quote that encloses the value is replaced by a blank.
    EXPECT_EQ(edit("<M v='1'/>\n", write("a\"b'c")), "<M v='a\"b c'/>\n");
    // The highest u32 must not turn into -1.
    EXPECT_EQ(edit("<M v=\"\"/>\n",
                   [](T_RamFile* f) {
                       find_Attribute(f, "v");
                       modify_AttributeContent_DWORD(f, 4294967295u);
                   }),
              "<M v=\"4294967295\"/>\n");
    T_RamFile file;
    // Without a closing quote the end of the old value is unknown, so nothing is changed.
    set_Text(&file, "<M v=\"12/>\n");
    file.CurrentPos = 2;
    EXPECT_EQ(modify_AttributeContent_String(&file, "3"), XML_RET_DAMAGED);
    EXPECT_EQ(get_Text(file), "<M v=\"12/>\n");
}

TEST(MarkupEdit, InsertsAndRemovesMarkups) {
    const auto insert = [](u8 closed, bool at_end) {
        return [=](T_RamFile* f) {
            EXPECT_EQ((at_end ? insert_Markup_at_end : insert_Markup)(f, "Name", closed), 0);
            if (closed) { // where attributes can follow
                // The cursor stands behind Name, four characters after its start, so
                // insert_Attribute can follow at once.
                EXPECT_EQ(get_Text(*f).substr(static_cast<size_t>(f->CurrentPos) - 4, 7), "Name />");
            }
        };
    };
    EXPECT_EQ(edit("<P>\n <A/>\n</P>\n", insert(1, false)), "<P>\n <Name />\n <A/>\n</P>\n");
    EXPECT_EQ(edit("<P>\n <A/>\n</P>\n", insert(1, true)), "<P>\n <A/>\n <Name />\n</P>\n");
    // With closed 0 the new markup gets an end tag on its own line, ready for children.
    EXPECT_EQ(edit("  <P>\n  </P>\n", insert(0, false)), "  <P>\n   <Name>\n</Name>\n  </P>\n");
    // A parent that closes itself is opened first and gets an end tag, as it could not hold a
    // child otherwise.
    EXPECT_EQ(edit("  <P a=\"1\" />\n", insert(1, false)), "  <P a=\"1\">\n   <Name />\n </P>\n");
    EXPECT_EQ(edit("  <P a=\"1\"/>\n", insert(1, true)), "  <P a=\"1\">\n   <Name />\n </P>\n");
    // The end tag belongs to another name, so there is no end of P to insert at.
    EXPECT_EQ(edit("<P>\n <A/>\n</Q>\n",
                   [](T_RamFile* f) { EXPECT_EQ(insert_Markup_at_end(f, "N", 1), XML_RET_DAMAGED); }),
              "<P>\n <A/>\n</Q>\n");
    EXPECT_EQ(edit("text P\n", [](T_RamFile* f) { EXPECT_EQ(insert_Markup(f, "N", 1), XML_RET_DAMAGED); }),
              "text P\n");
    // Neither the slash in a value nor the end of the inner B may be taken for the end of P.
    const std::string nested = "  <P a=\"1\">\n    <A b=\"x/y\"/>\n    <B>\n    </B>\n  </P>\n\n<Q/>\n";
    EXPECT_EQ(edit(nested, [](T_RamFile* f) { EXPECT_EQ(remove_Markup(f, "P"), 0); }), "  \n<Q/>\n");
    // A name that does not match the tag at the cursor removes nothing and still returns 0.
    EXPECT_EQ(edit(nested, [](T_RamFile* f) { EXPECT_EQ(remove_Markup(f, "X"), 0); }), nested);
}

TEST(MarkupEdit, RoomIsNeverExceeded) {
    T_RamFile file;
    const std::string text = "<M v=\"\"/>\n";
    // The text has 10 characters and MaxLength is 13. Growing by 3 would reach the limit and is
    // refused; growing by 2 is accepted.
    set_Text(&file, text, 3);
    file.CurrentPos = 2;
    EXPECT_BROKEN(insert_Attribute(&file, "a"));
    EXPECT_BROKEN(modify_AttributeContent_String(&file, "123"));
    EXPECT_BROKEN(shift_DataFile(&file, 0, 3));
    // The assertions come before anything is moved, so a refused edit leaves no trace.
    EXPECT_EQ(get_Text(file), text);
    EXPECT_EQ(modify_AttributeContent_String(&file, "12"), 0);
}
