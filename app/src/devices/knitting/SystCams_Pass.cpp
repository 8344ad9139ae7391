// Moves of the stitch cams in every pass, one variant per kind of cam system.
//
// Every cam is set a little after the reversal, one after the other; later in the pass its control input is
// watched for the position it should have. Positions are 16-bit carriage counts, N counts a needle.
#include "comm/CmdNow.h"
#include "comm/MT_Generic_Out.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "config/Carriage.h"
#include "config/Components.h"
#include "devices/Device.h"
#include "devices/DeviceAlarms.h"
#include "devices/knitting/PassSel.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/SystCams.h"
#include "records/Fabric.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Trouble.h"
#include <algorithm>
#include <initializer_list>

// Appends the cam moves of one system to the pass being calculated. Each variant turns the cam
// codes of both beds into bits and gives every cam to move_Cam, which looks up its components for
// cmd_TransfCam. That function ends the watch of the inputs, switches the output and starts the
// watch again at a later position; the answers to these commands keep SystCams.State up to date.
// Several variants also widen the travel or the selection bounds of the pass. The functions at the
// end move front bed cams at once, with the same masks as a pass.
static T_CmdEntry* watch_Input(i32 buffer, u16 input, u16 position, u8 value) {
    T_CmdEntry* command = cmd_Watch(buffer, input, value ^ 1, 0, ANSWER_WANTED, position);
    command->pFn_AnsOK = value ? manage_SystCams_Ctrl_Out : manage_SystCams_Ctrl_In;
    return command;
}

static void cmd_TransfCam(T_CmdEntry** tail, u16 set_position, u16 watch_position, u16 output, u16 input,
                          u16 input_2, u8 value) {
    // A cam that the machine lacks adds no command, so the variants needn't check for it.
    if (!component_exists(output)) return;
    const i32 buffer = CmdManage.CALC_CurrentIndex;
    // The second input counts only beside a first one.
    const bool watched = component_exists(input), watched_2 = watched && component_exists(input_2);
    if (watched) {
        // Must come before the output is switched, at the same position: with the watch still on,
        // the cam's own move would be reported as a fault.
        T_CmdEntry* end = append_Cmd(tail, cmd_Unwatch(buffer, input, ANSWER_WANTED, set_position));
        end->pFn_AnsOK = end->pFn_AnsErr =
            manage_SystCams_Ctrl_Disable; // after a refusal too: while the cam moves no report is a fault
    }
    if (watched_2) append_Cmd(tail, cmd_Unwatch(buffer, input_2, ANSWER_WANTED, set_position));
    T_CmdEntry* command = append_Cmd(tail, cmd_Out(buffer, output, value, ANSWER_WANTED, set_position));
    if (!watched) {
        // With no input to confirm the move, the answer of the output itself sets the state.
        command->pFn_AnsOK = value ? manage_SystCams_Cmd_Out : manage_SystCams_Cmd_In;
        return;
    }
    // The watches hang behind the output command, not at the tail. Each is armed with the opposite
    // of the wanted level: a cam moved out, value 1, is reported when its input goes to 0.
    after(command, watch_Input(buffer, input, watch_position, value));
    if (watched_2) after(command, watch_Input(buffer, input_2, watch_position, value));
}

static void move_Cam(T_CmdEntry** tail, i32 cam, u16 set_position, u16 watch_position, bool value) {
    cmd_TransfCam(tail, set_position, watch_position, SystCams.ID_St_Cmd[cam], SystCams.ID_St_Ctrl[cam],
                  SystCams.ID_St_Ctrl_2[cam], value);
}

