/*
 * Switches the screen to the touch layout, powers the machine and initialises its devices in a
 * fixed sequence. One status runs through init_Machine: the first failure makes the later device
 * steps fall away, and the operator confirms the alarm at the end. Device steps go through the
 * local helper run, which also writes their line on the screen. The order matters, because guides
 * with motors wait until the counter is adjusted, and unneeded drives are released last.
 */
#include "start/MachineStart.h"
#include "Files.h"
#include "Log.h"
#include "carriage/Alarms.h"
#include "carriage/BatteryRun.h"
#include "carriage/Calibration.h"
#include "carriage/CarriageRepos.h"
#include "carriage/PowerInputs.h"
#include "comm/Component_General.h"
#include "comm/Component_Static.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Vocabulary.h"
#include "devices/Buzzer.h"
#include "devices/Power.h"
#include "devices/fabric/LoadUp.h"
#include "devices/knitting/Sinker.h"
#include "devices/knitting/Stitch.h"
#include "devices/knitting/SystCams.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "gui/DFB_Theme.h"
#include "gui/Keycode.h"
#include "gui/sgr2dfb.h"
#include "hmi/HMI_Busy.h"
#include "hmi/Prompt.h"
#include "hmi/Zones.h"
#include "records/Bus.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/YarnGuides.h"
#include "screens/HMI_Icons.h"
#include "screens/service/HMI_Const.h"

// Warns when the size cannot be read, or when a tenth of the storage or 8000000 or less is free.
// With a total of 50000000, a free 6000000 is above the tenth but still warns; with 200000000,
// more than 20000000 must be free.
void check_CF_Full() {
    u64 total, available;
    if (FS_Size(WORK_DIR, &total, &available) != 0 || available <= total / 10 || available <= 8000000)
        get_Alarm_Confirmation(ALARM_STORAGE_FULL, TXT_PRESS_OK, ASK_OK);
}

// From the text layout of the start to the touch layout, which stays.
static void bind_TouchLayout() {
    init_HMI_From_Theme(TOUCH_THEME);
    disp_Function_Str_N = disp_Function_v1;
    disp_Function_Nb = disp_Function_Nb_v1;
    clear_Function = clear_Function_v1;
    clear_AllFunctions = clear_AllFunctions_v1;
    dfb_fn_enable = dfb_fn_enable_v1;
    get_touch_lines = get_touch_lines_v1;
    get_UserConfirmationFn = get_UserConfirmationFn_v1;
    // Set after init_HMI_From_Theme, so that these values hold whatever the theme brings.
    Theme.PromptPath = 0;
    Theme.ScreenFrame = 0;
    Theme.IconMode = 1;
    {
        // The lock covers just the clearing and is released before the drawing calls that follow.
        const std::lock_guard lock(mutex_Display);
        SGR_Clear();
    }
    Create_Main_Menu_icons();
    disp_Header();
    disp_ScreenFrame();
    init_Prompt();
}

static i32 switch_On(u16 component) {
    return show_Timeout(set_Out_Static(component, 1), boards_of(component));
}

// Fails both when no component has a mask and when the carriage input is missing, with the same
// alarm; NoComponents is set in the first case alone. The later steps need CAR_INIT to find the
// carriage.
static i32 check_Components() {
    bool any = false;
    for (const T_Component& component : Component) any = any || component.Mask;
    if (!any) McState.NoComponents = 1;
    if (any && component_exists(CAR_INIT)) return 0;
    disp_Alarm(ALARM_NO_COMPONENT);
    return -1;
}

static i32 find_Carriage() {
    i32 status = show_Timeout(get_In_Static(CAR_INIT), boards_of(CAR_INIT));
    end_init();
    if (status == 1) return 0;
    // An input of 0 means that the carriage has to be searched for, and the feet are raised before
    // it moves.
    if (status == 0) status = raise_Feet();
    if (status < 0) return status;
    drain_Keys();
    status = ctrl_Car_Reposition();
    // The first call may have ended at the other end of the bed.
    if (status == 0) status = ctrl_Car_Reposition();
    if (status == 0) clear_Alarm();
    // Repositioning reports success as 1, which becomes 0 here. Results 0 then 1 give 0; two
    // results of 0 give -1; a negative status passes through.
    return status == 1 ? 0 : status == 0 ? -1 : status;
}

