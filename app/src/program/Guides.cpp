// Names of the yarn guides: number and side, "3R"; a cam guide has the name of the guide that it moves, "C3R".
// A program has numbers of its own: positive for guides, negative for cam guides. Its guides of one side are placed in
// the middle of the machine's guides of that side.
#include "program/Guides.h"
#include "Log.h"
#include "config/Machine.h"
#include "hmi/TextNames.h"
#include "program/Directives.h"
#include "records/Adapt.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Sides.h"
#include "records/YarnDevices.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// ---- Types

u8 is_YG_type_cam(i32 type) {
    return type == GUIDE_WEAVING_CAM_OLD || type == GUIDE_POPUP_CAM || type == GUIDE_WEAVING_CAM;
}
u8 is_YG_type_with_cam(i32 type) { return type == GUIDE_WEAVING || type == GUIDE_POPUP; }

// Guide numbers start at 1, so 0 and anything above YG_All.Nb stop at the assertion. The type
// queries below that take a guide go through here; their callers must have a real guide number
// first.
static i32 type_Of(i32 gf) {
    my_assert(gf > 0 && gf <= YG_All.Nb);
    return YG[gf].Type;
}
u8 is_YG_Weaving_cam(i32 guide) {
    return type_Of(guide) == GUIDE_WEAVING_CAM_OLD || type_Of(guide) == GUIDE_WEAVING_CAM;
}
u8 is_YG_Weaving(i32 guide) { return type_Of(guide) == GUIDE_WEAVING || is_YG_Weaving_cam(guide); }
u8 is_YG_Popup_cam(i32 guide) { return type_Of(guide) == GUIDE_POPUP_CAM; }
i32 get_YG_set_type(i32 guide) {
    // Only a weaving or pop-up guide is followed to its cam guide, so Linked must be valid for
    // these two types and is not read for the others.
    const i32 type = type_Of(guide);
    return is_YG_type_with_cam(type) ? YG[YG[guide].Linked].Type : type;
}

i32 get_cam_type(i32 type) {
    my_assert(is_YG_type_with_cam(type));
    return type == GUIDE_POPUP          ? GUIDE_POPUP_CAM
           : is_Machine_With_New_Bars() ? GUIDE_WEAVING_CAM
                                        : GUIDE_WEAVING_CAM_OLD;
}

void fill_choices(i32 (&choices)[9], i32 type) {
    // The index is the guide type. Clearing first makes 0 the answer for types that no branch
    // below fills. With new bars a plain guide can only stay plain, while the weaving and pop-up
    // types and their cam guides can change among themselves.
    std::fill(std::begin(choices), std::end(choices), 0);
    const i32 weaving = is_Weaving_Machine() ? TXT_WEAVING : 0;
    if (!is_Machine_With_New_Bars()) {
        choices[GUIDE_PLAIN] = TXT_STANDARD;
        choices[GUIDE_WEAVING] = weaving;
    } else if (is_YG_type_cam(type) || is_YG_type_with_cam(type)) {
        choices[GUIDE_WEAVING] = weaving;
        choices[GUIDE_POPUP] = TXT_POP_UP;
    } else {
        choices[GUIDE_PLAIN] = TXT_STANDARD;
    }
}

// Numbers run from 1 to YG_All.Nb, which keeps them within the range that type_Of asserts. Without
// guides the answer is false.
template <class Test> static bool any_Guide(Test test) {
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (test(i)) return true;
    return false;
}
u8 is_Machine_With_New_Bars() { return Mc.DEZ_Type > MODEL_PELV_1; }
u8 is_Machine_With_Weaving_YG() { return any_Guide(is_YG_Weaving); }
u8 is_Machine_With_Popup_YG() {
    return any_Guide([](i32 i) { return YG[i].Type == GUIDE_POPUP || YG[i].Type == GUIDE_POPUP_CAM; });
}

// ---- The loaded program

