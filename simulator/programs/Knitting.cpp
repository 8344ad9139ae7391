/*
 * Builds a knitting program in memory by calls that describe it pass by pass. set_Machine sets up
 * the tables of the machine and begin the state of one program; after that, directives gather in
 * Next until knit, weave or empty_Pass codes them as a pass and turns the direction. Selections
 * are made first and named by their number in the feeds, and repeat moves the coding into a
 * sequence of its own for a while. finish lets the writer build the image, appends parameters,
 * text and preview, and returns the bytes.
 */
#include "Knitting.h"
#include "RamFile.h"
#include "devices/yarn/YarnGuides.h"
#include "program/Cursor.h"
#include "program/GuidePasses.h"
#include "program/Guides.h"
#include "program/Image.h"
#include "program/Load.h"
#include "program/Params.h"
#include "program/PassCoding.h"
#include "program/Save.h"
#include "program/Writer.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <png.h>

static PassType Next; // gets the directives of the next pass
static i32 Sequence, Row, First, Last;
static i32 Row_First, Row_Last; // the same, or of the first article
static std::vector<i32> Guides;
static std::vector<std::pair<i32, i32>> Selected; // first and last needle, by selection
static i32 Direction;                             // 0 to the left

// Fills the global tables that the writer reads. Guides count from 1, those of the right side
// first, so the arrays have one element more than there are guides.
void set_Machine(const T_Machine& machine) {
    Mc.DEZ_Type = machine.Model;
    System.Nb = machine.Systems;
    Cnt.Per_Needle = 4;
    Comb.Type = machine.Comb;
    YG_All.With_Motor = machine.Model != MODEL_BASIC;
    YG_All.Nb = machine.Guides_R + machine.Guides_L;
    YG_All.Nb_R = machine.Guides_R;
    YG_All.Nb_L = machine.Guides_L;
    delete[] YG;
    YG = new T_YG[size_t(YG_All.Nb) + 1];
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        YG[i].Right = i <= YG_All.Nb_R;
        static constexpr i32 QUILMO[] = {1, 4, 5, 8, 2, 3, 6, 7};
        const i32 number = machine.Model == MODEL_QUILMO ? QUILMO[i - 1] : YG[i].Right ? i : i - YG_All.Nb_R;
        // With 8 guides on the right, guide 9 is the first of the left side and is called 1L on a
        // machine without its own numbering.
        std::snprintf(YG[i].Name, sizeof YG[i].Name, "%d%c", number % 100, YG[i].Right ? 'R' : 'L');
    }
    // A carried guide and the cam guide that carries it are neighbours: carried guide 3 is linked
    // with cam guide 4, in both directions.
    for (i32 carried : machine.Carried) {
        const i32 cam = carried + 1;
        YG[carried].Type = machine.Type;
        YG[cam].Type = get_cam_type(machine.Type);
        YG[carried].Linked = cam;
        YG[cam].Linked = carried;
        rename_ygs(carried, cam);
    }
    // Counted after the loop above, which sets the types and links. A guide for which
    // motor_is_came_model holds adds no motor to its side.
    YG_All.Nb_Motor_R = YG_All.Nb_Motor_L = 0;
    for (i32 i = 1; i <= YG_All.Nb; i++)
        (YG[i].Right ? YG_All.Nb_Motor_R : YG_All.Nb_Motor_L) += !motor_is_came_model(i);
    YG_All.Nb_Motor = YG_All.Nb_Motor_R + YG_All.Nb_Motor_L;
    calc_YG_Partners();
    for (T_SampleData& data : Sample.Data) {
        delete[] data.YG;
        data.YG = new T_SampleYG[size_t(YG_All.Nb) + 1];
    }
}

// Beside the fabric, one behind the other.
static i32 place_R(i32 guide) { return First - 6 - 6 * (guide % 3); }
// With Last = 200 guide 4 waits at 200 + 6 + 6 * 1 = 212. Guides whose numbers differ by three
// share a place.
static i32 place_L(i32 guide) { return Last + 6 + 6 * (guide % 3); }

i32 right_Guides() { return YG_All.Nb_R; }

