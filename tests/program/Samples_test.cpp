// The sample programs of the room, which other tests knit, and the programs that the machine must refuse.
#include "Fixture.h"
#include "Process.h"
#include "common/Fixture.h"
#include "hmi/HMI_Param.h"
#include "program/Cursor.h"
#include <algorithm>
#include <filesystem>

// Opening works on a .pms copy and leaves the .dez alone. No .pms of that name may exist yet,
// since copy_file throws if its target is there.
static i32 open_Program(const char* name) {
    close_DEZ_File(0);
    std::snprintf(Sample.Data[0].Name, sizeof Sample.Data[0].Name, "%s", name);
    std::filesystem::copy_file(std::string(WORK) + name + ".dez", std::string(WORK) + name + ".pms");
    return open_DEZ_File();
}

// Runs through the program as the calculation thread does. Every reference must name something.
static i32 count_Passes() {
    // Starting from a run to the right makes the first pass go left. Kinds that are 8 apart run
    // the same way, so the remainder is what has to change from pass to pass.
    i32 passes = 0, kind = STEP_RIGHT;
    get_First_Traverse();
    do {
        T_Step step;
        EXPECT_EQ(read_Step(Work.Level[Work.CurrentLevel].Step_Pos, &step), 1);
        EXPECT_NE((step.Kind - 1) % 8, (kind - 1) % 8) << "pass " << passes << " runs the same way";
        kind = step.Kind;
        // The tagged values of a step begin five bytes in; each is one byte of tag and a 16-bit
        // value.
        i32 pos = step.Pos + 5;
        u8 tag;
        for (u16 value; next_Triple(step, &pos, &tag, &value);) {
            // Tags from 30 on belong to a system, 27 to each: tag 47 is 17 of the first system and
            // 74 is 17 of the second. Lower tags concern the whole pass and get -1, so they match
            // none of the system cases.
            const i32 per_system = tag < 30 ? -1 : (tag - 30) % 27;
            // These values are references to parameters such as speed, take-down and stitch, so a
            // plain number is an error here.
            if (tag == 5 || tag == 13 || tag == 15 || per_system == 17 || per_system == 18) {
                EXPECT_NE(get_p_ParamValue(value), nullptr) << "tag " << i32(tag) << " value " << value;
            }
            // These values are numbers of selections. The number must be within the table, and its
            // entry must have needles.
            if (per_system == 1 || per_system == 5 || per_system == 9 || per_system == 13) {
                const auto& sel = Sample.Data[0].Sel;
                EXPECT_TRUE(value <= sel.NumMax && sel.Set[value].NbNeedles > 0) << "selection " << value;
            }
        }
        passes++;
    } while (get_Next_Traverse() && !testing::Test::HasFailure());
    EXPECT_EQ((kind - 1) % 8, 1) << "the carriage must come back to the right";
    return passes;
}

TEST_F(Program, SamplesLoadAndStepToTheirEnd) {
    for (auto [name, passes] : {std::pair("jersey", 104), std::pair("rib", 100), std::pair("intarsia", 292),
                                std::pair("sleeve", 124), std::pair("two_fronts", 102),
                                std::pair("comb", 126), std::pair("long", 2506), std::pair("stripes", 28)}) {
        SCOPED_TRACE(name);
        EXPECT_EQ(verify_DEZ_Header((std::string(WORK) + name + ".dez").c_str()), 1);
        ASSERT_EQ(open_Program(name), 0);
        EXPECT_EQ(count_Passes(), passes);
        // The count made at loading must agree with the passes really stepped through.
        EXPECT_EQ(Sample.Data[0].ModParam.NbPass, passes);
        EXPECT_GT(ModDefParams.Nb, 0);
        EXPECT_GT(Sample.Data[0].ModInfo.NbLines, 1);
        // Opening the program also writes its picture to this file.
        const auto picture = read_File("/var/kelvarn/sample.png");
        ASSERT_GT(picture.size(), 100u);
        EXPECT_EQ(std::memcmp(picture.data(), "\x89PNG", 4), 0);
    }
}