static T_SampleYG* program() { return Sample.Data[Sample.Current].YG; }

// A guide and its cam guide knit as one.
static bool is_YG_Same_Knit_Mode(i32 guide, u32 mode) {
    // Linked below 1 means no partner and must not be used as an index. Either of the two having
    // the mode is enough, so the answer is the same whichever of the pair is asked.
    const i32 linked = YG[guide].Linked;
    return program()[guide].KnitMode == mode || (linked >= 1 && program()[linked].KnitMode == mode);
}
u8 is_YG_Plating_Knit(i32 guide) { return is_YG_Same_Knit_Mode(guide, 1); }
u8 is_YG_Weave_Knit(i32 guide) { return is_YG_Same_Knit_Mode(guide, 2); }
u8 is_Sample_With_Plating_YG() { return any_Guide(is_YG_Plating_Knit); }
u8 is_Sample_Weave_YG() { return any_Guide(is_YG_Weave_Knit); }

// ---- Names

static void check_Guide(i32 gf) { my_assert(gf > 0 && gf <= YG_All.Nb); }

u8 motor_is_came_model(i32 guide) {
    check_Guide(guide);
    return YG[guide].Name[0] == 'C';
}
// The flag from motor_is_came_model, 0 or 1, is added to the pointer to step over the "C"; atoi
// then stops at the side letter. "C3R" and "3R" both give 3.
i32 get_yg_name_id(i32 guide) { return std::atoi(YG[guide].Name + motor_is_came_model(guide)); }

i32 get_yg_model_to_motor(i32 number, i32 slot) {
    my_assert(number != 0);
    static constexpr char SIDES_QUILMO[] = "RLLRRLLR";
    const T_SampleData& data = Sample.Data[slot];
    const i32 n = std::abs(number);
    const bool right = n <= data.NbYG_Right;
    // Half of the machine's surplus on a side is added, rounded down. With 8 motors a side and a
    // program of 4 right and 4 left guides, number 1 gives 1 + (8 - 4) / 2 = 3, thus "3R"; number
    // 5 gives 5 - 4 + 2 = 3, thus "3L".
    i32 place = right ? n + (YG_All.Nb_Motor_R - data.NbYG_Right) / 2
                      : n - data.NbYG_Right + (YG_All.Nb_Motor_L - (data.NbYG - data.NbYG_Right)) / 2;
    if (!YG_All.With_Motor) { // solenoid guides are named after their rails, so count them
        const i32 guide = right ? place : YG_All.Nb_R + place;
        // A program with other guide counts can lead to a place outside the machine, hence the
        // range test before the number is used as an index.
        return guide >= 1 && guide <= YG_All.Nb ? guide : 0;
    }
    char side = right ? 'R' : 'L';
    // On this model the first eight numbers are not centred: the number itself is the place and
    // the table gives the side, so 2 becomes "2L". Higher numbers keep the place calculated above.
    if (is_Model(MODEL_QUILMO) && n <= 8) {
        place = n;
        side = SIDES_QUILMO[n - 1];
    }
    char name[16];
    // The sign only adds the "C": where 1 means "3R", -1 means "C3R". The name has to match
    // exactly, so a cam number finds nothing while no guide bears that cam name.
    snprintf(name, sizeof name, "%s%i%c", number < 0 ? "C" : "", place, side);
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (strcmp(YG[i].Name, name) == 0) return i;
    return 0;
}

i32 machine_Guide(i32 number, i32 slot) {
    // Zero is sorted out here because get_yg_model_to_motor asserts on it; the limits ±YG_MAX
    // themselves are excluded too.
    return number > -YG_MAX && number < YG_MAX && number ? get_yg_model_to_motor(number, slot) : 0;
}

