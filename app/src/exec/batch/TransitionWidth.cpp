// Courses of a transition that change the width: interlock over the needles of both panels, and knitting off those that
// the new panel doesn't have. When an edge moves by many needles, the guides that wait beside it move along in steps.
#include "Log.h"
#include "exec/batch/Transition.h"
#include <algorithm>
#include <initializer_list>

using T_Guides = i32[3]; // guides that knit the transition, or stand in for one

// ---- Interlock

static void AugmentationPass(T_Transition* t, bool first) {
    const T_Range all = all_Limits();
    for (i32 direction : {0, 1}) {
        course(t, direction);
        for (i32 k = 0; k < nb_Guides(); k++) {
            halves(t, k + 1, guide(k), all, odd(k) == direction);
            row(t, all);
            feed(t, k + 1, guide(k), all, away(k), away(k), first && !direction);
        }
        if (first && !direction) {
            if (Is_Big_Augmentation() && all.High != Adapt.Limits_Current[1])
                keep_Distance(t, ON_THE_LEFT, GO_BEFORE_PASS, all.High);
            T_Weaving_YG_List weaving;
            nb_YG_Weaving_to_Manage(&weaving, 5, ON_THE_RIGHT | ON_THE_LEFT);
            for (i32 i = 1; i <= weaving.Nb; i++) SetDir(&t->Pass, DIR_RELEASE, weaving.YG[i], 16, 0, 0);
        }
        end(t, 3);
    }
}

// Number of passes there and back: about as many rows whether one, two or three guides knit.
static i32 passes_Of(i32 cycles) {
    const i32 n = nb_Guides();
    my_assert_Text(n >= 1 && n <= 3, "0");
    return n == 1 ? cycles * 2 : n == 2 ? cycles : cycles * 2 / 3 + 1;
}
static void Augmentation_Cycle(T_Transition* t, i32 cycles) {
    if (cycles > 1) {
        AugmentationPass(t, true);
        cycles--;
    }
    repeat(t, passes_Of(cycles), [t] { AugmentationPass(t, false); });
}

// ---- Guides that knit over the fabric when an edge moves by many needles

static void knit_yg_big_adapt_pass(T_Transition* t, i32 s, i32 g, T_Range range, i32* spacing) {
    i32 low = 0, high = 0;
    const i32 k = index_Of(g);
    if (k < 3) {
        low = high = away(k);
    } else {
        const i32 beside = away(0) + *spacing * YG_All.Selvedge_Next + YG_All.Selvedge_Next / 2;
        low = YG[g].Right ? Adapt.Sep_Pos[g] : beside;
        high = YG[g].Right ? beside : Adapt.Sep_Pos[g];
        ++*spacing;
    }
    code_knit_sel(t, s, g, range);
    feed(t, s, g, range, low, high, true);
}

// A course for each of the new panel's guides in the fabric, on the given sides, and for transition guides that are
// replaced by another one in `list`.
static void knit_ygs_big_adapt_pass(T_Transition* t, i32 sides, const T_Guides& list, T_Range range,
                                    i32 direction) {
    const auto is_Listed = [&](i32 g) { return std::find(list, list + 3, g) != list + 3; };
    i32 guides[YG_MAX], nb = 0;
    for (i32 g = 1; g <= YG_All.Nb; g++) {
        if (!(sides & (YG[g].Right ? ON_THE_RIGHT : ON_THE_LEFT))) continue;
        bool replaced = false;
        for (i32 k = 0; k < 3; k++) replaced |= guide(k) == g && list[k] && list[k] != g;
        if (replaced || (is_In_Fabric(g) && is_YG_able_to_knit(g) && !is_Listed(g))) guides[nb++] = g;
    }
    for (i32 i = 0; i < nb;) {
        const bool right = YG[guides[i]].Right;
        i32 spacing = 0;
        course(t, direction);
        for (i32 n = 0; n < System.Nb && i < nb && bool(YG[guides[i]].Right) == right; n++, i++) {
            knit_yg_big_adapt_pass(t, direction ? System.Nb - n : n + 1, guides[i], range, &spacing);
            if (right == bool(direction)) restore_Partner(t, guides[i]);
        }
        row(t, range);
        end(t, 3);
    }
}