// The system does nothing in the pass: the pass has no travel, or the system selects no needle.
static bool pass_Empty(const T_CmdStruct& pass, i32 system) {
    // A pass to the right is judged by its right end, one to the left by its left end. An empty
    // selection shows as a last needle below the first.
    const bool no_travel = pass.DirIndexMask ? pass.CarPos_R == NO_POS_R : pass.CarPos_L == NO_POS_L;
    return no_travel || pass.S[system].Sel_Last < pass.S[system].Sel_First;
}
// Place of the system in the order in which the systems meet the needles.
static i32 order_of(const T_CmdStruct& pass, i32 system) {
    // To the right the highest system comes first: of three systems, system 2 gets place 0 and
    // system 0 gets place 2.
    return pass.DirIndexMask ? System.Nb - 1 - system : system;
}
static void limit_Travel(T_CmdStruct& pass) {
    // Positions grow to the left, so the right end is held above the minimum and the left end
    // below the maximum. The NO_POS values mean no travel and must stay untouched.
    if (pass.CarPos_R != NO_POS_R) pass.CarPos_R = std::max(pass.CarPos_R, get_CarPos_Min());
    if (pass.CarPos_L != NO_POS_L) pass.CarPos_L = std::min(pass.CarPos_L, get_CarPos_Max());
}
// The selections begin only after all cams were set.
static void extend_Selection(const T_CmdStruct& pass, i32 extension) {
    // Moves the bound on the side where the pass starts: the right one for a pass to the left, the
    // left one for a pass to the right.
    if (!pass.DirIndexMask && pass.SelPos_R != NO_POS_R)
        update_Pass_Bounds(static_cast<i16>(pass.SelPos_R - extension));
    if (pass.DirIndexMask && pass.SelPos_L != NO_POS_L)
        update_Pass_Bounds(static_cast<i16>(pass.SelPos_L + extension));
}

// ---- One transfer cam a bed

void cmd_SystCams_Simple(T_CmdEntry** tail, i32 system) {
    T_CmdStruct& pass = calc_Pass();
    T_CmdSystem& s = pass.S[system];
    // Clears the codes in the pass itself, so both cams of an idle system are moved in.
    if (pass_Empty(pass, system)) s.SystCams_F = s.SystCams_B = 0;
    // Places 0, 1 and 2 give d = 0, 1 and 5. With two systems the second one follows 3/4 inch
    // later; with three the delays are 1/10 and 1/2 inch.
    const i32 j = order_of(pass, system), d = j == 0 ? 0 : 4 * j - 3;
    const i32 delay = System.Nb == 2 ? cnt_per_Inch() * d * 3 / 4 : cnt_per_Inch() * d / 10;
    // The first move comes one needle after the reversal. The watch starts 1 1/2 inches after it,
    // for all systems alike, when the delayed cams have been switched as well.
    const u16 set = static_cast<u16>(Cnt.Per_Needle + delay + POS_REVERSAL),
              watch = after_Reversal(cnt_per_Inch() * 3 / 2);
    // Any code other than 0 moves the cam out.
    move_Cam(tail, 2 * system, set, watch, s.SystCams_F);
    move_Cam(tail, 2 * system + 1, set, watch, s.SystCams_B);
}

void cmd_SystCams_Quilmocc(T_CmdEntry** tail, i32 system) {
    // Unlike the simple variant, this one takes the codes as they stand, even in an empty pass,
    // and sets the cams of all systems at the same position.
    const T_CmdSystem& s = calc_Pass().S[system];
    const u16 set = static_cast<u16>(Cnt.Per_Needle + POS_REVERSAL),
              watch = after_Reversal(cnt_per_Inch() * 3 / 2);
    move_Cam(tail, 2 * system, set, watch, s.SystCams_F);
    move_Cam(tail, 2 * system + 1, set, watch, s.SystCams_B);
}

// ---- Four cams a bed: transfer left, knitting left, knitting right, transfer right (bits 3 to 0)

static u8 mask_MultiFn(u8 code, bool to_right) {
    // One row for each code, to the left and to the right. Code 1 to the right is 13, binary 1101:
    // all but the knitting right cam are out.
    static constexpr u8 MASKS[7][2] = {{2, 4}, {11, 13}, {0, 0}, {4, 2}, {6, 6}, {7, 14}, {7, 14}};
    // Codes from 7 on are treated as code 0.
    return MASKS[code < 7 ? code : 0][to_right];
}

