/*
 * Works out where in a pass the intarsia blowers switch on and off, and also switches them by
 * hand. Once a pass, calc_Intarsia_Blow collects zones for each gap between two systems, from
 * knitting guides, from guide moves and from the program; it then sorts, merges and trims them and
 * appends an on and an off command for each zone left. The two manage functions record the state
 * in IntarsiaBlow.State, which the manual page shows and compares. The calculation also changes
 * the pass: it clears some YG_Trap_Speed flags and fills in the counts of the program's zones.
 */
#include "devices/yarn/IntarsiaBlow.h"
#include "config/Components.h"
#include "config/Slaves.h"
#include "config/Vocabulary.h"
#include "devices/Clean.h"
#include "devices/Device.h"
#include "devices/Pictures.h"
#include "hmi/HMI_Pages.h"
#include "program/Directives.h"
#include "program/Package.h"
#include "records/KeyCodes.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/YarnGuides.h"
#include <algorithm>

i32 init_Variables_IntarsiaBlow() {
    for (Atomic<u8>& state : IntarsiaBlow.State) state = 0;
    const bool old_Board = read_HwPcbNum("IO") == 707;
    declare_Component(INTARSIA_BLOW, CLEAN, "IO", "OUT", old_Board ? 2 : 0, !old_Board);
    return 0;
}

i32 manage_IntarsiaBlow_On(T_CmdEntry*) {
    IntarsiaBlow.State[0] = 1;
    return 0;
}
i32 manage_IntarsiaBlow_Off(T_CmdEntry*) {
    IntarsiaBlow.State[0] = 0;
    return 0;
}

// ---- In a pass. Positions are stored as Dir * count, so that they grow along the way of the carriage. gap 0: between
// systems 1 and 2.

namespace {
struct T_Zone {
    i32 On, Off;
};
constexpr i32 ZONES_MAX = 4; // of the guides, between two systems

struct T_Blow {
    const T_CmdStruct& Pass = calc_Pass();
    const i32 Dir = Pass.Dir;
    // Room for two gaps, each with four guide zones and three of the program. add relies on the
    // limits for System.Nb and Elem_Nb that calc_Intarsia_Blow checks first.
    T_Zone Zones[2 * (ZONES_MAX + 3)];
    i32 Nb = 0;

    void add(i32 on, i32 off) { Zones[Nb++] = {Dir * static_cast<i16>(on), Dir * static_cast<i16>(off)}; }
    i32 middle(i32 gap) const { return (System.Centre[gap] + System.Centre[gap + 1]) / 2; }

    // Blows from two inches before the system takes the guide at `place` until the gap has passed `place`.
    void add_Guide(i32 first_Zone, i32 gap, i32 system, i32 place) {
        if (Nb == first_Zone + ZONES_MAX) Nb--; // a further one replaces the last
        const i32 behind = Cnt.Half_Needle * YG_All.Offset_Std;
        add(System.Centre[system] + Dir * (behind - 2 * cnt_per_Inch()) + place, middle(gap) + place);
    }

    // Carriage position where the gap passes a needle of the program, which counts from the fabric's right edge.
    // BOUND_OF_PASS: where the pass starts or ends.
    i32 place(i16 bound, i32 gap, bool start) const {
        // The pass runs from CarPos_R to CarPos_L when Dir > 0, and the other way when Dir < 0.
        if (bound == BOUND_OF_PASS) return start == (Dir > 0) ? Pass.CarPos_R : Pass.CarPos_L;
        return needle_Pos(std::clamp(bound + Pass.Needle_R, 0, Mc.NbNeedles + 1)) + middle(gap);
    }
};
}

static void add_Moves(T_Blow& blow, i32 gap, i32 system) {
    const i32 first = blow.Nb;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const T_YG& yg = YG[i];
        if (!blow.Pass.YG_Trap_Speed[i] || yg.Pos_First > yg.Pos_Last) continue;
        for (u32 k = 0; k < std::max(yg.Mot.Mvt_Async_Nb_Last, yg.Mot.Mvt_Async_Nb); k++)
            if (yg.Mot.Mvt_Async[k].Syst == system)
                blow.add_Guide(first, gap, system, blow.Dir > 0 ? yg.Pos_First : yg.Pos_Last);
    }
}

static void add_Knitting(T_Blow& blow, i32 gap, i32 system) {
    const i32 first = blow.Nb;
    const T_CmdSystem& s = blow.Pass.S[system];
    // The list is walked from its end. With six guides at work, the zones of entries 5, 4, 3 and 0
    // remain.
    for (i32 n = s.YG_Nb; n-- > 0;) {
        const i32 guide = s.YG_List[n].YG;
        // A reference into the pass: a guide of a system that selects no needle loses its flag for
        // later readers too.
        u8& works = calc_Pass().YG_Trap_Speed[guide];
        if (works && s.Sel_First > s.Sel_Last) works = 0;
        if (!works) continue;
        const bool own = YG_All.With_Motor && is_Sample_MultiArticle(Sample.Current);
        const i32 low = own ? YG[guide].Needle_Sync_First : s.Sel_First,
                  high = own ? YG[guide].Needle_Sync_Last : s.Sel_Last;
        blow.add_Guide(first, gap, system, needle_Pos(blow.Dir > 0 ? low : high));
    }
}

