// A weaving guide lays its yarn between the needles, beside a ground guide that knits. The ground guide knits round
// first, so that the weaving guide finds an edge to begin at.
#include "exec/sequences/TwoArticles.h"
#include "program/Guides.h"

static void enter(PassType* pass, i32 weaver, i32 needle) {
    SetDir(pass, DIR_MOTOR_FROM_TRAP, weaver, 0, needle, GUIDE_SPEED_1);
    SetDir(pass, DIR_TAKEDOWN, 6, 100, 0, 0);
    SetDir_Open_Trap(pass, weaver);
}

static void weave(PassType* pass, i32 s, i32 weaver, const T_Tube& ground, T_YG_Conflicts* record) {
    const i32 d = waiting_Distance(), edge = YG_All.Selvedge_First;
    yarn(pass, s, ground.Guide, ground.Sel_F, ground.Sel_B, STITCH_INTERLOCK, STITCH_INTERLOCK);
    weaving_pass(pass, s, ground.Guide, weaver, ground.First, ground.Last, d, d, edge, edge, record);
}

// Knits off the needle that the first course of the tube leaves out.
static void knit_Off(PassType* pass, i32 s, const T_Tube& t, i32 sel) { jersey(pass, s, 0, !t.Front, sel); }

void Ins_YG_Weaving(const T_PressOnParam& param, i32 first, i32 last, i16* positions) {
    const i32 ground = param.YG_List[0], weaver = param.YG_List[1];
    if (param.YG_Nb >= 2 || !is_Guide(ground) || !is_Guide(weaver)) return;
    T_YG_Conflicts conflicts, *record = positions ? &conflicts : nullptr;
    if (record) init_conflicts(positions, record, 0);
    Adapt.Busy_YGs[ground] = Adapt.Busy_YGs[weaver] = 1;
    const T_Tube t = new_Tube(ground, first, last);
    const i32 beside = new_Sel(needle_Beside(t), needle_Beside(t));
    const T_Tube woven = new_Tube(ground, first, last);

    // Left guides come in with a pass to the right, right ones with a pass to the left; everything else is mirrored.
    const bool right = YG[weaver].Right, apart = YG[ground].Right != YG[weaver].Right;
    const auto system = [&](i32 s) { return right ? System.Nb + 1 - s : s; };
    PassType pass;
    i32 direction = 0;
    const auto begin = [&](i32 racking = 100) { begin_Pass(&pass, direction, racking); };
    const auto end = [&](i32 sinker = 3) {
        end_Pass(&pass, sinker, 1);
        direction = 1 - direction;
    };
    const auto first_Course = [&](i32 s, bool own_bed) {
        SetDir(&pass, DIR_ROW, 1, 1, first, last);
        tube(&pass, system(s), t, own_bed, record);
    };
    if (right && apart) {
        begin(PASS_UNSET);
        end(0);
    }
    if (!right || apart) {
        begin();
        if (apart) first_Course(1, true);
        end();
    }
    begin();
    first_Course(2, false);
    knit_Off(&pass, system(1), t, beside);
    end();
    begin();
    tube(&pass, system(1), t, true, record);
    end();
    begin();
    enter(&pass, weaver, right ? first - waiting_Distance() : last + waiting_Distance());
    weave(&pass, system(2), weaver, woven, record);
    end();
    begin();
    weave(&pass, system(2), weaver, woven, record);
    if (!right || apart) {
        end();
        begin();
        if (apart) {
            // The ground guide goes home over the needles that its other bed knits.
            T_Tube home = t;
            std::swap(home.Sel_F, home.Sel_B);
            tube(&pass, system(1), home, true, record);
        }
    }
    if (right && apart) {
        end();
        begin(PASS_UNSET);
    }
    restore_pos(&pass, record, GO_AT_REVERSAL);
    end(apart == right ? 0 : 3);
}

void Ins_YG_Weaving_MultiArticle(i32 ground, i32 weaver, const T_Articles& work, const i16* positions) {
    const i32 ground_2 = partner_Of(ground), weaver_2 = partner_Of(weaver);
    u8 ours[YG_MAX] = {};
    for (i32 g : {ground, weaver, ground_2, weaver_2}) Adapt.Busy_YGs[g] = ours[g] = 1;
    struct {
        T_Tube Round, Woven;
        i32 Beside;
    } a[2];
    for (i32 i : {0, 1}) {
        const i32 g = i ? ground_2 : ground, first = i ? work.First_2 : work.First;
        a[i].Round = new_Tube(g, first, i ? work.Last_2 : work.Last);
        a[i].Beside = new_Sel(needle_Beside(a[i].Round), needle_Beside(a[i].Round));
        a[i].Woven = new_Tube(g, first, i ? work.Last_2 : work.Last);
    }
    PassType pass;
    const auto end = [&] {
        SetDir(&pass, DIR_LOADUP_RANGE, work.First, work.Last_2, 2, 0);
        end_Pass(&pass, 3, 1);
    };
    begin_Pass(&pass, 0, 100);
    tube(&pass, 2, a[0].Round, false, nullptr);
    knit_Off(&pass, 3, a[0].Round, a[0].Beside);
    tube(&pass, 1, a[1].Round, true, nullptr);
    place(&pass, ground, right_of(work.First, 0)); // they may have stayed beside old fabric
    place(&pass, ground_2, right_of(work.First_2, 0));
    // Where the second weaving guide waits between the articles it leaves room for the first one.
    if (positions[weaver_2] < needle_Pos(work.First_2))
        place(&pass, weaver_2, work.First_2 - waiting_Distance());
    hold_Others(&pass, positions, ours);
    end();

    begin_Pass(&pass, 1, 100);
    tube(&pass, 3, a[0].Round, true, nullptr);
    tube(&pass, 2, a[1].Round, false, nullptr);
    knit_Off(&pass, 1, a[1].Round, a[1].Beside);
    end();

    begin_Pass(&pass, 0, 100);
    enter(&pass, weaver, work.First - waiting_Distance());
    weave(&pass, 2, weaver, a[0].Woven, nullptr);
    tube(&pass, 1, a[1].Round, true, nullptr);
    end();

    begin_Pass(&pass, 1, 100);
    weave(&pass, 3, weaver, a[0].Woven, nullptr);
    enter(&pass, weaver_2, work.Last_2 + waiting_Distance());
    weave(&pass, 2, weaver_2, a[1].Woven, nullptr);
    end();
}