// Must come before the other calls for a program, since it resets the rows, the direction, the
// bounds and Next. The resting guides go behind the working ones in Guides, and the preview takes
// its colours from that order.
void begin(i32 first, i32 last, const std::vector<i32>& guides, const std::vector<i32>& resting) {
    init_Adaptation_Struct();
    Sequence = 1;
    Row = Direction = 0;
    First = Row_First = first;
    Last = Row_Last = last;
    Guides = guides;
    Guides.insert(Guides.end(), resting.begin(), resting.end());
    Adapt.First_Pass = 1;
    Adapt.Param.With_Jersey = 0;
    for (i32* bounds : {Adapt.Limits_Current, Adapt.Limits_All, Adapt.Limits_Jersey}) {
        bounds[0] = first;
        bounds[1] = last;
    }
    std::memset(Adapt.Busy_YGs, 0, sizeof Adapt.Busy_YGs);
    std::memset(Adapt.Free_YGs, 0, sizeof Adapt.Free_YGs);
    NullPass(&Next, 0);
    for (size_t i = 0; i < Guides.size(); i++) {
        const i32 guide = Guides[i];
        Adapt.Busy_YGs[guide] = 1;
        // Index i runs over both groups: from guides.size() on they are the resting ones, which
        // count as free and get no DIR_START.
        Adapt.Free_YGs[guide] = i >= guides.size();
        if (i < guides.size()) directive(DIR_START, guide, place_R(guide), place_L(guide), 0);
        directive(DIR_FIRST_ROW, get_motor_to_yg_model(guide), 1, first, 0);
        guide_Stops(guide, place_R(guide), place_L(guide));
    }
}

void article(i32 number, i32 first, i32 last) {
    // True for the first article after begin only. Its needles become the bounds that knit sends
    // with later rows, while First and Last keep the whole width.
    if (Adapt.First_Pass) { // instead of the writer's own directives, which know one article
        Adapt.First_Pass = 0;
        Row_First = first;
        Row_Last = last;
        directive(DIR_ROW, 1, 1, first, last);
        directive(DIR_GUIDES_WAIT, First, Last, 3, 0);
    }
    SetDir_WO_Check(&Next, DIR_ARTICLE, number, first, last, 0);
    SetDir_WO_Check(&Next, DIR_LOADUP_RANGE, first, last, 1, 0);
}

void with_Comb() { Adapt.With_Comb = 1; }
void ends_in_Jersey(Bed bed) {
    Adapt.Param.With_Jersey = 1;
    Adapt.Param.Jersey_Front = bed == FRONT;
}

static i32 select(i32 kind, i32 pattern, i32 first, i32 last) {
    CodeSelection(++Adapt.Sel_Last, kind, first, last, pattern);
    // Keeps the index in Selected equal to the number of the selection. Number 0 is never given
    // out, so a feed can use it for none.
    Selected.resize(size_t(Adapt.Sel_Last) + 1);
    Selected.back() = {first, last};
    return Adapt.Sel_Last;
}
i32 needles(i32 first, i32 last) { return select(1, 0, first, last); }
i32 odd_Needles(i32 first, i32 last) { return select(0, 1, first, last); }
i32 even_Needles(i32 first, i32 last) { return select(0, 2, first, last); }