void cmd_SystCams_MultiFn(T_CmdEntry** tail, i32 system) {
    T_CmdStruct& pass = calc_Pass();
    T_CmdSystem& s = pass.S[system];
    const bool to_right = pass.DirIndexMask != 0;
    // Watch position for a system that selects nothing. It also serves as a mark further down: a
    // watch still equal to it isn't shifted.
    const u16 fallback = after_Reversal(2 * System.Offset_0_Stitch);
    u16 watch = fallback;
    if (pass_Empty(pass, system)) {
        s.SystCams_F = s.SystCams_B = 0;
    } else {
        const i32 shift = Selector[8 * system + (to_right ? 2 : 0)].SelCnt_Shift;
        // The watch starts Mc.Gauge needles beyond the first needle that the system meets, which
        // is the last selected one on the way to the right.
        const i32 needle = to_right ? s.Sel_Last + shift - Mc.Gauge : s.Sel_First + shift + Mc.Gauge;
        watch = static_cast<u16>(needle_Pos(needle));
    }
    // Taken after the codes of an idle system were cleared. Code 0 isn't all cams in: it leaves
    // one knitting cam out, knitting right to the left (2) and knitting left to the right (4).
    const u8 front = mask_MultiFn(s.SystCams_F, to_right), back = mask_MultiFn(s.SystCams_B, to_right);
    for (i32 t = 0; t < 4; t++) {
        // The cams are set in the order of travel: 0 to 3 to the left, 3 to 0 to the right.
        const i32 cam = to_right ? 3 - t : t;
        // Each system takes four places, so the first cam of the second system in order comes at
        // place 4, right behind the last one of the first.
        const u16 set = after_Reversal(Cnt.Per_Needle +
                                       Cnt.Half_Needle * (4 * order_of(pass, system) + t) * Mc.Gauge / 2);
        // Happens once, at the third cam, and holds for the fourth too: their watch starts one
        // inch further along the travel.
        if (t == 2 && watch != fallback)
            watch = static_cast<u16>(watch + (to_right ? -cnt_per_Inch() : cnt_per_Inch()));
        // Bit 3 belongs to cam 0 and bit 0 to cam 3; the back bed follows four entries later.
        move_Cam(tail, 8 * system + cam, set, watch, front >> (3 - cam) & 1);
        move_Cam(tail, 8 * system + 4 + cam, set, watch, back >> (3 - cam) & 1);
    }
    // The travel is widened once for the pass, not once for each system.
    if (system != 0) return;
    // One inch more at each end that has a travel; limit_Travel then cuts this back to what the
    // carriage can reach.
    if (pass.CarPos_R != NO_POS_R) pass.CarPos_R = static_cast<i16>(pass.CarPos_R - cnt_per_Inch());
    if (pass.CarPos_L != NO_POS_L) pass.CarPos_L = static_cast<i16>(pass.CarPos_L + cnt_per_Inch());
    limit_Travel(pass);
}

// ---- Eight cams a bed (bits 7 to 0)

static void move_Eight(T_CmdEntry** tail, i32 system, i32 start, i32 step, u8 front, u8 back) {
    // Cam k is set at start + k * step and watched two inches later. Bit 7 stands for k = 0, and
    // the back bed lies eight entries behind the front.
    for (i32 k = 0; k < 8; k++) {
        const i32 position = start + k * step;
        const u16 set = after_Reversal(position), watch = after_Reversal(position + 2 * cnt_per_Inch());
        move_Cam(tail, 16 * system + k, set, watch, front >> (7 - k) & 1);
        move_Cam(tail, 16 * system + 8 + k, set, watch, back >> (7 - k) & 1);
    }
}

void cmd_SystCams_NewVelkor_2(T_CmdEntry** tail, i32 system) {
    const T_CmdStruct& pass = calc_Pass();
    const T_CmdSystem& s = pass.S[system];
    const auto transfers = [](u8 code) { return code == 1 || code == 2; };
    const bool to_right = pass.DirIndexMask != 0;
    // 146 is binary 10010010, so cams 0, 3 and 6 are out, in both directions. The other two masks
    // change places between the beds when the direction changes: 67 puts cams 1, 6 and 7 out, 133
    // cams 0, 5 and 7.
    const u8 front = transfers(s.SystCams_F) ? 146 : to_right ? 67 : 133;
    const u8 back = transfers(s.SystCams_B) ? 146 : to_right ? 133 : 67;
    // The cams follow each other by a single count; system 2 starts four counts after system 1.
    move_Eight(tail, system, Cnt.Per_Needle + 4 * system, 1, front, back);
}