// ---- Wider

// Left guides of the new panel on the track of a transition guide knit in its place.
static void replace_Guides(T_Transition* t, T_Guides& list) {
    i32 spacing[3] = {}, count = 0;
    bool any = false;
    for (i32 g = YG_All.Nb_R + 1; g <= YG_All.Nb; g++) {
        if (!is_In_Fabric(g) || !is_YG_able_to_knit(g)) continue;
        for (i32 k = 0; k < 3; k++)
            if (guide(k) && are_YGs_onSameTrack(g, guide(k))) {
                list[k] = is_YG_type_cam(YG[g].Type) && YG[g].Linked ? YG[g].Linked : g;
                spacing[k] = count;
                any = true;
            }
        count++;
    }
    if (!any) return;
    course(t, 0);
    for (i32 k = 0, s = 1; k < 3; k++) {
        if (!guide(k) || list[k] == guide(k)) continue;
        knit_yg_big_adapt_pass(t, s++, list[k], all_Limits(), &spacing[k]);
        restore_Partner(t, list[k]);
    }
    row(t, all_Limits());
    end(t, 3);
}

static bool uses_Others() { // guides in the fabric that do not knit the transition
    for (i32 g = 1; g <= YG_All.Nb; g++)
        if (is_In_Fabric(g) && index_Of(g) == 3) return true;
    return false;
}

void Augmentation(T_Transition* t, i32 cycles) {
    AdaptAig();
    const T_Range old = current_Limits(), all = all_Limits();
    const i32 sides = (old.Low > all.Low ? ON_THE_RIGHT : 0) | (all.High > old.High ? ON_THE_LEFT : 0);
    if (!Is_Big_Augmentation() || No_Intersection_Btw_Panels()) return Augmentation_Cycle(t, cycles);

    T_Weaving_YG_List weaving;
    nb_YG_Weaving_to_Manage(&weaving, 3, sides);
    T_Guides guides = {guide(0), guide(1), guide(2)};
    const T_Range right_Wide = {all.Low, old.High};
    i32 short_Cycles = 1;
    bool full = true;
    if (sides & ON_THE_RIGHT && sides & ON_THE_LEFT && uses_Others()) {
        short_Cycles = Adapt.Param.Cycles_ShortInterlock;
        full = short_Cycles > Adapt.Param.Cycles_Interlock / 2;
    }
    const auto weave_Left = [&] {
        adapt_yg_pass(t, guide(0), right_Wide, right_Wide.Low, 0);
        adapt_yg_weaving_prep_tub(t, right_Wide, true, false, full);
        adapt_ygs_weavings_pass(t, WEAVE_LEFT, weaving, right_Wide, right_Wide.High);
    };

    set_Limits(Adapt.Limits_All, old);
    Augmentation_Cycle(t, Adapt.Param.Cycles_ProtLock);
    AdaptAig();
    if (sides & ON_THE_RIGHT) {
        if (weaving.Nb_Right) {
            adapt_yg_weaving_prep_tub(t, old, false, false, true);
            adapt_ygs_weavings_pass(t, WEAVE_RIGHT, weaving, old, old.Low);
            adapt_yg_pass(t, guide(0), old, old.High, 1);
        }
        knit_ygs_big_adapt_pass(t, ON_THE_RIGHT, guides, old, 0);
        Enter_Adapt_GF_RL(t, old, true, false);
        Enter_Adapt_GF_LR(t, {Adapt.Limits_New[0], old.High}, true, false);
        set_Limits(Adapt.Limits_All, right_Wide);
        Augmentation_Cycle(t, sides & ON_THE_LEFT ? short_Cycles : cycles);
        AdaptAig();
        if (weaving.Nb) weave_Left();
        knit_ygs_big_adapt_pass(t, sides, guides, right_Wide, 1);
    }
    if (!(sides & ON_THE_LEFT)) return;
    if (!(sides & ON_THE_RIGHT)) {
        if (weaving.Nb > weaving.Nb_Right) weave_Left();
        knit_ygs_big_adapt_pass(t, ON_THE_LEFT, guides, right_Wide, 1);
    }
    replace_Guides(t, guides);
    Augmentation_Cycle(t, cycles);
    if (weaving.Nb > weaving.Nb_Right) {
        adapt_yg_weaving_prep_tub(t, all, false, false, true);
        adapt_ygs_weavings_pass(t, WEAVE_BACK, weaving, all, all.Low);
    }
    knit_ygs_big_adapt_pass(t, ON_THE_LEFT, guides, all, 0);
}