i32 calc_Intarsia_Blow(T_CmdEntry** tail) {
    T_CmdStruct& pass = calc_Pass();
    if (pass.Elem_Nb > 3 || System.Nb > 3 || !component_exists(INTARSIA_BLOW)) return 0;
    T_Blow blow;
    for (i32 gap = 0; gap < System.Nb - 1; gap++) {
        // With three systems the gaps 0 and 1 go with systems 0 and 1 when Dir > 0, and with 1 and
        // 2 when Dir < 0.
        const i32 system = blow.Dir > 0 ? gap : gap + 1;
        if (pass.S[system].YG_Nb > 0)
            add_Knitting(blow, gap, system);
        else if (YG_All.With_Motor)
            add_Moves(blow, gap, system);
        for (i32 k = 0; k < pass.Elem_Nb; k++) {
            auto& zone = pass.Elem[k];
            if (zone.Kind != 1) continue;
            zone.From_Cnt = static_cast<i16>(blow.place(zone.From, gap, true));
            zone.To_Cnt = static_cast<i16>(blow.place(zone.To, gap, false));
            if (zone.From_Cnt != zone.To_Cnt) blow.add(zone.From_Cnt, zone.To_Cnt);
        }
    }
    // Cleared only now because add_Moves reads these counts for each gap, and before the return so
    // that a pass without zones clears them too.
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Mot.Mvt_Async_Nb_Last = 0;
    if (blow.Nb == 0) return 0;

    T_Zone *zone = blow.Zones, *end = zone + blow.Nb;
    std::sort(zone, end, [](const T_Zone& a, const T_Zone& b) { return a.On < b.On; });
    // Half an inch is kept from both ends of the pass. With Dir = -1, CarPos_L = 2000, CarPos_R =
    // 100 and a margin of 50, from is -1950 and to is -150, which are the counts 1950 and 150.
    const i32 margin = cnt_per_Inch() / 2, from = (blow.Dir > 0 ? pass.CarPos_R : -pass.CarPos_L) + margin,
              to = (blow.Dir > 0 ? pass.CarPos_L : -pass.CarPos_R) - margin;
    while (zone < end) {
        i32 on = zone->On, off = zone->Off;
        // Zones 100 to 300, 250 to 400 and 500 to 600 become 100 to 400 and 500 to 600. The
        // maximum matters when a zone lies inside the one before.
        for (zone++; zone < end && zone->On <= off; zone++) off = std::max(off, zone->Off);
        on = std::max(on, from);
        off = std::min(off, to);
        if (on >= off) continue;
        append_Out(tail, INTARSIA_BLOW, static_cast<u16>(blow.Dir * on), 1, manage_IntarsiaBlow_On);
        append_Out(tail, INTARSIA_BLOW, static_cast<u16>(blow.Dir * off), 0, manage_IntarsiaBlow_Off);
    }
    Clean_Delay_Pass(2); // both blowers share the air
    for (auto& element : pass.Elem)
        if (element.Kind == 2) element.Kind = 0;
    return 0;
}

// ---- By hand

static i32 set_delayed_IntarsiaBlow_On(u32) {
    return delayed_Out(INTARSIA_BLOW, 1, IntarsiaBlow.idxDelayedAction, set_delayed_IntarsiaBlow_On,
                       manage_IntarsiaBlow_On);
}
static i32 set_delayed_IntarsiaBlow_Off(u32) {
    return delayed_Out(INTARSIA_BLOW, 0, IntarsiaBlow.idxDelayedAction, set_delayed_IntarsiaBlow_Off,
                       manage_IntarsiaBlow_Off);
}
static i32 manage_Control_IntarsiaBlow(u8 state) {
    return manage_Control_Out(INTARSIA_BLOW, state, IntarsiaBlow.State[0], IntarsiaBlow.idxDelayedAction,
                              set_delayed_IntarsiaBlow_On, set_delayed_IntarsiaBlow_Off);
}

u16 hmi_Control_IntarsiaBlow() {
    u8 shown = 0;
    bool by_Hand = false; // only then the blowers are switched off when the page closes
    const auto blow = [](u8 on) {
        manage_Control_IntarsiaBlow(on);
        manage_Control_Clean(on);
    };
    const auto pressed = [&](u16 key) {
        if (key != KEY_F1 && key != KEY_F2) return;
        by_Hand = true;
        blow(key == KEY_F1);
    };
    // shown holds the state last drawn, so a change that didn't come from this page's keys is
    // noticed as well.
    const u16 key = run_PicturePage({MENU_INTARSIA_BLOW, init_Disp_Blow_Ctrl, free_Image_Blow,
                                     [&] { disp_Blow_State(shown = IntarsiaBlow.State[0]); }, nullptr,
                                     pressed, [&] { return shown != IntarsiaBlow.State[0]; }});
    if (by_Hand) blow(0);
    return key;
}