void directive(i32 kind, i32 a1, i32 a2, i32 a3, i32 a4) { SetDir(&Next, kind, a1, a2, a3, a4); }
// Tells where a guide starts. If Next already holds a directive of kind 10 for the motor of this
// guide, its two fields are overwritten; otherwise a move is added.
void guide_Start(i32 guide, i32 needle) {
    for (i32 i = 0; i < Next.NbDir; i++) {
        u16* dir = Next.Dirs[i];
        if (dir[0] != 10 || dir[1] != get_motor_to_yg_model(guide)) continue;
        dir[2] = dir[3] = u16(needle); // the first pass: it comes there from its trap
        return;
    }
    directive(DIR_MOVE, guide, 0, needle, 0);
}
// A guide with a motor goes at once to the waiting place on its own side and gets its stops anew;
// without motors one directive carries both places. In both cases the trap is told to open.
void leave_Trap(i32 guide) {
    if (YG_All.With_Motor) {
        directive(DIR_MOTOR_FROM_TRAP_NOW, guide, 0, YG[guide].Right ? place_R(guide) : place_L(guide),
                  GUIDE_SPEED_1);
        guide_Stops(guide, place_R(guide), place_L(guide));
    } else {
        directive(DIR_FROM_TRAP, guide, place_R(guide), place_L(guide), 3);
    }
    release_Yarn(guide);
}
void release_Yarn(i32 guide) { SetDir_Open_Trap(&Next, guide); }
// The yarn is cut or just held, as the caller asks. With motors the guide number carries
// GO_AT_REVERSAL, so the move waits for the carriage to turn.
void enter_Trap(i32 guide, bool cut) {
    if (YG_All.With_Motor)
        directive(DIR_MOTOR_TO_TRAP, GO_AT_REVERSAL + guide, cut ? TO_CUT : TO_HOLD, 0, GUIDE_SPEED_1);
    else
        directive(DIR_TO_TRAP, guide, cut ? TO_CUT : TO_HOLD, 0, 0);
}
void guide_Stops(i32 guide, i32 right, i32 left) { directive(DIR_STOPS, guide, right, left, 0); }

// Ends a pass: Next is coded into the current sequence, emptied for the directives that follow,
// and the direction flips. Directives given after this belong to the next pass.
static void code_Pass() {
    Next.Direction = Direction;
    CodePassNoClear(&Next, Sequence);
    NullPass(&Next, 0);
    Direction = !Direction;
}

void knit(const std::vector<T_Feed>& systems, const T_Pass& pass) {
    Next.Direction = Direction;
    Next.Racking = pass.Racking;
    // A racking of 100 goes without the correction from the parameters.
    Next.RackCorr = pass.Racking == 100 ? PASS_UNSET : param(RACK_CORRECTION);
    Next.Speed = param(pass.Speed);
    Next.TakeDown = param(TAKE_DOWN);
    // Row is raised even when nothing is sent, so the second knitted pass reports row 2.
    if (Row++) directive(DIR_ROW, Row, 0, Row_First, Row_Last); // the first pass gets its own from the writer
    for (size_t i = 0; i < systems.size(); i++) {
        const T_Feed& feed = systems[i];
        // System 1 leads on the way to the left, the last one on the way back.
        const i32 number = Direction ? System.Nb - i32(i) : i32(i) + 1;
        auto& system = Next.S[number];
        // A feed without a guide takes no yarn and needs no zone, as in a transfer.
        if (feed.Guide) {
            const auto [first_1, last_1] = Selected[size_t(feed.Needles_1)];
            const auto [first_2, last_2] = Selected[size_t(feed.Needles_2 ? feed.Needles_2 : feed.Needles_1)];
            // The zone has to cover both selections: 10 to 50 with 5 to 40 gives 5 to 50. Without
            // a second one the first counts twice.
            const i32 first = std::min(first_1, first_2), last = std::max(last_1, last_2);
            system.YG[feed.Guide] = 1;
            if (YG[feed.Guide].Type == GUIDE_POPUP) // and its cam guide
                knit_pass(&Next, number, feed.Guide, first, last, place_R(feed.Guide), place_L(feed.Guide),
                          nullptr);
            else
                directive(DIR_ZONE, feed.Guide, first, last, 0);
        }
        if (pass.Sinkers) directive(DIR_SINKER, i32(i) + 1, pass.Sinkers, 0, 0);
        system.Code = pass.Transfer;
        for (auto [bed, selection] :
             {std::pair(feed.Bed_1, feed.Needles_1), std::pair(feed.Bed_2, feed.Needles_2)}) {
            if (!selection) continue;
            // The order here has to match the values of Bed, which serve as the index: front,
            // back, front tuck, back tuck.
            i32* fields[] = {&system.Sel_KN_F, &system.Sel_KN_B, &system.Sel_TU_F, &system.Sel_TU_B};
            *fields[bed] = selection;
            (bed == FRONT || bed == FRONT_TUCK ? system.Stitch_F : system.Stitch_B) = param(pass.Stitch);
        }
    }
    code_Pass();
}