i32 get_motor_to_yg_model(i32 guide) {
    if (!YG_All.With_Motor) return guide;
    // Left guides count on after the right motors: with 8 of these, "3L" is 11 and "C3L" is -11.
    // The centring is not undone, so this is the counterpart of get_yg_model_to_motor for a
    // program with as many guides on each side as the machine.
    const i32 n = get_yg_name_id(guide),
              first = is_Model(MODEL_QUILMO) || YG[guide].Right ? 0 : YG_All.Nb_Motor_R;
    if (!n) return 0;
    return motor_is_came_model(guide) ? -(first + n) : first + n;
}

u8 convert_mot_or_yg_in_dir(i32 kind) {
    switch (kind) {
    case DIR_STOPS:
    case DIR_STOPS_TRAP_SPEED:
    case DIR_START:
    case DIR_ZONE:
    case DIR_MOVE:
    case DIR_MOVE_BY:
    case DIR_SYSTEM_OFFSET:
    case DIR_SYNC_DISTANCE:
    case DIR_SYNC_STOPS:
    case DIR_SYNC_ZONE:
    case DIR_RELEASE:
    case DIR_TO_TRAP:
    case DIR_FROM_TRAP:
    case DIR_MOTOR_TO_TRAP:
    case DIR_MOTOR_TO_TRAP_2:
    case DIR_MOTOR_FROM_TRAP:
    case DIR_MOTOR_FROM_TRAP_NOW:
    case DIR_TRAP_ACTION:
    case DIR_TENSION:
    case DIR_TENSION_RAMP:
    case DIR_YARN_REFERENCE:
    case DIR_YARN_LENGTH:
    case DIR_YARN_61: return 1;
    default: return 0;
    }
}

// A name that ends in L is looked for among the left guides; any other begins with the guide's number.
i32 get_YG_Index(const char* name) {
    const size_t length = strlen(name);
    if (!length || name[length - 1] != 'L') return std::atoi(name);
    // Left guides are stored behind the right ones, so the search can start there. Without a match
    // it ends one past the last guide, which callers must test before they use the result as an
    // index.
    i32 i = YG_All.Nb_R + 1;
    while (i <= YG_All.Nb && strncmp(YG[i].Name, name, 5) != 0) i++;
    return i;
}

// ---- After the operator has coupled or uncoupled a cam guide

static void set_Name(i32 guide, i32 number, bool cam) {
    snprintf(YG[guide].Name, sizeof YG[guide].Name, "%s%i%c", cam ? "C" : "", number,
             YG[guide].Right ? 'R' : 'L');
}

void rename_ygs(i32 guide, i32 cam) {
    if (!is_Machine_With_New_Bars()) return;
    // The type of `cam` tells coupling from uncoupling, so it must be changed before the call.
    // Coupling "3R" with "4R" as cam gives "3R" and "C3R", and a following "5R" becomes "4R".
    // Uncoupling gives "3R" and "4R" again and moves the next "4R" to "5R".
    const bool coupled = is_YG_type_cam(YG[cam].Type);
    // Both old names are read before set_Name overwrites them.
    const i32 number = std::min(get_yg_name_id(guide), get_yg_name_id(cam));
    // set_Name takes the side letter from Right, so this has to come first.
    YG[cam].Right = YG[guide].Right;
    set_Name(guide, coupled || guide < cam ? number : number + 1, false);
    set_Name(cam, coupled || cam < guide ? number : number + 1, coupled);
    // Numbers count within a side, so the shift stops at the first guide of the other one. A cam
    // guide further on keeps its "C".
    for (i32 i = std::max(guide, cam) + 1; i <= YG_All.Nb && YG[i].Right == YG[guide].Right; i++)
        set_Name(i, get_yg_name_id(i) + (coupled ? -1 : 1), motor_is_came_model(i));
}

// ---- Which guides take part in a generated program

u8 is_yg_front(i32 guide) {
    // The lower half of each side's numbers is in front: with 8 right and 8 left guides, 1 to 4
    // and 9 to 12. With an odd count the middle guide falls to the back.
    return guide <= (YG[guide].Right ? YG_All.Nb_R / 2 : YG_All.Nb_R + YG_All.Nb_L / 2);
}

