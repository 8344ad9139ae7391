// General settings of the yarn guides, and which of them work.
#include "config/GuideLists.h"
#include "devices/fabric/LoadUp.h"
#include "devices/yarn/YarnGuides.h"
#include "exec/sequences/PressSettings.h"
#include "exec/sequences/Sequences.h"
#include "hmi/HMI_Settings.h"
#include "hmi/Questions.h"
#include "program/ParkPos.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "screens/service/Service.h"
#include <algorithm>

static std::vector<i32> transition_Guides() {
    return {usable_Adapt_YG(0), usable_Adapt_YG(1), usable_Adapt_YG(2)};
}

// Removes guides from the sequences that the machine generates itself. transition: the guides that have knitted the
// transitions until now, 0 = none.
static i32 take_OutOfSequences(const std::vector<i32>& guides, const std::vector<i32>& transition) {
    u8 set[YG_MAX] = {};
    for (i32 guide : guides) set[guide] = 1;
    update_adapt_presson_ygs(
        set, std::any_of(transition.begin(), transition.end(), [&](i32 guide) { return set[guide] != 0; }));
    return 1;
}

static i32 switch_Off() {
    std::vector<i32> off(PressOn.YG_Off_List, PressOn.YG_Off_List + PressOn.YG_Off_Nb);
    if (!choose_Guides(TXT_GUIDES_SWITCHED_OFF, off, false)) return 0;
    const std::vector<i32> transition = transition_Guides();
    store_Guides(PressOn.YG_Off_List, PressOn.YG_Off_Nb, off);
    return take_OutOfSequences(off, transition);
}

static i32 take_OutOfService() {
    std::vector<i32> chosen;
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (!YG[i].Enabled) chosen.push_back(i);
    if (!choose_Guides(TXT_OUT_OF_SERVICE, chosen, false)) return 0;
    const std::vector<i32> transition = transition_Guides();
    const auto is_Chosen = [&](i32 guide) {
        return std::find(chosen.begin(), chosen.end(), guide) != chosen.end();
    };
    // Guides that may stand outside their traps: the other guide of the track, or the load-up, would meet them. Not by
    // pos_actcnt_YG: after a motor has failed, that tells where it was sent.
    u8 left[YG_MAX] = {};
    const auto enable = [&](i32 guide, u8 on) {
        T_YG& yg = YG[guide];
        left[guide] = yg.Enabled && !on && std::abs(yg.Pos_EndOfWork - yg.Mot.Pos) > Cnt.Per_Needle;
        yg.Enabled = on;
    };
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        if (is_YG_type_cam(YG[i].Type)) continue; // switched with the guide that it carries
        enable(i, !is_Chosen(i));
        if (is_YG_type_with_cam(YG[i].Type)) enable(YG[i].Linked, YG[i].Enabled);
    }
    disp_Unmanaged_YarnGuide(left, ASK_OK); // from now on they count as parked: the operator takes them there
    // The next run phases and initialises all guides again.
    YG_All.Mot_Init_Flags[0] = YG_All.Mot_Init_Flags[1] = 0;
    return take_OutOfSequences(chosen, transition);
}

u16 ctrl_Const_YarnGuides_General() {
    static T_SettingsPage page{MENU_GENERAL, write_All<update_Variables_YarnGuides, update_Variables_PressOn>,
                               CONSTANTS, while_Knitting};
    const i32 longest = is_Model(MODEL_PELV_2P) ? 70 : 40;
    std::string off;
    for (i32 i = 0; i < PressOn.YG_Off_Nb; i++) off += std::string(" ") + YG[PressOn.YG_Off_List[i]].Name;
    char disabled[TEXT_SIZE];
    Disabled_YG_Name_List(disabled, sizeof disabled);
    add_etc_at_string(disabled, 50, sizeof disabled);
    return page.run({
        line_YesNo(TXT_GUIDES_IN_USE, YG_All.Enable)
            .locked(is_Machine_Running), // the fabric would fall off the needles
        line_Value(TXT_FIRST_GUIDE_DISTANCE, YG_All.Selvedge_First, std::min(get_LoadUp_Foot(), 20), 20),
        line_Value(TXT_PARKED_GUIDE_DISTANCE, YG_All.Selvedge_Next, 1, 20),
        line_Value(TXT_YARN_LENGTHENING_MAX, YG_All.Lengthening, 1, longest)
            .param(longest)
            .asked(TXT_YARN_LENGTHENING),
        line_Text(TXT_GUIDES_SWITCHED_OFF, off).shown(YG_All.With_Motor).edit(switch_Off),
        line_Text(TXT_OUT_OF_SERVICE, disabled)
            .shown(YG_All.With_Motor)
            .edit(take_OutOfService)
            .locked(is_Machine_Running),
    });
}