// Knits the ground with a weaving yarn laid in. The first feed has to be the ground, with its
// selection in Needles_1, as its bounds hold for the weaver too.
void weave(i32 weaver, const std::vector<T_Feed>& systems) {
    const T_Feed& ground = systems[0];
    const auto [first, last] = Selected[size_t(ground.Needles_1)];
    Next.Direction = Direction;
    // The leading system is the one knit gives to systems[0]. The places go in as distances from
    // the edge needles, not as needles. Next is not coded here, so knit adds its feeds to the same
    // pass.
    weaving_pass(&Next, Direction ? System.Nb : 1, ground.Guide, weaver, first, last, first - place_R(weaver),
                 place_L(weaver) - last, first - place_R(ground.Guide), place_L(ground.Guide) - last,
                 nullptr);
    knit(systems);
}

// Moves the carriage across without a feed. The direction flips as after any pass, but Row does
// not count it.
void empty_Pass() {
    Next.Speed = param(CAR_SPEED);
    Next.TakeDown = param(TAKE_DOWN);
    code_Pass();
}

// Codes the passes once, in a new sequence that the outer one calls count times. The direction
// flips per coded pass, not per round, so the body needs an even number of passes for each round
// to start the way the first did.
void repeat(i32 count, const std::function<void()>& passes) {
    const i32 outer = Sequence;
    CodeCycle(count, ++Adapt.Seq_Last, outer);
    // Taken before passes() runs, because a nested repeat raises Seq_Last: sequence 1 may call 2,
    // which calls 3, and each returns to its caller through outer.
    Sequence = Adapt.Seq_Last;
    passes();
    Sequence = outer;
}

void repeat_by_Param(i32 usual_count, const std::function<void()>& passes) {
    // The number that repeat is about to take. Afterwards Seq_Last may be higher, if the passes
    // contain repeats of their own.
    const i32 called = Adapt.Seq_Last + 1;
    repeat(param(REPEATS), passes);
    Adapt.Seq_Repeat[called] = usual_count; // for the count of passes
}

// ---- The file: what the writer builds, then parameters, text and preview.

static void put_Params(const std::vector<i32>& repeats, i32 speed) {
    NewDEZDefParam();
    AddDEZDefParam(MDP_SPEED, "Carriage speed", 20, 130, speed, 3);
    AddDEZDefParam(MDP_TAKEDOWN, "Take-down", 0, 100, 30, 3);
    AddDEZDefParam(MDP_STITCH, "Stitch: edge", 150, 500, 240, 1);
    AddDEZDefParam(MDP_STITCH, "Stitch: plain", 150, 500, 300, 2);
    AddDEZDefParam(MDP_STITCH, "Stitch: rib", 150, 500, 270, 3);
    AddDEZDefParam(MDP_RACKING, "Racking", -50, 50, 0, 1);
    for (size_t i = 0; i < repeats.size(); i++) {
        // The entries are numbered from 1 in the order of repeats, each with its own usual count.
        AddDEZDefParam(MDP_CYCLE, "Repeats", 1, 999, repeats[i], i32(i) + 1);
        DEZBufferInd--; // entries of this type go on: a word, and the offset
        DEZPutModInt(0);
        DEZPutModByte(0);
        DEZPutByte(0);
    }
    EndDEZDefParam();
}

static void put_Section(i32 tag, const std::vector<u8>& content) {
    // The 4 is for the tag and the length in front of the content.
    Check_update_mem_DEZ(i32(content.size()) + 4);
    DEZPutInt(tag);
    DEZPutInt(i32(content.size()));
    for (u8 byte : content) DEZPutByte(byte);
}

// The count of lines takes two bytes, high byte first. The single line AB becomes 0, 1, 4, 2, A,
// B, 0. The length has one byte, so a line may have 255 bytes at most.
static std::vector<u8> text_Lines(const std::vector<std::string>& lines) {
    std::vector<u8> bytes = {u8(lines.size() >> 8), u8(lines.size())};
    for (const std::string& line : lines) {
        bytes.push_back(4);
        bytes.push_back(u8(line.size()));
        bytes.insert(bytes.end(), line.begin(), line.end());
        bytes.push_back(0);
    }
    return bytes;
}