// Returns the cams to put out, bit 7 for the first. The table holds the differences from 146,
// which is the rest position and also the mask of code -1.
static u8 cmd_SystCams_NewVelkor_2P_GetCams(u8 direction, i32 system, u8 front, i32 code) {
    struct T_Row {
        u8 transfer, c9, c10, c11, c12, other;
    };
    static constexpr T_Row ROWS[2][2] = {// to the left, to the right; back, front. The mask is xor 146
                                         {{211, 51, 66, 66, 249, 66}, {151, 59, 132, 132, 151, 132}},
                                         {{151, 132, 59, 151, 132, 132}, {211, 66, 51, 249, 66, 66}}};
    const T_Row& row = ROWS[direction != 0][front != 0];
    // Codes from 9 on hand stitches over from one system to the other: each has its own system.
    i32 wanted = -1;
    // Codes without a case, 0 among them, take the last column.
    u8 value = row.other;
    switch (code) {
    case -1: value = 0; break;
    case 1:
    case 2: value = row.transfer; break;
    case 9:
    // `wanted` is the only system allowed for the code in this direction, or -1 where none is
    // demanded. Code 9 to the left needs the second system; to the right nothing is checked.
    case 13: value = row.c9, wanted = direction ? -1 : 1; break;
    case 10:
    case 14: value = row.c10, wanted = direction ? 0 : -1; break;
    case 11:
    case 15: value = row.c11, wanted = direction ? 1 : -1; break;
    case 12:
    case 16: value = row.c12, wanted = direction ? -1 : 0; break;
    default: break;
    }
    if (wanted == 0) my_assert_Abort(system == 0, "idxSystem==0");
    if (wanted == 1) my_assert_Abort(system == 1, "idxSystem==1");
    // Code 1, front, to the right: 211 xor 146 = 65, binary 01000001, so cams 1 and 7 are out.
    return value ^ 146;
}

void cmd_SystCams_NewVelkor_2P(T_CmdEntry** tail, i32 system) {
    T_CmdStruct& pass = calc_Pass();
    const T_CmdSystem& s = pass.S[system];
    const u8 direction = pass.DirIndexMask;
    const i32 step = cnt_of_mm(5);
    move_Eight(tail, system, Cnt.Per_Needle, step,
               cmd_SystCams_NewVelkor_2P_GetCams(direction, system, 1, s.SystCams_F),
               cmd_SystCams_NewVelkor_2P_GetCams(direction, system, 0, s.SystCams_B));
    // Eight cams at 5 mm each plus one inch, so that the last cam has been set before the first
    // selection.
    const i32 extension = 8 * step + cnt_per_Inch();
    extend_Selection(pass, extension);
    const auto hands_over = [](u8 code) { return code >= 9 && code <= 16; };
    if (hands_over(s.SystCams_F) || hands_over(s.SystCams_B)) {
        // Stitches are handed from one system to the other, so the travel must take in the whole
        // loaded range, on the left with the selector distance added. min and max only widen the
        // travel.
        pass.CarPos_R = std::min(pass.CarPos_R, LoadUp.Range.First);
        pass.CarPos_L = std::max(pass.CarPos_L,
                                 static_cast<i16>(LoadUp.Range.Last + Sel_All.SelCnt_Dist * Cnt.Per_Needle));
    }
    // Comes last, since the widening above may go beyond the reach of the carriage.
    limit_Travel(pass);
}

// ---- Ten cams a bed (bits 9 to 0), two systems

// Masks by code: to the left and to the right, front and back bed, system 1 and 2.
constexpr i16 ABORT = -1, GAUGE_7 = -2; // no such movement; cam 6 on machines of gauge 7 only
// Bit 9 is the first cam of a bed. Code 1 to the right, front, system 1 is 644 = 512 + 128 + 4,
// which puts cams 0, 2 and 7 out.
static constexpr struct {
    i8 Code;
    i16 Right[2][2], Left[2][2]; // direction 0x80 and 0: [front, back][system]
} VELKOR[] = {
    {-1, {{0, 0}, {0, 0}}, {{0, 0}, {0, 0}}},
    {0, {{512, 512}, {0, 0}}, {{0, 0}, {512, 512}}},
    {1, {{644, 580}, {36, 68}}, {{68, 36}, {580, 644}}},
    {9, {{ABORT, ABORT}, {ABORT, ABORT}}, {{ABORT, 448}, {ABORT, 572}}},
    {10, {{572, ABORT}, {448, ABORT}}, {{ABORT, ABORT}, {ABORT, ABORT}}},
    {11, {{ABORT, 256}, {ABORT, GAUGE_7}}, {{ABORT, ABORT}, {ABORT, ABORT}}},
    {12, {{ABORT, ABORT}, {ABORT, ABORT}}, {{GAUGE_7, ABORT}, {256, ABORT}}},
    {20, {{36, ABORT}, {2, ABORT}}, {{ABORT, ABORT}, {ABORT, ABORT}}},
    {21, {{640, 696}, {0, 66}}, {{416, 40}, {513, 512}}},
    {22, {{ABORT, ABORT}, {ABORT, ABORT}}, {{ABORT, 2}, {ABORT, 36}}},
    {23, {{512, 513}, {40, 416}}, {{66, 0}, {696, 640}}},
};