TEST_F(Program, RefusesWhatTheMachineCannotKnit) {
    // Header is the answer of verify_DEZ_Header, Open that of open_DEZ_File. The two differ on
    // purpose: a program for another model is turned away by its header with 0 although it would
    // open, while a damaged section passes the header with 1 and fails at opening with -1.
    // no_parameters has to stay last, because its loaded state is looked at after the loop.
    const struct {
        const char* Name;
        i32 Header, Open;
    } cases[] = {{"model_32", 0, 0},
                 {"gauge_14", 0, 0},
                 {"systems_3", 0, 0},
                 {"heads_2", 0, 0},
                 {"old_format", -1, 0},
                 {"no_program", 2, -1},
                 {"missing_guide", 1, -1},
                 {"damaged_section_2", 1, -1},
                 {"damaged_section_14", 1, -1},
                 {"damaged_section_33", 1, -1},
                 {"damaged_section_34", 1, -1},
                 {"damaged_section_36", 1, -1},
                 {"damaged_section_50", 1, -1},
                 {"no_parameters", 1, 0}};
    bring_Refused();
    for (const auto& test : cases) {
        SCOPED_TRACE(test.Name);
        const std::string name = std::string("refused/") + test.Name;
        EXPECT_EQ(verify_DEZ_Header((WORK + name + ".dez").c_str()), test.Header);
        EXPECT_EQ(open_Program(name.c_str()), test.Open);
    }
    EXPECT_EQ(ModDefParams.Nb, 0); // of no_parameters: the load screen insists on some
    // A file that is not there has its own answer, -2, apart from the -1 of an old format.
    EXPECT_EQ(verify_DEZ_Header("/missing"), -2);
    close_DEZ_File(0);
    EXPECT_EQ(open_DEZ_File(), -500);
}

// The files are stored; a change of the writer or of their source must not leave them behind. Only the
// pictures may differ: another version of the compressor packs them in another way.
TEST_F(Program, StoredSamplesAreUpToDate) {
    // The programs are made anew under /tmp, and the loop at the end compares the stored ones with
    // them by the same relative path.
    ASSERT_EQ(run_Program({"make_programs", "/tmp"}), 0);
    // The archive is unpacked on both sides, so the programs inside it are compared too and not
    // just the archive as a whole.
    for (const std::string room : {"/", "/tmp/simulator/room/"}) {
        const std::string folder = room + WORK + "pullover";
        std::filesystem::create_directory(folder);
        ASSERT_EQ(0, run_Program({"tar", "-xf", "../pullover.bmo"}, folder.c_str()));
    }
    i32 files = 0;
    bring_Refused();
    // The new refused programs are made in another folder; they move to where the stored ones lie,
    // so that the paths match.
    rename("/tmp/tests/program/refused", "/tmp/simulator/room" WORK_DIR "refused");
    for (const auto& entry : std::filesystem::recursive_directory_iterator(WORK)) {
        if (entry.path().extension() != ".dez") continue;
        auto program = [](const std::string& path) {
            std::vector<u8> bytes = read_File(path);
            const u8 png[] = {0x89, 'P', 'N', 'G'};
            const auto picture = std::search(bytes.begin(), bytes.end(), png, png + 4);
            // The cut starts two bytes ahead of the PNG signature and runs to the end, so what is
            // compared is the part before the picture. A program without a picture is compared
            // whole.
            if (picture != bytes.end()) bytes.erase(picture - 2, bytes.end());
            return bytes;
        };
        EXPECT_EQ(program(entry.path()), program("/tmp/simulator/room" + entry.path().string()))
            << entry.path();
        files++;
    }
    // Without this the test would also pass if the loop found no programs.
    EXPECT_GT(files, 20);
}
