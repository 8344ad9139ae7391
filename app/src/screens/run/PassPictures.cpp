/*
 * Draws what the current pass does: load-up motors between the systems, guides or a transfer for
 * each system, the racking with the corrections, and the carriage arrow. For motors and guides,
 * init functions take picture slots and place them, display functions change them for a pass, and
 * free functions give them back. A slot that was not obtained stays at -1 and is skipped when
 * drawing. Names and numbers are written straight onto the display beside the pictures, so old
 * text needs clearing of its own.
 */
#include "screens/run/PassPictures.h"
#include "config/Machine.h"
#include "gui/DFB_Theme.h"
#include "gui/utf8.h"
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Param.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Slots.h"
#include "hmi/Zones.h"
#include "program/Guides.h"
#include "program/MDP.h"
#include "program/Package.h"
#include "records/Fabric.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/YarnGuides.h"
#include "screens/run/HMI_Run.h"
#include <cstdlib>

static u16 at_X(i32 x) { return static_cast<u16>(Screen.Menu.Pos[0].X + x); }
static u16 at_Y(i32 y) { return static_cast<u16>(Screen.Menu.Pos[0].Y + y); }

// ---- Load-up motors: they stand between the systems. Places: 2 and 3 between system 1 and 2, front and
// back; 4 and 5 between system 2 and 3.

static i32* const LOADUP_SLOTS[6] = {
    nullptr, nullptr, &index_LoadUp_S12_F, &index_LoadUp_S12_B, &index_LoadUp_S23_F, &index_LoadUp_S23_B};

// 0 motor not in use, 1 in use, 2 the pass moves it, else unknown
static T_PackRect picture_of_LoadUp(u8 state) {
    // States 0, 1 and 2 take the strips at 833, 850 and 867; a higher state, such as 255, takes
    // the one at 816.
    return {1045, static_cast<u16>(state <= 2 ? 833 + 17 * state : 816), 41, 17};
}

void init_Disp_LoadUp(i32 x, i32 y) {
    for (i32 i = 2; i < 6; i++) {
        i32* slot = LOADUP_SLOTS[i];
        *slot = -1;
        // Places 2 and 3 need a second system and 4 and 5 a third, since i / 2 is 1 or 2.
        if (i / 2 >= System.Nb || !take_Picture(slot)) continue;
        dfb_Image_set_clearMode(&Image[*slot], 0);
        move_Picture(*slot, x + (i < 4 ? 74 : 166), y + (i % 2 ? 50 : 174));
        set_Picture(*slot, picture_of_LoadUp(255));
        show_Picture(*slot, 1);
    }
}

static void disp_LoadUp_State(const u8* states, const char* const* texts) {
    for (i32 i = 2; i < 6; i++) {
        const i32 slot = *LOADUP_SLOTS[i];
        if (slot < 0) continue;
        change_Picture(slot, picture_of_LoadUp(states[i]));
        // Text offsets follow those of the pictures: 510 - 418 is the same 92 as 166 - 74, and 330
        // - 206 the same 124 as 174 - 50. Move both together.
        if (states[i] == 2 && texts[i])
            DFB_Align_Str_Center(current_ctx, at_X(i < 4 ? 418 : 510), at_Y(i % 2 ? 206 : 330), texts[i]);
    }
}

void disp_LoadUp_State_Traverse(const T_CmdSystem* systems) {
    if (!LoadUp.With_Motor || !LoadUp.Enable) return;
    u8 states[6] = {255, 255, 255, 255, 255, 255};
    const char* texts[6] = {};
    for (const T_LoadUpMot& motor : LoadUp.Mot) {
        if (!motor.With || motor.Type < 0 || motor.Type > 2) continue;
        // A front motor of type 1 gets place 2 and a back motor of type 2 place 5. Type 0 falls on
        // places 0 and 1, which are not drawn.
        const i32 i = 2 * motor.Type + (motor.Front ? 0 : 1);
        const char* text = systems[motor.Type].LoadUp_Name;
        // A disabled motor shows 0 even when the pass has a name for it; an empty name on an
        // enabled one means that this pass does not move it.
        states[i] = !motor.Enable ? 0 : *text ? 2 : 1;
        if (states[i] == 2) texts[i] = text;
    }
    disp_LoadUp_State(states, texts);
}

void free_Image_LoadUp() {
    for (i32 i = 2; i < 6; i++) free_Picture(LOADUP_SLOTS[i]);
}

// ---- Yarn guides of each system, or what it transfers

static i32 column_X(i32 system) { return 92 * system + 336; }

void init_disp_YGs_exe() {
    for (i32 s = 0; s < 3; s++) {
        index_Image_YG_exe[s] = -1;
        if (s < System.Nb && take_Picture(&index_Image_YG_exe[s]))
            move_Picture(index_Image_YG_exe[s], at_X(column_X(s)), at_Y(260));
    }
}

