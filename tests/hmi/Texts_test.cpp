/*
 * Checks how the machine's texts are loaded and whether the text file itself is complete.
 * open_TextFile takes the texts from the cache or the working file, unpacks the kept archive if
 * neither is there, and falls back to the archive before it. The loading tests change these files
 * and the global Text, so keep() starts them from a known state. The last two tests parse the
 * project's own file with read_Texts and compare it with the header of names and between
 * languages.
 */
#include "Fixture.h"
#include "Process.h"
#include "gui/utf8.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <sstream>

static const char WORKING[] = "/home/user/kelvarn/config/texts.csv",
                  CACHE[] = "/home/user/kelvarn/config/.struct-texts";
// The first number has to be 4699; a file with 4698 is refused below.
static const char HEAD[] = "4699 1 1\n";
// [Comment] is left out so that a test can add it or leave it out: a file without it is refused,
// while one without [Buttons] is accepted.
static const char SECTIONS[] = "[Alarm]\n0 en Alarm\n[Menu]\n0 en -\n[Function]\n0 en -\n";

static void keep(const std::string& text) { // as the kept compressed copy
    mkdir("/home/user/kelvarn/config", 0755);
    init_HMI_v0();
    // With the working file and the cache gone, the next open_TextFile has to unpack the archive.
    remove(WORKING);
    remove(CACHE);
    write_File("/tmp/texts.csv", text);
    ASSERT_EQ(run_Program({"gzip", "-f", "/tmp/texts.csv"}), 0);
    ASSERT_EQ(run_Program({"cp", "/tmp/texts.csv.gz", TEXT_KEPT}), 0);
}
static std::string comment(i32 n) {
    char text[TEXT_SIZE];
    const i32 length = get_TextComment(n, text);
    // The length returned is in bytes, without the final zero.
    EXPECT_EQ(length, static_cast<i32>(std::strlen(text)));
    return text;
}

TEST(Texts, SelectedLanguageWinsAndEnglishFillsTheGaps) {
    // The three bytes in front are a byte order mark, which must not spoil the reading of the
    // first number.
    keep("\xEF\xBB\xBF" + std::string(HEAD) + SECTIONS +
         "[Comment]\n"
         "1 en Knit\n1 de Stricken\n"
         "2 de Nadel\n2 en Needle\n"
         "3 en Only English\n"
         "4 fr Seulement\n"
         "5 de\n5 en Empty in German\n"
         "0x6 deutsch  Öse an Öse\n"
         "-1 en no\n70000 en typing error\nno number\n"
         "9 de last line without an end");
    utf8_copy(Text.Language, "de", 3);
    for (i32 round = 0; round < 2; round++) { // built, then from the cache
        ASSERT_EQ(open_TextFile(1), 0);
        // The highest number taken is 9, which makes 10 entries; -1, 70000 and the line without a
        // number add none.
        EXPECT_EQ(Text.Comment.size(), 10u);
        EXPECT_EQ(Text.Buttons.size(), 0u);
        // Text 4 has neither German nor English and stays empty, while the empty German text 5 is
        // filled from English. 0x6 is read as 6, and "deutsch" counts as de.
        const char* expected[] = {"",           "Stricken",
                                  "Nadel",      "Only English",
                                  "",           "Empty in German",
                                  "Öse an Öse", "",
                                  "",           "last line without an end"};
        for (i32 n = 0; n < 10; n++) EXPECT_EQ(comment(n), expected[n]) << n;
        EXPECT_EQ(comment(10), "");
        EXPECT_EQ(comment(-1), "");
        // Room for the two bytes of "Ö" and the zero; the "s" behind it no longer fits.
        char small[3];
        EXPECT_EQ(get_TextComment(6, small), 2); // two bytes, one character
        EXPECT_STREQ(small, "Ö");
        char line[TEXT_SIZE];
        // A menu number without a text gives text 0 of its section.
        get_TextMenu(99, line);
        EXPECT_STREQ(line, "-");
        close_TextFile();
        EXPECT_TRUE(is_There(CACHE));
    }
    // A cache that cannot be read is passed over, and the texts are built again.
    write_File(CACHE, "broken");
    EXPECT_EQ(open_TextFile(1), 0);
    EXPECT_EQ(comment(1), "Stricken");
}

TEST(Texts, BadFilesNeverEndTheMachineForGood) {
    // A stored copy that is not a texts file is removed, so that the next start asks for a USB key.
    for (const std::string& text :
         {std::string("4698 1 1\n") + SECTIONS + "[Comment]\n", HEAD + std::string(SECTIONS)}) {
        keep(text);
        // Both files unpack well and fail by their content: a wrong first number, and no
        // [Comment]. The broken archive further down gives -888 instead.
        EXPECT_EQ(open_TextFile(1), -499);
        EXPECT_FALSE(is_There(TEXT_KEPT));
        EXPECT_FALSE(is_There(WORKING));
    }
    write_File(TEXT_KEPT, "no archive");
    EXPECT_EQ(open_TextFile(1), -888);
    EXPECT_FALSE(is_There(TEXT_KEPT));

    // If new texts cannot be used, the ones before them are restored at once.
    keep(std::string(HEAD) + SECTIONS + "[Comment]\n1 en Knit\n");
    // The good archive has to be renamed before keep() writes the new one to the same place.
    std::rename(TEXT_KEPT, TEXT_BEFORE);
    // 20 << 20 is 20,971,520 blanks. The file is refused, the archive before it takes its place
    // again, and TEXT_BEFORE is gone.
    keep(HEAD + std::string(20 << 20, ' ')); // small as an archive
    EXPECT_EQ(open_TextFile(1), 0);
    EXPECT_EQ(comment(1), "Knit");
    EXPECT_FALSE(is_There(TEXT_BEFORE));
    close_TextFile();
    remove(WORKING);
    remove(TEXT_KEPT);

    // Without any copy: ESC gives up, and so does a machine that is switched off.
    type_Keys({KEY_OK, KEY_ESC});
    EXPECT_EQ(open_TextFile(1), -894);
    type_Keys({});
    EXPECT_EQ(open_TextFile(1), -894);
    EXPECT_EQ(Text.File, nullptr);
}