static i32 init_TrapMotors() {
    const i32 status = init_YT_MOT();
    // The alarm names the boards of a side that has a motor but did not get initialised, so both
    // sides may be reported.
    if (status != 0 && is_YT_Mot_R() && !is_YT_Mot_R_Init()) disp_Alarm_Timeout(boards_of(TRAP_MOT_R_MVT));
    if (status != 0 && is_YT_Mot_L() && !is_YT_Mot_L_Init()) disp_Alarm_Timeout(boards_of(TRAP_MOT_L_MVT));
    return status;
}

// Motors that hold nothing before a run need no current.
static i32 release_Drives() {
    const struct {
        u16 component;
        i32 (*off)(u16 component);
    } drives[] = {
        {TKDW_UP_MOT, [](u16 id) { return set_Mot_EnableTorque_Static(id, 0); }},
        {RACK_MOT, [](u16 id) { return set_Mot_EnableTorque_Static(id, 0); }},
        {TKDW_LOW_MOT, [](u16 id) { return set_Out_Analog_Static(id, 0); }},
        {TKDW_LOW_VAL, [](u16 id) { return set_Out_Static(id, 0); }},
        {COMB_MOT_H1, [](u16 id) { return set_Out_Analog_Static(id, 0); }},
        {COMB_DIR_H1, [](u16 id) { return set_Out_Static(id, 0); }},
    };
    i32 status = 0;
    // Missing components are skipped, and the first failure stops the switching off and becomes
    // the result.
    for (const auto& drive : drives)
        if (status == 0 && component_exists(drive.component))
            status = show_Timeout(drive.off(drive.component), boards_of(drive.component));
    return status;
}

i32 init_Machine() {
    bind_TouchLayout();
    manage_Disp_Alarm_Init_All();

    i32 status = check_Components();
    if (status == 0) status = ctrl_Alim();
    const u64 all = Broadcast[CAN_A].Mask;
    if (status == 0) status = show_Timeout(send_DisabledError_All(all), all);
    if (status == 0) status = switch_On(STATE_LMP);
    if (status == 0) set_Buzzer_Off_Static();
    // The light is requested even after a failure, so it does not depend on status.
    McState.MainLight = McState.MainLight_Req = 1;
    manage_Control_MainLight(1);
    if (status == 0) status = set_Conf_Shock();
    if (status == 0) {
        status = switch_On(POWER_VAL);
        my_assert_Text(status == 0 || status == ANS_ERR_TIMEOUT,
                       "(Status == 0) || (Status == ANS_ERR_TIMEOUT)");
    }

    // Every device has a line on the screen; the first that fails ends the sequence.
    i32 line = 3;
    // Captures status and line by reference, so each step sees the result of the one before and
    // show_init can move the line on. A step that does not apply leaves no line on the screen.
    const auto run = [&](bool applies, i32 comment, auto step) {
        if (status != 0 || !applies) return;
        show_init(&line, comment);
        status = step();
        end_init();
    };
    const auto init_Guides = [] { return init_YarnGuides_All(3); };
    run(!YG_All.With_Motor, TXT_INIT_GUIDES, init_Guides);
    run(true, TXT_INIT_FEEDERS, [] {
        init_YarnFeeder(0, 1); // the machine knits without them
        return 0;
    });
    run(true, TXT_INIT_LOAD_UP, [] { return init_LoadUp_All(); });
    run(is_Sinker_active(), TXT_INIT_SINKERS, init_Sinker_Out_All);
    run(true, TXT_INIT_PICKERS, init_YarnPick_All);
    run(component_exists(CAR_INIT), TXT_INIT_CARRIAGE, find_Carriage);
    run(true, TXT_INIT_CAMS, init_SystCams_All);
    run(true, TXT_INIT_STITCH_MOTORS, [] { return init_Stitch_All(1, 0); });
    drain_Keys();
    run(true, TXT_ADJUST_COUNTER, [] { return ctrl_Adjust_Param_Car(0); });
    // The arguments are evaluated before run can check the status. Testing status == 0 here keeps
    // ctrl_Power() from being called after a failure.
    run((is_YT_Mot_R() || is_YT_Mot_L()) && status == 0 && ctrl_Power() == 1, TXT_INIT_TRAP_MOTORS,
        init_TrapMotors);
    // Guides with motors come this late because they require Cnt.Adjusted, which the carriage
    // steps above have to establish first. Those without motors were done at the beginning of the
    // sequence.
    run(!get_SavedPanel_State() && YG_All.With_Motor && Cnt.Adjusted && YG_All.Enable && status == 0 &&
            ctrl_Power() == 1,
        TXT_INIT_GUIDES, init_Guides);
    if (status == 0) status = release_Drives();

    // The failure ends here: it is confirmed by the operator and not passed to the caller.
    if (status != 0) confirm_Alarm();
    return 0;
}