// ---- Narrower

// The first left guide of the new panel on the track of the first transition guide, else that guide.
static i32 left_Guide() {
    for (i32 g = YG_All.Nb_R + 1; Is_Big_Left_Diminution() && g <= YG_All.Nb; g++)
        if (is_In_Fabric(g) && is_YG_able_to_knit(g) && are_YGs_onSameTrack(g, guide(0)))
            return is_YG_type_cam(YG[g].Type) && YG[g].Linked ? YG[g].Linked : g;
    return guide(0);
}

void Diminutions(T_Transition* t) {
    AdaptAig();
    const T_Range next = new_Limits(), all = all_Limits(), half = {next.Low, all.High};
    const bool big_Right = Is_Big_Right_Diminution(), big_Left = Is_Big_Left_Diminution();
    T_Weaving_YG_List weaving;
    nb_YG_Weaving_to_Manage(
        &weaving, 3, (next.Low > all.Low ? ON_THE_RIGHT : 0) | (all.High > next.High ? ON_THE_LEFT : 0));
    const T_Guides own = {guide(0)}, left = {left_Guide()};
    bool prepared = false;

    if (big_Right) knit_ygs_big_adapt_pass(t, ON_THE_RIGHT, own, all, 0);
    if (weaving.Nb_Right) {
        adapt_yg_weaving_prep_tub(t, all, false, false, true);
        adapt_ygs_weavings_pass(t, WEAVE_RIGHT, weaving, all, next.Low);
        prepared = true;
    } else {
        adapt_yg_pass(t, guide(0), all, next.Low, 0);
    }

    if (weaving.Nb) {
        if (big_Right) {
            knit_ygs_big_adapt_pass(t, ON_THE_RIGHT, own, half, 1);
            prepared = false;
        }
        if (!prepared) adapt_yg_weaving_prep_tub(t, half, true, false, true);
        prepared = true;
        adapt_ygs_weavings_pass(t, WEAVE_LEFT, weaving, half, big_Left ? half.High : next.High);
        if (big_Left) {
            if (left[0] == guide(0)) adapt_yg_pass(t, guide(0), half, next.Low, 0);
            knit_ygs_big_adapt_pass(t, ON_THE_LEFT, left, half, 1);
            adapt_yg_pass(t, left[0], half, next.High, 1);
            knit_ygs_big_adapt_pass(t, ON_THE_LEFT, own, next, 0);
            prepared = false;
        }
        if (weaving.Nb > weaving.Nb_Right) {
            if (!prepared) adapt_yg_weaving_prep_tub(t, next, false, false, true);
            adapt_ygs_weavings_pass(t, WEAVE_BACK, weaving, next, next.Low);
        }
    } else {
        if (big_Right || big_Left)
            knit_ygs_big_adapt_pass(t, (big_Right ? ON_THE_RIGHT : 0) | (big_Left ? ON_THE_LEFT : 0), left,
                                    half, 1);
        // Otherwise transition guide 0 would stand on the left, in the way of the left guide on its track.
        if (left[0] != guide(0) && !big_Right) adapt_yg_pass(t, guide(0), half, half.High, 1);
        adapt_yg_pass(t, left[0], half, next.High, 1);
        if (big_Left) knit_ygs_big_adapt_pass(t, ON_THE_LEFT, own, next, 0);
    }

    if (!big_Right && !big_Left) return;
    set_Limits(Adapt.Limits_All, next);
    FinAdaptationJersey(t);
    AdaptAig();
}