static u16 cmd_SystCams_Velkor_GetCams(u8 direction, i32 system, u8 front, i32 code) {
    // Folds the codes that share a mask before the search, as the table lists only one of each: 50
    // is looked up as 0, 2 and 3 as 1, and 14 as 10.
    if (code == 50) code = 0;
    if (code == 2 || code == 3) code = 1;
    if (code >= 13 && code <= 16) code -= 4;
    // Stays so when the table lacks the code or the system is neither 0 nor 1, and the check below
    // then refuses both cases alike.
    i16 mask = ABORT;
    for (const auto& row : VELKOR)
        if (row.Code == code && (system == 0 || system == 1))
            mask = (direction ? row.Right : row.Left)[front ? 0 : 1][system];
    // A refused movement yields 0, all cams in, rather than a negative number read as bits.
    if (!my_assert_Abort(mask != ABORT, "Cams != ABORT")) return 0;
    // 16 is bit 4, the sixth cam counted from 1; on other gauges no cam goes out.
    if (mask == GAUGE_7) return Mc.Gauge == 7 ? 16 : 0;
    return static_cast<u16>(mask);
}

// Some movements need more travel than the selections of the pass give.
static void widen_Velkor(T_CmdStruct& pass, i32 system, i32 extension) {
    const i32 N = Cnt.Per_Needle, H = Cnt.Half_Needle, offset = Cnt.Offset, dist = Sel_All.SelCnt_Dist * N;
    const i32 mm_85 = cnt_of_mm(85), mm_32 = cnt_of_mm(32), more = extension + 2 * N;
    const u8 direction = pass.DirIndexMask;
    // Finds a selection of this system in the pass. Null means there is none, and the callers then
    // leave the travel as it is.
    const auto selection = [&](u8 front, i32 kind) -> const T_CmdSel* {
        const i32 index = Get_Selection_index(system, front, direction, kind);
        return index < 0 ? nullptr : &pass.pCmdSel[index];
    };
    // This helper and the next only widen the travel; an end that already lies further out stays.
    const auto to_left = [&](i32 position) {
        pass.CarPos_L = std::max(pass.CarPos_L, static_cast<i16>(position));
    };
    const auto to_right = [&](i32 position) {
        pass.CarPos_R = std::min(pass.CarPos_R, static_cast<i16>(position));
    };
    // The code of the back bed alone decides about the travel.
    const u8 code = pass.S[system].SystCams_B;
    switch (code) {
    case 9:
    case 13:
        // Codes 9 and 13 differ only in the kind of selection they go by; the travel must pass its
        // last needle by the selector distance and the room for the cams.
        if (const T_CmdSel* sel = selection(0, code == 9 ? 2 : 1))
            to_left(sel->Last_Mac * N + dist + H + offset + more);
        break;
    case 10:
    case 14:
        // The mirror image for the right end, counted from the first needle of a front selection.
        if (const T_CmdSel* sel = selection(1, code == 10 ? 2 : 1))
            to_right(sel->First_Mac * N - H + offset - more);
        break;
    // Codes 11, 12, 15 and 16 have no needles of their own. The carriage must still go far enough to set and watch the
    // cams.
    case 11:
    case 15:
        // The left end is then placed at least 2 * more from the right one, whatever the earlier
        // bounds were, so that there is room for the cam moves.
        to_right(LoadUp.Range.First + dist - mm_85 - more);
        to_left(pass.CarPos_R + 2 * more);
        break;
    case 12:
    case 16:
        // The same from the other side: first the left end, then the right one at the same least
        // distance.
        to_left(LoadUp.Range.Last + mm_85 + more);
        to_right(pass.CarPos_L - 2 * more);
        break;
    case 20:
        if (const T_CmdSel* sel = selection(0, 2)) to_right(sel->First_Mac * N - H + mm_32 + offset - more);
        break;
    case 21:
    case 23:
        // Code 23 goes by a selection of the front bed, code 21 by one of the back bed.
        if (const T_CmdSel* sel = selection(code == 23, 3)) {
            // Both codes exist in both directions, so the end to widen depends on the direction,
            // and with it the alignment value that is added.
            if (direction)
                to_right(sel->First_Mac * N - H + System.Align[2 * system] + offset - more);
            else
                to_left(sel->Last_Mac * N + H + System.Align[2 * system + 1] + offset + more);
        }
        break;
    case 22:
        if (const T_CmdSel* sel = selection(1, 2))
            to_left(sel->Last_Mac * N + H + dist - mm_32 + offset + more);
        break;
    default: break;
    }
}