static bool picture_of_YG_exe(i32 guides, i32 transfer, T_PackRect* picture) {
    static constexpr u16 TRANSFERS[12][2] = {{0, 0},       {1334, 1255}, {1334, 1292}, {1334, 1329},
                                             {1454, 1255}, {1454, 1292}, {1454, 1292}, {1454, 1255},
                                             {1394, 1292}, {1394, 1255}, {1394, 1292}, {1394, 1255}};
    // Guides win over a transfer. Three or more share one picture, and without guides a code
    // outside 1 to 11 leaves nothing to show.
    if (guides > 0)
        *picture = {1400, static_cast<u16>(guides == 1 ? 160 : guides == 2 ? 197 : 234), 68, 37};
    else if (transfer > 0 && transfer < 12)
        *picture = {TRANSFERS[transfer][0], TRANSFERS[transfer][1], 68, 37};
    else
        return false;
    return true;
}

static void set_State_YG_exe(i32 slot, i32 guides, i32 transfer, i32 x, i32 y) {
    // Hidden first, and shown again only if a picture was chosen, so a system idle in this pass
    // loses its old picture.
    show_Picture(slot, 0);
    T_PackRect picture;
    const bool chosen = picture_of_YG_exe(guides & 0xFF, transfer, &picture);
    if (chosen) set_Picture(slot, picture);
    move_Picture(slot, x, y);
    if (chosen) show_Picture(slot, 1);
}

static void disp_text_knit_func(i32 transfer, i32 x, i32 y) {
    static constexpr u16 TEXTS[12] = {0,       0,       0,       0,       TXT_TR1, TXT_TR2,
                                      TXT_TR1, TXT_TR2, TXT_TR3, TXT_TR3, TXT_TR4, TXT_TR4};
    if (transfer < 0 || transfer >= 12 || !TEXTS[transfer]) return;
    char text[TEXT_SIZE];
    get_TextComment(TEXTS[transfer], text);
    DFB_Set_Default_Color();
    DFB_Align_Str_Right(current_ctx, static_cast<u16>(x), static_cast<u16>(y), text);
}

// The guide's own type decides first, then the weave and plating tests; line_of_feeder matters
// only when none of them gives a colour. The caller must have checked the guide number, which is
// used as an index here.
static void set_Guide_Color(i32 guide, bool line_of_feeder) {
    switch (YG[guide].Type) {
    case GUIDE_PLATING: return DFB_Set_Text_Color(0, 180, 0);
    case GUIDE_WEAVING:
    case GUIDE_WEAVE_KNIT: return DFB_Set_Text_Color(199, 127, 38);
    case GUIDE_POPUP_ALONE:
    case GUIDE_POPUP: return DFB_Set_Text_Color(0, 0, 255);
    default: break;
    }
    if (is_YG_Weave_Knit(guide))
        DFB_Set_Text_Color(199, 127, 38);
    else if (is_YG_Plating_Knit(guide))
        DFB_Set_Text_Color(0, 180, 0);
    else if (line_of_feeder)
        DFB_Set_Text_Color(10, 10, 10);
    else
        DFB_Set_Default_Color();
}

// get_ParamValue gives back a plain number unchanged, so a different result shows that the entry
// refers to a parameter. The result is the first yarn, 0 or 1, with such an entry.
i32 yf_first_mdp_in_pass(const T_Info_Panel& info, i32 guide) {
    for (i32 i = 0; i < 2; i++)
        if (get_ParamValue(static_cast<u16>(info.YF_Tension[guide][i])) != info.YF_Tension[guide][i])
            return i;
    return -1;
}
i32 yf_get_nb_mdp_in_pass(const T_Info_Panel& info, i32 guide) {
    i32 nb = 0;
    for (i32 value : info.YF_Tension[guide]) nb += get_ParamValue(static_cast<u16>(value)) != value;
    return nb;
}

// Name of a guide, and above it the tension of its feeder. n: first or second of the guides shown.
static void disp_text_YG(const T_Info_Panel& info, i32 system, i32 guide, i32 n, i32 guides) {
    if (guides <= 0 || guides > YG_All.Nb || guide < 1 || guide > YG_All.Nb) return;
    // The place is a share of the 68 wide picture: one guide stands at 34, two at 17 and 51, and
    // with more the single name at 21.
    const i32 sixteenths = guides == 1 ? 8 : guides == 2 ? (n == 1 ? 4 : 12) : 5;
    const u16 x = at_X(column_X(system) + 68 * sixteenths / 16);
    const i32 first = yf_first_mdp_in_pass(info, guide), tension = info.YF_Tension[guide][std::max(first, 0)];
    char text[24];
    i32 y = 260;
    if (tension > 0) {
        // Plain tensions are in tenths, 125 becoming 12.5; a reference shows the parameter's name.
        if (first < 0)
            snprintf(text, sizeof text, "%02d.%01d", tension / 10, tension % 10);
        else
            build_ParamString_Name_Bis(static_cast<u16>(tension), text);
        DFB_Set_S_Context();
        set_Guide_Color(guide, true);
        DFB_Align_Str_Center(current_ctx, x, at_Y(259), text);
        y += 8;
    }
    DFB_Set_Default_Context();
    if (YG[guide].Enabled)
        set_Guide_Color(guide, false);
    else
        DFB_Set_Text_Color(255, 0, 0);
    DFB_Align_Str_Center(current_ctx, x, at_Y(y), YG[guide].Name);
    DFB_Set_Default_Color();
}

