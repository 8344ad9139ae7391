// Settings pages: shock sensor, air pressure, program files, operating times.
#include "Log.h"
#include "carriage/SecuritySettings.h"
#include "comm/CmdNow.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "config/Statistics.h"
#include "hmi/AccessCodes.h"
#include "hmi/HMI_Menu.h"
#include "hmi/HMI_Pages.h"
#include "hmi/HMI_Settings.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Racking.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "screens/service/Service.h"
#include <algorithm>

u16 ctrl_Const_Shock() {
    static T_SettingsPage page{MENU_SHOCK_SENSOR, update_Variables_Security};
    // Delay, type and thresholds are hidden while the sensor is off. The state is read when the
    // lines are built, so they appear once the page is built again.
    const bool on = Shock.Enable;
    const auto choose_Type = [] { Shock.Type = 0; }; // the only type; unset on a machine that had no sensor
    std::vector<T_PageLine> lines = {line_YesNo(TXT_SHOCK_SENSOR_IN_USE, Shock.Enable).changed(choose_Type),
                                     line_Value(TXT_DELAY, Shock.SelCnt_Delay, 0, 255).shown(on),
                                     line_Value(TXT_SENSOR_TYPE, Shock.Type, 0, 0).shown(on)};
    // The four thresholds share one text and are told apart by the number behind it, 1 to 4.
    for (i32 i = 0; i < 4; i++)
        lines.push_back(
            line_Value(TXT_THRESHOLD, Shock.Values[i], 0, 127).behind(std::to_string(i + 1)).shown(on));
    return page.run(lines);
}

// In a run the board begins or ends to watch the air pressure at once.
static void apply_Air() {
    LOG_USER(" Air Security : %s", McState.Sec_Air ? "Enable" : "Disable");
    if (component_exists(AIR_SEC) && is_Machine_Running())
        send_Now([](i32 buffer, T_Chain& chain) {
            // Sec_Air already holds the new choice here, so it decides between starting and ending
            // the watch.
            chain.add(McState.Sec_Air ? cmd_Watch(buffer, AIR_SEC, 1, 0) : cmd_Unwatch(buffer, AIR_SEC));
        });
}

u16 ctrl_Const_AirCheck(u8* restart) {
    static T_SettingsPage page{MENU_AIR_PRESSURE, update_Variables_Security};
    page.Restart = restart;
    // Locks the line only against switching on in a run when the input is unknown to the boards.
    // With the security already on, the last condition fails and it can still be switched off.
    const auto is_Unknown = [] { // the boards learn of this input at the next start
        return !component_exists(AIR_SEC) && is_Machine_Running() && !McState.Sec_Air;
    };
    return page.run({line_YesNo(TXT_AIR_SECURITY, McState.Sec_Air).locked(is_Unknown).changed(apply_Air)});
}

u16 ctrl_FileManage_Pref() {
    static T_SettingsPage page{MENU_PREFERENCES, update_Variables_Machine};
    const bool by_name = FileManage.Keep_MDP_Mode == CARRY_BY_NAME;
    T_PageLine keep =
        line_Choice(TXT_CARRY_OVER_VALUES, FileManage.Keep_MDP_Mode, {TXT_NO, TXT_YES, TXT_SAME_NAME})
            .any_answer()
            .changed([] {
                // The length follows the mode. Any mode other than CARRY_BY_NAME sets it to 0;
                // changing to that mode keeps a length already set, such as 12, and replaces 0 by
                // 5, because the line below accepts 1 to 29 only. Each change of the mode also
                // turns the confirmation on again.
                const u16 length = FileManage.Keep_MDP_Len;
                FileManage.Keep_MDP_Len = FileManage.Keep_MDP_Mode != CARRY_BY_NAME ? u16{0}
                                          : length                                  ? length
                                                                                    : u16{5};
                FileManage.Keep_MDP_Confirm = 1;
            });
    // While the racking correction is kept, choosing this line shows a message in place of the
    // choice. The 0 reports that nothing was changed.
    if (Racking.Racking_Machine_Correction)
        keep.edit([] {
            get_Confirmation(TXT_NOT_WHILE_RACKING_KEPT, ASK_OK);
            return 0;
        });
    return page.run({
        line_Choice(TXT_KEEP_PREVIOUS_PROGRAM, FileManage.Keep_DEZ_Files, {TXT_NO, TXT_YES, TXT_ASK}),
        line_YesNo(TXT_REMEMBER_FOLDER, FileManage.Keep_Path),
        keep,
        line_Value(TXT_CHARACTERS_TO_COMPARE, FileManage.Keep_MDP_Len, 1, 29).shown(by_name),
        line_YesNo(TXT_CONFIRM_CARRY_OVER, FileManage.Keep_MDP_Confirm).shown(by_name),
    });
}

// Takes both times in whole hours and works on copies, so the records stay as they are until the
// operator has confirmed. A refused password returns KEY_NONE before anything is shown.
u16 ctrl_TimeStat_Modify(i32 turned_on, i32 moved) {
    if (!ctrl_Conf_PassWord()) return KEY_NONE;
    clear_Comment();
    i32 on = turned_on, car = moved, entries = 0, choice = 0;
    const auto fill = [&] {
        Menu_set_Value_Int(1, TXT_TIME_SWITCHED_ON, on);
        Menu_set_Value_Int(2, TXT_TIME_CARRIAGE_RUN, car);
    };
    const auto edit = [&](i32 line) {
        // Corrections upwards are limited to 40 hours. With 500 hours on and 300 moved, the first
        // time accepts 300 to 540 and the second 0 to 340, or less if the first has been set below
        // 340.
        entries += line == 0
                       ? get_Int_Value_FromHMI(TXT_TIME_SWITCHED_ON, &on, moved, turned_on + 40)
                       : get_Int_Value_FromHMI(TXT_TIME_CARRIAGE_RUN, &car, 0, std::min(moved + 40, on));
        fill();
    };
    const u16 key = run_ListPage(0, &choice, 2, fill, {{KEY_F1, FN_EDIT, edit}});
    // Reset before both returns below, so that the unlocking does not outlast this page.
    Screen.Conf_Unlocked = 0;
    // Without an entry the question is skipped. Declining it leaves all records untouched.
    if (entries == 0 ||
        !get_Str_Confirmation(menu_Text(MENU_CARRIAGE_STATISTICS).c_str(), TXT_PRESS_OK, ASK_CHOICE))
        return key;
    // Only the difference is applied, which keeps the minutes and seconds that the whole hours do
    // not show. From 500 to 480 hours less_On is 20: Stat_TurnOn loses 72000 s and
    // Stat_Modif_TurnOn gains them, so their sum still tells the uncorrected time. An upward
    // correction gives a negative difference and works the other way round.
    const i32 less_On = turned_on - on, less_Car = moved - car;
    McState.Stat_TurnOn -= 3600 * less_On;
    McState.Stat_Modif_TurnOn += 3600 * less_On;
    McState.Stat_CarMove -= 3600 * less_Car;
    McState.Stat_Modif_CarMove += 3600 * less_Car;
    McState.Stat_Modif_Nb += 1;
    // The next greasing is set in carriage hours and moves along with them, so the remaining
    // interval stays the same: 10 hours less bring 350 down to 340. It stops at 0.
    Greasing.Next = std::max(Greasing.Next - less_Car, 0);
    update_Statistics_ConfigFile();
    return key;
}
