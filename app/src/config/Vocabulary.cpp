/*
 * Holds the names and parameter lists that tie the texts of the configuration to numbers. The name
 * tables are expanded from shared lists, so a name's place in its list is its number, and the
 * lookups return that place. Two further tables, for subgroups and groups, begin each row with its
 * length. Changing the order of a list changes the numbers.
 */
#include "config/Vocabulary.h"
#include "Log.h"
#include "config/Components.h"
#include <cstring>

// Turns each entry of a list into a string. It is undefined further down because the parameter
// list needs a NAME with two arguments.
#define NAME(name) #name,
const char* const COMPONENTS_TABLE_Names[NB_COMPONENT_NAMES] = {COMPONENTS(NAME)};
// Too many names wouldn't compile, but too few would leave null pointers at the end of the table,
// which strcmp in find_Name must not meet.
static_assert(NB_COMPONENT_IDS == NB_COMPONENT_NAMES, "NB_COMPONENT_NAMES is their number");
const char* const COMP_SUB_GROUPS_TABLE_Names[NB_COMP_SUB_GROUPS_DEF] = {SUB_GROUPS(NAME)};
static_assert(SUBGROUP::YF == NB_COMP_SUB_GROUPS_DEF - 1);
const char* const MOT_RAMP_TABLE_Names[NB_MOT_RAMPS] = {MOT_RAMPS(NAME)};
const char* const MOT_RAMP_TYPE_TABLE_Names[NB_MOT_RAMP_TYPES] = {MOT_RAMP_TYPES(NAME)};
#undef NAME

// The same list is expanded once for the names and once for the kinds, so both tables keep the
// same order.
#define NAME(name, kind) #name,
#define KIND(name, kind) PARAM_##kind,
const char* const PARAM_COMP_TABLE_Names[NB_PARAM_COMP_DEF] = {COMP_PARAMS(NAME)};
const ParamKind PARAM_COMP_Kinds[NB_PARAM_COMP_DEF] = {COMP_PARAMS(KIND)};
static_assert(IDP::IDP_CurrMax == NB_PARAM_COMP_DEF - 1);
#undef NAME
#undef KIND

// Written by hand: the place is the number, and a missing name would leave a null pointer at the
// end.
const char* const PARAM_GEN_TABLE_Names[NB_PARAM_GEN_DEF] = {
    "Gauge",      "NbSystems",          "NbNeedles",     "MaxCount",    "FrontBoard",
    "ActCnt_Ref", "MagnetoSwitchCount", "Sel_Time_SpUp", "Sel_Time_Off"};

namespace {
using namespace IDP;
}
// One row per subgroup, in the order of SUBGROUP. The first number counts the parameters behind
// it, at most 16 in the 17 columns. The cells after them are 0, which needn't mean "no parameter",
// so only the count tells where a row ends.
const u32 ID_Param[NB_COMP_SUB_GROUPS_DEF][17] = {
    {1, Invert},
    {4, Invert, Num, Den, Offset},
    {5, Invert, Num, Den, Offset, Freq},
    {2, Invert, Time_ON},
    {5, Invert, Time_SpUp, Maint, Freq, Val_ON},
    {16, Invert, Num, Den, Offset, Vel_Num, Vel_Den, Vel_Offset, Ramp_Init, Vel_Init, ID_St_Init, Init_Cond,
     Ramp, Vel, TimeOut, ID_St_Cpt, MaxErrSync},
    {1, Invert},
    {5, Invert, Num, Den, Offset, Nb_Samples},
    {5, Invert, Num, Den, Offset, Nb_Samples},
    {4, Invert, Num, Den, Offset},
    {16, Invert, Num, Den, Offset, Vel_Num, Vel_Den, Vel_Offset, Ramp_Init, Vel_Init, ID_St_Init, Init_Cond,
     Ramp, Vel_StartStop, Vel, TimeOut, IDP_CurrMax},
    {2, Type, Model}};

// Rows have a leading count as in ID_Param. A subgroup must stand in one group only, since
// get_CompGroup_ID returns the first that contains it.
const u8 GroupComposition[NB_COMP_GROUPS_DEF][4] = {
    {3, SUBGROUP::OUT, SUBGROUP::OUT_BISTABLE, SUBGROUP::OUT_MONOSTABLE},
    {2, SUBGROUP::DAC, SUBGROUP::OUT_PWM},
    {2, SUBGROUP::MOT, SUBGROUP::MOT_STP},
    {1, SUBGROUP::IN},
    {3, SUBGROUP::ADC, SUBGROUP::IN_PWM, SUBGROUP::COUNTER},
    {1, SUBGROUP::YF}};

