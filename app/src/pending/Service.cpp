// Service and settings screens are not built yet: neutral answers, so that the rest can run.
#include "screens/service/Service.h"
#include "gui/Keycode.h"
#include "hmi/HMI_v0.h"

u16 ctrl_TimeStat_Modify(i32, i32) { return KEY_NONE; }
// The first page of a main menu: the others may lead back to it at once, it must wait for the operator.
static u16 wait_OtherPage() {
    clear_Menu();
    clear_AllFunctions();
    u16 key;
    do key = wait_Key();
    while (!is_IconKey(key) && key != KEY_ROOT && key != KEY_NONE);
    return key;
}
u16 hmi_Parametres(u8*) { return wait_OtherPage(); }
u16 hmi_Conf_Battery(u8*) { return KEY_ESC; }
u16 hmi_Conf_Components(u8*) { return KEY_ESC; }
u16 ctrl_Conf_Machine(u8*) { return KEY_ESC; }
u16 ctrl_Conf_NeedleBed(u8*) { return KEY_ESC; }
u16 ctrl_Conf_Carriage(u8*) { return KEY_ESC; }
u16 ctrl_Conf_System(u8*) { return KEY_ESC; }
u16 ctrl_Conf_Security(u8*) { return KEY_ESC; }
u16 ctrl_Const_Shock() { return KEY_ESC; }
u16 ctrl_Const_AirCheck(u8*) { return KEY_ESC; }
u16 ctrl_FileManage_Pref() { return KEY_ESC; }