// The fabric as it hangs in the machine, needle 1 on the right. It grows from the bottom: every needle that
// knits adds a stitch to its column.
static std::vector<u8> draw_Preview() {
    constexpr i32 CELL = 4, ROWS = 90;
    constexpr u32 yarns[] = {0xC8372D, 0x2B6CB0, 0xE0A526, 0x2F855A, 0x6B46C1, 0xD9773A, 0x2C7A7B, 0x97266D};
    // Light and shade of a stitch seen from its right side, and of one from the back.
    constexpr u8 stitch[2][CELL][CELL] = {{{2, 1, 1, 2}, {3, 1, 1, 3}, {2, 3, 3, 2}, {0, 2, 2, 0}},
                                          {{0, 0, 0, 0}, {1, 2, 2, 1}, {2, 3, 3, 2}, {0, 1, 1, 0}}};
    const i32 width = (Last - First + 1) * CELL, height = ROWS * CELL;
    // Pixels are indexes into colours. Entry 0 is the background, then come four shades for each
    // yarn: yarn 2 in its lightest shade is 1 + 4 * 2 + 3 = 12.
    std::vector<u8> pixels(size_t(width * height), 0), colours = {0xF4, 0xF1, 0xEA};
    for (u32 yarn : yarns)
        for (u32 light : {50u, 72u, 88u, 100u})
            for (i32 shift : {16, 8, 0}) colours.push_back(u8((yarn >> shift & 0xFF) * light / 100));
    std::vector<i32> grown(size_t(Last) + 1);

    i32 level = 0; // rows of the highest needle: a needle that begins later begins there
    auto add_Stitches = [&](i32 yarn, const T_SelSet& set, bool back) {
        for (i32 i = 0; i < set.NbNeedles; i++) {
            // The first needle of a set counts from 0, the needles here from 1.
            const i32 needle = set.First + i + 1;
            if (!(set.pData[i / 8] >> i % 8 & 1) || needle < First || needle > Last) continue;
            i32& rows = grown[size_t(needle)];
            const i32 row = rows ? rows : level;
            rows = row + 1;
            // A column that has left the picture is still counted, so that level stays right.
            if (row >= ROWS) continue;
            // Row 0 fills the lowest four lines of pixels. The columns run against the needle
            // numbers: Last stands at the left edge, First at the right.
            for (i32 y = 0; y < CELL; y++)
                for (i32 x = 0; x < CELL; x++)
                    pixels[size_t((height - (row + 1) * CELL + y) * width + (Last - needle) * CELL + x)] =
                        u8(1 + 4 * yarn + stitch[back][y][x]);
        }
    };
    const auto& sel = Sample.Data[0].Sel;
    get_First_Traverse();
    // The limit ends the drawing of long programs; short ones leave the loop when there is no next
    // step.
    for (i32 pass = 0; pass < 4 * ROWS; pass++) {
        T_Step step;
        read_Step(Work.Level[Work.CurrentLevel].Step_Pos, &step);
        i32 yarn = -1, pos = step.Pos + 5; // none: a transfer
        u8 tag;
        for (u16 value; next_Triple(step, &pos, &tag, &value);) {
            // From 30 on the tags repeat in blocks of 27, so tags 31 and 58 are both kind 1.
            const i32 kind = tag < 30 ? -1 : (tag - 30) % 27;
            // The lowest bit set in value names the guide: bit 2 is guide 3 for kind 0 and guide
            // 13 for kind 22. The test of value comes first because __builtin_ctz is undefined for
            // 0.
            for (i32 i = 0; value && (kind == 0 || kind == 22) && i < i32(Guides.size()); i++)
                if (Guides[size_t(i)] == __builtin_ctz(value) + (kind ? 11 : 1)) yarn = (i + 2) % 8;
            // The yarn found last in this pass colours the selections that follow it, kind 1 on
            // the front and kind 9 on the back. Before a yarn is found nothing is drawn.
            if (yarn >= 0 && (kind == 1 || kind == 9) && value <= sel.NumMax)
                add_Stitches(yarn, sel.Set[value], kind == 9);
        }
        // Raised after the whole pass, so needles that begin in the same pass begin at the same
        // height.
        level = *std::max_element(grown.begin(), grown.end());
        if (!get_Next_Traverse()) break;
    }

    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = png_uint_32(width);
    image.height = png_uint_32(height);
    image.format = PNG_FORMAT_RGB_COLORMAP;
    image.colormap_entries = png_uint_32(colours.size() / 3);
    // The first call has no buffer and only tells the size needed; the second one writes, and size
    // then holds what was used.
    png_alloc_size_t size = 0;
    png_image_write_to_memory(&image, nullptr, &size, 0, pixels.data(), 0, colours.data());
    std::vector<u8> file(size);
    png_image_write_to_memory(&image, file.data(), &size, 0, pixels.data(), 0, colours.data());
    file.resize(size);
    return file;
}

