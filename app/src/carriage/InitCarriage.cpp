// Moves the carriage home, to its sensor CAR_INIT at the right. After a pass to the left it first runs on to the left,
// until its knitting systems have passed the yarn guides that they carry along.
#include "Log.h"
#include "carriage/Calibration.h"
#include "carriage/CarriageManage.h"
#include "carriage/ServiceMove.h"
#include "comm/CmdNow.h"
#include "comm/Component_Static.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "devices/fabric/LoadUp.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "program/Tracks.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/YarnGuides.h"
#include <algorithm>
#include <vector>

struct T_GuideMove {
    i32 Guide;
    i16 Target;
};

static i32 read_Guide(i32 guide, i16* pPosition) {
    const u16 motor = YG[guide].Mot.ID_St;
    return show_Status(get_Mot_Position_Static(motor, pPosition), motor);
}
static T_CmdEntry* cmd_Guide(i32 buffer, i32 guide, i32 target) {
    return cmd_Move(buffer, YG[guide].Mot.ID_St, static_cast<i16>(target), YG_All.Mot.Speed_1, YG_MOT_RAMP);
}

// A weaving guide between the centre of a system and its needle selection must be moved aside, to pTarget. False: the
// guide is in no such place.
static bool get_Target(i16 carriage, i16 guide, i16* pTarget) {
    const bool left = McState.DirMask == 0;
    for (i32 s = 0; s < System.Nb; s++) {
        const i32 selection = carriage - Selector[8 * s + (left ? 0 : 2)].SelCnt_Shift * Cnt.Per_Needle;
        const i32 centre = carriage - System.Centre[s] + (left ? 1 : -1) * System.Offset_0_Stitch;
        if (left ? guide < centre || guide > selection : guide < selection || guide > centre) continue;
        *pTarget = static_cast<i16>(selection + (left ? 1 : -1) * cnt_of_mm(15));
        return true;
    }
    return false;
}

// Puts the partner of each weaving guide over the bed at the distance that weaving needs, and lists the guides that
// must be moved aside.
static i32 find_Guides(i16 carriage, std::vector<T_GuideMove>* moves) {
    const i32 margin = cnt_per_Inch() / 2;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const i32 partner = YG[i].Linked;
        if (YG[i].Type != GUIDE_WEAVING || partner == 0) continue;
        i16 position, partner_Position, target;
        i32 status = read_Guide(i, &position);
        if (status == 0) status = read_Guide(partner, &partner_Position);
        if (status != 0) return status;
        if (position <= Cnt.Offset - margin || position > Cnt.Pos_Last + margin) continue;
        const i16 beside = static_cast<i16>(position + weaving_Counts(YG[i], WEAVING_ALONG));
        const u16 motor = YG[partner].Mot.ID_St;
        if (partner_Position != beside)
            status = show_Status(
                move_Mot_Static(motor, beside, static_cast<i16>(YG_All.Mot.Speed_1), YG_MOT_RAMP, 0), motor);
        if (status != 0) return status;
        if (get_Target(carriage, position, &target)) moves->push_back({i, target});
    }
    return 0;
}

static void chain_Guide(i32 buffer, T_Chain& chain, const T_GuideMove& move) {
    const i32 partner = YG[move.Guide].Linked;
    const T_YG& guide = YG[move.Guide];
    chain.add(cmd_Guide(buffer, move.Guide, move.Target));
    after(chain.add(cmd_Guide(buffer, partner, move.Target + weaving_Counts(guide, WEAVING_ALONG))),
          cmd_Guide(buffer, partner, move.Target + weaving_Counts(guide, WEAVING_KNITS)));
}

i32 ctrl_Init_Carriage() {
    const i32 level = get_In_Checked(CAR_INIT);
    if (level != 0) {
        note_Parked();
        return level < 0 ? level : raise_Feet(); // the run that follows needs them up
    }
    end_init();
    clear_Menu();
    tell(TXT_INIT_CARRIAGE);
    if (!Cnt.Adjusted) {
        for (i32 i : {0, 1})
            put_MenuLine(Screen.Menu.MidLine + 5 + i, 100,
                         comment_Text(i == 0 ? TXT_CARRIAGE_NOT_AT_START : TXT_COUNTER_NOT_ADJUSTED));
        return -1;
    }
    my_assert_Text(McState.DirMask != 255, "McState.DirMask != (BYTE) -1");
    const i32 encoder = get_In_Analog_Checked(CAR_ENC);
    if (encoder < 0) return encoder;
    const i16 position = static_cast<i16>(encoder);
    std::vector<T_GuideMove> guides;
    if (const i32 status = find_Guides(position, &guides); status != 0) return status;

    const bool left = McState.DirMask == 0;
    const i32 turn = std::min<i32>(position + System.Align[1] - System.Align[0], Cnt.Pos_Sel_End);
    const T_ServiceEnd end =
        run_ServiceMove({Car_Speed.Vel_Init, left ? delayed_Service_CarMvt : delayed_Home_CarMvt,
                         [&](i32 buffer, T_Chain& chain) {
                             for (const T_GuideMove& guide : guides) chain_Guide(buffer, chain, guide);
                             if (left) chain.add(cmd_Position(buffer, turn, begin_Home));
                         }});
    clear_Menu();
    if (end.Completed) {
        note_Parked();
        return end.Status;
    }
    tell(TXT_STOPPED_WITHOUT_RESULT);
    return -100;
}

u16 hmi_Init_Carriage() { return hmi_Init_Device(MENU_CARRIAGE, ctrl_Init_Carriage); }