// clang-format off
const u16 MOT_List[NB_MOT_LIST] = {
    CAR_MOT, RACK_MOT, TKDW_UP_MOT, COMB_MOT_H1, YPICK_MOT_R_H1, YPICK_MOT_L_H1, STITCH_RL_MOT_S1_F,
    STITCH_LR_MOT_S1_F, STITCH_RL_MOT_S2_F, STITCH_LR_MOT_S2_F, STITCH_RL_MOT_S3_F, STITCH_LR_MOT_S3_F,
    STITCH_RL_MOT_S1_B, STITCH_LR_MOT_S1_B, STITCH_RL_MOT_S2_B, STITCH_LR_MOT_S2_B, STITCH_RL_MOT_S3_B,
    STITCH_LR_MOT_S3_B, YG1_MOT, YG2_MOT, YG3_MOT, YG4_MOT, YG5_MOT, YG6_MOT, YG7_MOT, YG8_MOT, YG9_MOT,
    YG10_MOT, YG11_MOT, YG12_MOT, YG13_MOT, YG14_MOT, YG15_MOT, YG16_MOT, YG17_MOT, YG18_MOT, YG19_MOT,
    YG20_MOT, YG21_MOT, YG22_MOT, YG23_MOT, YG24_MOT, YG25_MOT, YG26_MOT, YG27_MOT, YG28_MOT, YG29_MOT,
    YG30_MOT, YG31_MOT, YG32_MOT, YG33_MOT, YG34_MOT, YG35_MOT, YG36_MOT, YG37_MOT, YG38_MOT, YG39_MOT,
    YG40_MOT, YG41_MOT, YG42_MOT, YG43_MOT, YG44_MOT, YG45_MOT, YG46_MOT, YG47_MOT, YG48_MOT, YG49_MOT,
    YG50_MOT, YG51_MOT, YG52_MOT, YG53_MOT, YG54_MOT, YG55_MOT, YG56_MOT, YG57_MOT, YG58_MOT, YG59_MOT,
    YG60_MOT, YG61_MOT, YG62_MOT, YG63_MOT, YG64_MOT,
};
// clang-format on

namespace {
// Compares whole names, upper and lower case apart, and returns the first match or -1.
i32 find_Name(const char* Name, const char* const* Table, i32 Nb) {
    my_assert_Text(Name != nullptr, "pName != ((void *)0)");
    for (i32 i = 0; i < Nb; ++i)
        if (strcmp(Name, Table[i]) == 0) return i;
    return -1;
}
}

const char* get_Component_Name(i32 ID_St) {
    // A number out of range gives "?", so the result can be printed without a check.
    return ID_St >= 0 && ID_St < NB_COMPONENT_NAMES ? COMPONENTS_TABLE_Names[ID_St] : "?";
}
// Searches the first NbComponents names only.
i32 get_Component_ID(const char* Name) { return find_Name(Name, COMPONENTS_TABLE_Names, NbComponents); }
i32 get_CompSubGroup_ID(const char* Name) {
    return find_Name(Name, COMP_SUB_GROUPS_TABLE_Names, NB_COMP_SUB_GROUPS_DEF);
}
i32 get_Mot_Ramp_ID(const char* Name) { return find_Name(Name, MOT_RAMP_TABLE_Names, NB_MOT_RAMPS); }

i32 get_CompGroup_ID(const char* SubGroupName) {
    const i32 id = get_CompSubGroup_ID(SubGroupName);
    // An unknown name has id -1, which ends the loop before the first row. SUBGROUP::DAC isn't in
    // row 0 but stands in row 1, so the result is 1.
    for (i32 group = 0; id >= 0 && group < NB_COMP_GROUPS_DEF; ++group)
        for (i32 i = 1; i <= GroupComposition[group][0]; ++i)
            if (GroupComposition[group][i] == id) return group;
    return -1;
}

// Index counts from 0 and is moved past the leading count: for the row {2, Invert, Time_ON}, Index
// 1 gives Time_ON and the return value is 2. Neither argument is checked. Each row has at least
// one parameter, so a call with Index 0 can be used to learn the count.
i32 get_CompSubGroup_Param(u32* ID_P, u32 SubGroup, u32 Index) {
    *ID_P = ID_Param[SubGroup][Index + 1];
    return static_cast<i32>(ID_Param[SubGroup][0]);
}