// Steps through the whole program and writes the count of its passes; the writer counts one level of cycles.
static void count_Passes(T_RamFile* built) {
    // Starts at 1 for the step that get_First_Traverse stands on. Seven passes are rounded up to
    // eight.
    i32 passes = 1;
    for (get_First_Traverse(); get_Next_Traverse();) passes++;
    passes += passes % 2; // an empty pass at the very end, which is not reported, brings the carriage back
    Sample.Data[0].ModParam.NbPass = passes;
    update_ModParam(&Sample.Data[0], built);
}

// The image built so far becomes the loaded program, so that one can step through it.
static std::vector<u8> load_and_Draw() {
    // The loaded program gets its own copy of the data, so closing it leaves the image in built
    // intact, and DEZ can be put back afterwards.
    T_RamFile built = DEZ;
    DEZ.Data = static_cast<u8*>(std::malloc(size_t(built.MaxLength)));
    std::memcpy(DEZ.Data, built.Data, size_t(built.Length));
    std::vector<u8> picture;
    if (manage_DEZ_File() == 0) {
        picture = draw_Preview();
        // Has to run while the copy is loaded, but writes the count into built, the image that is
        // kept. Without a preview this step is not reached.
        count_Passes(&built);
    } else {
        std::fprintf(stderr, "The program does not load\n");
    }
    close_DEZ_File(0);
    DEZ = built;
    return picture;
}

// Ends the program: the adaptation is freed after the build, so a further program needs begin
// again. The result is a copy, taken before DEZ is closed.
std::vector<u8> finish(const T_Finish& what) {
    BuildDEZ(&DEZ);
    free_Adaptation();
    DEZBufferInd -= 4; // the end goes behind the further sections
    // Writes the closing mark of four bytes and hands the buffer of the writer to DEZ again, with
    // its present address and size, since further sections may have changed them.
    auto end = [] {
        Check_update_mem_DEZ(4);
        DEZPutInt(4);
        DEZPutInt(0xFFFF);
        DEZ.Data = DEZBuffer;
        DEZ.MaxLength = DEZBufferMax;
        DEZ.Length = DEZBufferInd;
    };
    if (what.Params) put_Params(what.Repeats, what.Speed);
    if (!what.Info.empty()) put_Section(36, text_Lines(what.Info));
    DEZBuffer[29] = u8(722 & 0xFF); // the format that this machine takes without a warning
    // High byte first: 722 = 2 * 256 + 210, so byte 28 is 2 and byte 29 is 210.
    DEZBuffer[28] = u8(722 >> 8);
    // The image has to be complete here, because load_and_Draw loads it like a finished program.
    end();
    if (what.Preview) {
        const std::vector<u8> picture = load_and_Draw();
        // Takes the closing mark off again, so that the picture stands before it.
        DEZBufferInd -= 4;
        put_Section(50, picture);
        end();
    }
    std::vector<u8> file(DEZ.Data, DEZ.Data + DEZ.Length);
    close_RamFile(&DEZ);
    return file;
}