void cmd_SystCams_Velkor(T_CmdEntry** tail, i32 system) {
    T_CmdStruct& pass = calc_Pass();
    const u8 direction = pass.DirIndexMask;
    const u16 front = cmd_SystCams_Velkor_GetCams(direction, system, 1, pass.S[system].SystCams_F);
    const u16 back = cmd_SystCams_Velkor_GetCams(direction, system, 0, pass.S[system].SystCams_B);
    // Stops before the loop, where another system number would lead to cam entries beyond those of
    // the two systems.
    if (!my_assert_Abort(system == 0 || system == 1, "idxSystem <= 1")) return;
    // The cams of the two beds are set in opposite order, 4 mm apart, and so are those of the two systems.
    const i32 step = cnt_of_mm(4), up = Cnt.Per_Needle, down = up + 11 * step;
    for (i32 k = 0; k < 10; k++) {
        // Counted from `up`, cam 0 is set at 0 mm rising and 44 mm falling, cam 9 at 36 mm and 8
        // mm.
        const i32 rising = up + k * step, falling = down - k * step;
        const i32 at_front = system == 0 ? falling : rising, at_back = system == 0 ? rising : falling;
        // The bits are read from 9 down, so k = 0 takes the highest. The watch starts two inches
        // after each cam's own position, not at a common one.
        move_Cam(tail, 20 * system + k, after_Reversal(at_front),
                 after_Reversal(at_front + 2 * cnt_per_Inch()), front >> (9 - k) & 1);
        move_Cam(tail, 20 * system + 10 + k, after_Reversal(at_back),
                 after_Reversal(at_back + 2 * cnt_per_Inch()), back >> (9 - k) & 1);
    }
    // Ten steps are 40 mm; the inch on top also covers the falling row, which begins at 11 steps.
    const i32 extension = 10 * step + cnt_per_Inch();
    extend_Selection(pass, extension);
    widen_Velkor(pass, system, extension);
}

// ---- At once, for the function test

static i32 move_Cam_Static(i32 cam, bool value) {
    // Moves one cam without a pass and waits for the result. A missing output counts as done, so
    // the sequences of the callers go on.
    const u16 output = SystCams.ID_St_Cmd[cam];
    if (!component_exists(output)) return 0;
    const i32 status = exchange_Static(WAIT_OUTPUT, [&](i32 buffer) {
        T_Chain chain;
        // Both inputs must be released before the output moves, or the move would be reported as a
        // fault. They are not watched again here.
        for (u16 input : {SystCams.ID_St_Ctrl[cam], SystCams.ID_St_Ctrl_2[cam]})
            if (component_exists(input)) chain.add(cmd_Unwatch(buffer, input, ANSWER_WANTED));
        chain.add(cmd_Out(buffer, output, value, ANSWER_WANTED));
        return chain.pFirst;
    });
    // After a failure the cam may stand anywhere, so its state becomes unknown.
    SystCams.State[cam] = status == 0 ? value : NOT_KNOWN;
    if (status != 0) disp_Alarm_SystCams(boards_of(output), output);
    return status;
}

i32 cmd_SystCams_NewVelkor_2P_static(u8 direction, i32 system, i32 code) {
    // Front bed only; code -1 gives the rest mask 146, not all cams in.
    const u8 mask = cmd_SystCams_NewVelkor_2P_GetCams(direction, system, 1, code);
    i32 status = 0;
    // The first failure ends the sequence: the cams behind it stay where they are, and its status
    // is returned.
    for (i32 k = 0; k < 8 && status == 0; k++) status = move_Cam_Static(16 * system + k, mask >> (7 - k) & 1);
    return status;
}

i32 cmd_SystCams_Velkor_static(u8 direction, i32 system, i32 code) {
    const u16 mask = cmd_SystCams_Velkor_GetCams(direction, system, 1, code);
    i32 status = 0;
    for (i32 i = 0; i < 10 && status == 0; i++) {
        // Keeps the order that the front bed has in a pass: the first system from cam 9 down, the
        // second from cam 0 up.
        const i32 k = system == 1 ? i : 9 - i;
        status = move_Cam_Static(20 * system + k, mask >> (9 - k) & 1);
    }
    return status;
}