void disp_YGs_exe(const T_Info_Panel& info) {
    for (i32 s = 0; s < System.Nb; s++) {
        if (index_Image_YG_exe[s] < 0) continue;
        const T_CmdSystem& system = info.S[s];
        const i32 guides = system.YG_Nb, transfer = info.Report[s];
        i32 g1 = system.YG_List[0].YG, g2 = system.YG_List[1].YG;
        // On a weaving machine in a step of kind 2, a weaving guide listed first changes place
        // with the second, so the other one is drawn first.
        if (is_Weaving_Machine() && info.Step_Kind == 2 && guides > 1 && g1 >= 1 && g1 <= YG_All.Nb &&
            YG[g1].Type == GUIDE_WEAVING)
            std::swap(g1, g2);
        const u16 text_X = at_X(column_X(s) + 20);
        DFB_Clear_Txt_Zone(text_X, at_Y(269), 4, 1);
        set_State_YG_exe(index_Image_YG_exe[s], guides, transfer, at_X(column_X(s)), at_Y(260));
        disp_text_knit_func(transfer, text_X, at_Y(269));
        if (guides > 0) disp_text_YG(info, s, g1, 1, guides);
        if (guides == 2) disp_text_YG(info, s, g2, 2, guides);
    }
}

void free_disp_YGs_exe() {
    for (i32& slot : index_Image_YG_exe) free_Picture(&slot);
}

// ---- Racking and stitch corrections

void disp_Corrections(const T_Info_Panel& info) {
    if (info.Mode == RUN_STANDARD) return;
    char racking[TEXT_SIZE], stitch[TEXT_SIZE], param[20];
    const i32 correction = get_ParamValue(info.Racking_Corr);
    get_MDP_Param(info.Racking_Corr, param);
    get_TextComment(TXT_RACKING, racking);
    // A racking of 100 is shown as 1. A negative correction brings its own minus sign, so only the
    // other format adds a plus.
    utf8_append(racking, sizeof racking, correction < 0 ? " : %d (%s%d)" : " : %d (%s+%d)", info.Racking - 99,
                param, correction);

    const bool two_articles = is_Sample_MultiArticle(Sample.Current) != 0;
    get_TextComment(two_articles ? TXT_STITCH_CORRECTIONS : TXT_STITCH_CORRECTION, stitch);
    utf8_append(stitch, sizeof stitch, " : %+d", i32{Stitch.Offset_Stitch_Global});
    if (two_articles)
        utf8_append(stitch, sizeof stitch, " (%+d %+d)", i32{Stitch.Offset_L}, i32{Stitch.Offset_R});

    DFB_Set_Default_Context();
    u16 h = 0;
    DFB_String_Size(racking, nullptr, &h);
    // The box is sized from the font and keeps its lower edge at 462: h = 20 gives a height of 50
    // and a top of 412.
    const i32 height = 2 * h + 10;
    const u16 x = at_X(326), y = at_Y(462 - height);
    FillWindowThemeTo(primary, 327, static_cast<u16>(height), x, y, 4);
    DFB_Set_Default_Color();
    const auto put = [&](i32 line, const char* text) {
        u16 width = 0;
        const i32 mixed = DFB_String_Size2(current_ctx, text, &width, nullptr);
        DFB_PutStr(current_ctx, static_cast<u16>(x + 10), static_cast<u16>(y + 5 + line * h),
                   static_cast<u8>(mixed), text, -1);
    };
    put(0, racking);
    put(1, stitch);
}

// ---- Carriage

void show_carriage_dir(u8 direction) {
    static const struct {
        u8 Direction;
        i32* Slot;
    } arrows[] = {{1, &index_Image_CAR_RL},
                  {2, &index_Image_CAR_LR},
                  {9, &index_Image_CAR_RL_Empty},
                  {10, &index_Image_CAR_LR_Empty}};
    // With one arrow missing, none is changed. A direction outside the table hides all four.
    for (const auto& arrow : arrows)
        if (*arrow.Slot < 0) return;
    // Hiding comes first, so that it cannot wipe out the new arrow where the two overlap.
    for (const auto& arrow : arrows)
        if (arrow.Direction != direction) show_Picture(*arrow.Slot, 0);
    for (const auto& arrow : arrows)
        if (arrow.Direction == direction) show_Picture(*arrow.Slot, 1);
}