u8 is_YG_Knit_OFF(i32 guide) {
    // Only the first YG_Off_Nb entries count; an empty list gives false.
    const i32 *begin = PressOn.YG_Off_List, *end = begin + PressOn.YG_Off_Nb;
    return std::find(begin, end, guide) != end;
}

u8 is_YG_able_to_knit(i32 guide) {
    // Must come before the type is read, as the number is used as an index.
    if (!is_Guide(guide)) return 0;
    const i32 type = YG[guide].Type;
    // A pop-up guide passes although a cam guide moves it; a weaving guide does not.
    return type != GUIDE_WEAVING && !is_YG_type_cam(type) && !is_YG_Knit_OFF(guide);
}

u8 is_YG_to_be_managed_by_adapt(i32 guide, i32 kind) {
    if (!is_Guide(guide) || is_YG_Knit_OFF(guide)) return 0;
    const auto& program = Sample.Data[Sample.Current].YG[guide];
    // `able` leaves out weaving guides, so kinds 0 to 2 never contain them; kinds 5 to 7 test only
    // `cam` and therefore do.
    const bool able = is_YG_able_to_knit(guide), cam = is_YG_type_cam(YG[guide].Type);
    const bool used = program.Used, second = program.Second;
    switch (kind) {
    case 0: return able && used && !second;
    case 1: return able && used && second;
    case 2: return able && used;
    case 5: return !cam && used;
    case 6: return !cam && used && second;
    case 7: return !cam && used && !second;
    default: return 1;
    }
}

u8 is_YG_to_be_introduced(i32 guide, i32 kind, u8 at_trap, const i16* positions) {
    if (!is_YG_to_be_managed_by_adapt(guide, kind)) return 0;
    // From here on `positions` is needed. Without motors, or with at_trap 0, belonging to the
    // group decides alone and the array is not touched.
    if (!YG_All.With_Motor || !at_trap) return 1;
    const T_End end = end_Of(side_Of(YG[guide]));
    return !is_Past(-end.Side, positions[guide], end.at(end.Pick));
}

// Removes the guide from a list. Returns the number of entries left.
template <class T, size_t N> static i32 remove_Guide(T (&list)[N], i32 nb, i32 guide) {
    // Limiting nb keeps a wrong count from running past the array. All entries with this guide go,
    // the others keep their order, and the freed tail is set to 0 so that no old number remains
    // there.
    T* end = std::remove(list, list + std::min(nb, static_cast<i32>(N)), static_cast<T>(guide));
    std::fill(end, list + N, T(0));
    return static_cast<i32>(end - list);
}

void clean_came_in_ygs_choices(i32 guide) {
    // The guide's type must already be the cam type when this is called; otherwise nothing
    // changes.
    if (!is_YG_type_cam(YG[guide].Type)) return;
    // The pair is enabled or disabled together, so the cam guide takes the state of the guide it
    // moves.
    YG[guide].Enabled = YG[YG[guide].Linked].Enabled;
    PressOn.YG_Off_Nb = remove_Guide(PressOn.YG_Off_List, PressOn.YG_Off_Nb, guide);
    PressOn.YG_Nb = remove_Guide(PressOn.YG_List, PressOn.YG_Nb, guide);
    const i32 left = remove_Guide(Adapt.Param.YGs, Adapt.Param.Nb_Systems, guide);
    Adapt.Param.Nb_Systems = static_cast<i16>(std::max(left, 1)); // another one stands in (usable_Adapt_YG)
    for (i32 i = 1; i <= 12; i++) {
        // No stop at the first hit, since several feeders may name the same guide.
        if (YF[i].YG != guide) continue;
        YF[i].YG = 0;
        YF[i].YarnNum = 1;
    }
}
