// Brings the knitting devices into their start state before a run, one line of the screen for each.
#include "exec/StartKnitting.h"
#include "carriage/BatteryRun.h"
#include "carriage/Calibration.h"
#include "carriage/PowerInputs.h"
#include "comm/Component_Static.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Relay_Z.h"
#include "devices/fabric/Comb.h"
#include "devices/fabric/LoadUp.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/Stitch.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/YarnTraps.h"
#include "hmi/HMI_Alarm.h"
#include "hmi/HMI_Busy.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "program/ParkPos.h"
#include "program/Placement.h"
#include "program/Tracks.h"
#include "records/Adapt.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <algorithm>

static i32 fail_With_Alarm(i32 alarm) {
    get_Alarm_Confirmation(alarm, TXT_PRESS_OK, ASK_OK);
    return KEY_ROOT;
}

// 0 when there is air pressure, or when it isn't checked.
static i32 check_Air() {
    if (!component_exists(AIR_SEC) || !McState.Sec_Air) return 0;
    const i32 state = confirm_Timeout(get_In_Static(AIR_SEC), boards_of(AIR_SEC));
    return state == 1 ? fail_With_Alarm(ALARM_AIR_PRESSURE) : state == ANS_ERR_TIMEOUT ? state : 0;
}

// The comb must be at home. 0, or a status whose alarm the operator has confirmed.
static i32 check_Comb(i32* line) {
    if (!Comb.With || !component_exists(COMB_INIT_H1) || Comb.State == 0) return 0;
    i32 status = 0;
    show_init(line, TXT_INIT_COMB);
    if (Comb.Type >= 3) {
        u16 key;
        status = std::min(init_Comb(&key), 0);
    } else if (status = std::min(read_Comb_Home(), 0); status != 0) {
        confirm_Alarm();
    }
    end_init();
    return status;
}

static void init_Trap_Motors(i32* line) {
    if (!is_YT_Mot_L() && !is_YT_Mot_R()) return;
    show_init(line, TXT_INIT_TRAP_MOTORS);
    const i32 result = is_YT_Mot_Init() ? align_YT_MOT() : init_YT_MOT();
    end_init();
    if (result)
        disp_Alarm(result == 1   ? ALARM_RIGHT_TRAP_MOTOR
                   : result == 2 ? ALARM_LEFT_TRAP_MOTOR
                                 : ALARM_UNSPECIFIED); // the start goes on
}

i32 init_Tricotage(i32* line) {
    McState.AutoStartEndPanel_2B_Done = 0;
    McState.AutoStartEndPanel_Done = 0;
    set_RunBattery_Activated(0);
    for (i32 i = YG_All.Nb; i > 0; i--) {
        YG[i].Trap.Mvt = 0;
        YG[i].ToTrap = 0;
    }
    Adapt.Old_Valid = 0;

    i32 status = check_Air();
    if (status) return status;
    const u64 boards = Broadcast[CAN_A].Mask;
    if (Watches_Kept && show_Timeout(send_DisabledError_All(boards), boards) != 0) return KEY_ROOT;

    show_init(line, TXT_INIT_LOAD_UP);
    status = init_LoadUp_All();
    end_init();
    if (status) return KEY_ROOT;
    if (init_Sinker_OFF_All()) return fail_With_Alarm(ALARM_SINKERS_NOT_IN_POSITION);
    if (YF_All.With) {
        show_init(line, TXT_INIT_FEEDERS);
        end_init();
    }
    if (init_Relay_Z_OFF()) return fail_With_Alarm(ALARM_Z_RELAYS_STAY_ON);

    if (init_YarnTraps_All() == 1) {
        show_init(line, TXT_INIT_PICKERS);
        status = init_YarnPick_All();
        end_init();
        if (status) return status; // the picker stands in the way of the guides
    }
    init_Trap_Motors(line);

    // Each step runs only when the one before went well.
    const auto step = [&](i32 text, auto init) {
        if (status) return;
        show_init(line, text);
        status = init();
        end_init();
    };
    step(TXT_INIT_CARRIAGE, ctrl_Init_Carriage);
    if (status == 0) { // the operator may go on without the cams, but not without the carriage
        step(TXT_INIT_CAMS, [] { return init_SystCams_All(); });
        if (status == -1 && get_Confirmation(TXT_CAMS_NOT_IN_POSITION, ASK_CHOICE)) status = 0;
    }
    step(TXT_INIT_STITCH_MOTORS, [] { return init_Stitch_All(1, 0); });
    if (status == 0) status = check_Comb(line);
    if (!Comb.With || Comb.State == 0) {
        TkDw_Up.Closed = 1;
        TkDw_Up.Speed_State = 0;
    }
    if (status == 0) {
        status = clear_CmdStruct_Static();
        if (status == 0) status = send_DisabledError_All(boards);
        show_Timeout(status, boards);
    }
    return status;
}