TEST_F(Hmi, MachineTextsAreWhole) {
    EXPECT_EQ(comment(TXT_PRESS_OK), "Press OK to confirm");
    for (const i32 n : {TXT_TO_RIGHT, TXT_TO_LEFT})
        EXPECT_TRUE(std::islower(comment(n)[0])) << n; // capitalised by a screen
    EXPECT_EQ(comment(TXT_YARN_FEEDER_NAMED).substr(comment(TXT_YARN_FEEDER_NAMED).size() - 3), " %s");
    for (const T_TextSection* section :
         {&Text.Menu, &Text.Function, &Text.Comment, &Text.Alarm, &Text.Buttons})
        EXPECT_GT(section->size(), 40u);
}

// The machine's own texts by section and number, then by language.
using T_Texts = std::map<std::string, std::map<std::string, std::string>>;
static T_Texts read_Texts() {
    std::ifstream file("/project/simulator/room/home/user/save/config/texts.csv");
    T_Texts texts;
    std::string section, line;
    while (std::getline(file, line)) {
        if (line[0] == '[') section = line;
        // The key is the section line and the number, such as "[Menu]12". A section line has no
        // second word and is left out by the empty language; the head of the file has one, but
        // stands before the first section.
        std::istringstream words(line);
        std::string number, language, text;
        words >> number >> language;
        std::getline(words >> std::ws, text);
        if (!section.empty() && !language.empty()) texts[section + number][language] = text;
    }
    return texts;
}

// The application knows them by name: for each text one line of the header, with what it says in English.
TEST(Texts, EveryTextHasItsName) {
    std::map<std::string, std::string> named, written;
    std::ifstream header("/project/app/src/hmi/TextNames.h");
    std::string section, line;
    while (std::getline(header, line)) {
        // For "// [Menu]" the bracket is at 8, so 8 - 2 = 6 characters from 3 on give "[Menu]".
        if (line.find("// [") == 0) section = line.substr(3, line.find(']') - 2);
        const size_t number = line.find(" = "), text = line.find("// ");
        // Only an indented line with " = " before its "// " names a text: "    X = 12, // Go"
        // under [Menu] gives "[Menu]12" the text "Go".
        if (line.find("    ") == 0 && number < text && text != line.npos)
            named[section + std::to_string(std::atoi(&line[number + 3]))] = line.substr(text + 3);
    }
    for (auto& [place, text] : read_Texts()) {
        const std::string& english = text["en"];
        // Blanks at the end do not count. For an empty text npos + 1 is 0, so it stays empty.
        written[place] = english.substr(0, english.find_last_not_of(' ') + 1);
    }
    // insert leaves existing names alone, so only texts without a name get the mark and fail
    // below. A name without a text fails too, because written[place] is then empty.
    for (const auto& [place, text] : written) named.insert({place, "(no name)"});
    for (const auto& [place, text] : named) EXPECT_EQ(text, written[place]) << place;
}

// Every language says everything that English does, with the same values in the same order.
TEST(Texts, EveryLanguageIsComplete) {
    T_Texts texts = read_Texts();
    // Without the file the map would be empty and the loop below would pass without checking
    // anything.
    ASSERT_GT(texts.size(), 800u);
    const auto values = [](const std::string& text) {
        std::string found;
        // Takes each percent sign with the character behind it: "%s: %d" gives "%s%d", so values
        // that are swapped or missing show up.
        for (size_t i = text.find('%'); i != text.npos; i = text.find('%', i + 1)) found += text.substr(i, 2);
        return found;
    };
    for (auto& [place, text] : texts) {
        if (text["en"].empty()) continue;
        // The names of the languages themselves may be missing in some languages, so they are
        // exempt from the check for empty texts.
        const bool own_Names =
            std::any_of(std::begin(LANGUAGES), std::end(LANGUAGES),
                        [&](const T_Language& l) { return place == "[Menu]" + std::to_string(l.Name); });
        for (const auto& [language, name, flag] : LANGUAGES) {
            if (!own_Names) {
                EXPECT_NE("", text[language]) << place << " " << language;
            }
            // Counted in bytes, and less than TEXT_SIZE so that the final zero fits too.
            EXPECT_LT(text[language].size(), static_cast<size_t>(TEXT_SIZE)) << place << " " << language;
            if (!text[language].empty()) {
                EXPECT_EQ(values(text["en"]), values(text[language])) << place << " " << language;
            }
            if (place.find("[Function]") == 0) {
                // Here characters count, not bytes, so letters with accents take no more of the 13
                // than others.
                EXPECT_LE(utf8_strlen(text[language].c_str()), 13) << place << " " << language;
            }
        }
    }
}
