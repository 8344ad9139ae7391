/*
 * Decides pass by pass whether the blower is due and queues its command. Clean.NbPassTodo counts
 * down to the next periodic cleaning, and Clean.State follows from the handlers or from control by
 * hand, not from the calculation.
 */
#include "devices/Clean.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "hmi/HMI_Settings.h"
#include "records/Machine.h"

static const T_Setting CLEAN_CONST[] = {
    {"Enable", SET_BOOL, &Clean.Enable, 1},
    {"Nb", &Clean.Nb, 40},
};

i32 init_Variables_Clean() {
    set_Defaults(CLEAN_CONST);
    read_Settings({"Clean", "Const"}, CLEAN_CONST);
    return 0;
}

static i32 update_Variables_Clean() {
    write_Settings({"Clean", "Const"}, CLEAN_CONST, "Sample");
    return 0;
}

u8 Clean_is_On() { return Clean.State; }
void Clean_Init_NbPassTodo() { Clean.NbPassTodo = Clean.Nb; }
void Clean_Delay_Pass(i32 n) {
    // Acts only when the next count would reach 0: with n = 3 the 1 becomes 4, and the fourth pass
    // from now cleans.
    if (Clean.Enable && Clean.NbPassTodo == 1) Clean.NbPassTodo += n;
}

// A pass cleans when the count of passes is over, or when the program asks for it (a zone of kind 2).
void calc_Clean(T_CmdEntry** tail) {
    const T_CmdStruct& pass = calc_Pass();
    // Counts only while enabled. From 40, 39 passes go by and the 40th is due.
    bool due = Clean.Enable && --Clean.NbPassTodo == 0;
    for (i32 i = 0; i < pass.Elem_Nb; i++) due |= pass.Elem[i].Kind == 2;
    if (!due) return;
    // A cleaning the program asked for also starts the periodic count anew.
    Clean.NbPassTodo = Clean.Nb;
    // Clean.State isn't set here: the pass is only being calculated, and manage_Clean_On records
    // the state later.
    append_Out(tail, CLEAN, after_Reversal(cnt_per_Inch()), 1, manage_Clean_On);
}

i32 manage_Clean_On(T_CmdEntry*) {
    Clean.State = 1;
    return 0;
}
i32 manage_Clean_Off(T_CmdEntry*) {
    Clean.State = 0;
    return 0;
}
static i32 set_delayed_Clean_On(u32) {
    // Hands itself over as the action to repeat, so a command that can't be sent yet is tried
    // again.
    return delayed_Out(CLEAN, 1, Clean.idxDelayedAction, set_delayed_Clean_On, manage_Clean_On);
}
static i32 set_delayed_Clean_Off(u32) {
    return delayed_Out(CLEAN, 0, Clean.idxDelayedAction, set_delayed_Clean_Off, manage_Clean_Off);
}
i32 manage_Control_Clean(u8 state) {
    return manage_Control_Out(CLEAN, state, Clean.State, Clean.idxDelayedAction, set_delayed_Clean_On,
                              set_delayed_Clean_Off);
}

u16 ctrl_Const_Clean() {
    static T_SettingsPage page{MENU_CLEANING, update_Variables_Clean};
    return page.run({
        line_YesNo(TXT_PERIODIC_CLEANING, Clean.Enable),
        line_Value(TXT_CLEANING_PASSES, Clean.Nb, 1, 1000).shown(Clean.Enable),
    });
}