// ---- Guides that an earlier run has left beside the needles, or over them

// The program knits with the guide. In a press-on only the guides of its list knit: the others are just moved.
static bool is_To_Knit(i32 guide) {
    const i32 *list = PressOn.YG_List, *end = list + PressOn.YG_Nb;
    return Work.PressOn ? std::find(list, end, guide) != end : current_Sample().YG[guide].Used;
}

// The guide should wait in its trap, because the other one of its track knits first.
static bool is_Out_Early(i32 guide) {
    const T_SampleYG &own = current_Sample().YG[guide], &partner = current_Sample().YG[YG[guide].SameTrack];
    return own.Second && (!own.First_Row || own.First_Row >= partner.First_Row);
}

// Whether the current program can't knit while the guide stands where it is. In a batch with transitions:
//   aside    the first transition takes the guide aside, and can do so only from the guide's own side of the fabric
//   crossed  the other guide of the track knits the transitions
static bool is_In_Way(i32 i, bool aside, bool crossed) {
    const T_YG& guide = YG[i];
    const bool on_Its_Way = guide.State == YG_BROKEN_OFF; // stands anywhere between its side and `pos`
    if (!is_At_Stop(guide) && !on_Its_Way) return false;
    const T_SampleYG& own = current_Sample().YG[i];
    const i32 first = needle_Pos(Needle_Model_2_Mac(own.Fabric_First)),
              last = needle_Pos(Last_Model_2_Mac(own.Fabric_Last));
    const i32 pos = guide.Pos_EndOfWork, side = side_Of(guide), partner = guide.SameTrack;
    const bool used = is_To_Knit(i);
    // The other guide of its track turns beside the needles, and would push this one along.
    const bool blocks = partner && (crossed || is_To_Knit(partner)) && (!used || is_Out_Early(i));
    const i32 room = blocks ? calc_dist_same_track(i) + YG_All.Selvedge_First * Cnt.Per_Needle : 0;
    return is_Past(-side, pos, (guide.Right ? first : last) + side * room) &&
           (used || aside || blocks || on_Its_Way || is_Past(side, pos, guide.Right ? last : first));
}

// Whether the run knits this panel of the batch: it is due in this cycle, or in the next one.
static bool is_Panel_Due(i32 panel) {
    const T_PackagePanel& p = Package.Panel[panel];
    return p.Current < p.Cycle || (Work.Pieces_ToDo > 1 && p.Counter > 0);
}

// Transitions lead from panel to panel, and from piece to piece of a panel with holes.
static bool has_Transitions() {
    i32 due = 0;
    bool holes = false;
    for (i32 i = 1; i <= Package.Nb; i++) {
        if (!is_Panel_Due(i)) continue;
        due++;
        const T_AdaptPanel& panel = Adapt.Slot_Panel[i];
        for (i32 k = 1; k <= panel.Nb_Zones; k++) holes |= panel.Zone[k].Hole == 1;
    }
    return (due > 1 || holes) && !Adapt.Comb_Panel;
}

bool find_Misplaced_Guides(u8* misplaced) {
    if (YG_All.With_Motor || !YG_All.Enable) return false;
    const bool batch = Work.Sample && Package.Batch, transitions = batch && has_Transitions();
    const i16 begin = Sample.Current;
    std::fill_n(misplaced, YG_All.Nb + 1, u8(0));
    for (i16 panel = batch ? i16(1) : begin; panel <= (batch ? Package.Nb : begin); panel++) {
        if (panel != begin && !is_Panel_Due(panel)) continue;
        Sample.Current = panel;
        for (i32 i = 1; i <= YG_All.Nb; i++) {
            const bool aside =
                transitions && Adapt.Park_Pos[i] != -1; // and so out of the way of later panels
            const bool crossed = transitions && !aside && is_An_Adapt_YGs(YG[i].SameTrack);
            if (panel == begin || !aside) misplaced[i] |= is_In_Way(i, aside, crossed);
        }
    }
    Sample.Current = begin;
    return std::any_of(misplaced + 1, misplaced + YG_All.Nb + 1, [](u8 one) { return one != 0; });
}
