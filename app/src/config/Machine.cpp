/*
 * Loads and stores the machine's identity and file preferences through tables that pair an
 * attribute name with a variable and a default. Loading sets the defaults first and reads the file
 * over them, so a missing section leaves usable values. The file preferences come last, and
 * settings of older files are translated there into the present form.
 */
#include "config/Machine.h"
#include "Clock.h"
#include "Log.h"
#include "config/Settings.h"
#include "config/Statistics.h"
#include "config/Vocabulary.h"
#include "records/Alarms.h"
#include "records/McState.h"

namespace {
const T_Setting USER[] = {
    {"Num", &Mc.User.Num, 0},
    {"Name", &Mc.User.Name, "KELVARN"},
};
const T_Setting CONF[] = {
    {"McType", &Mc.McType, "QX", SET_READ_ONLY},
    {"SN", &Mc.SN, 0},
    {"Year", &Mc.Year, 2005},
    {"DEZ_Type", &Mc.DEZ_Type, MODEL_BASIC, SET_READ_ONLY},
    {"NbHeads", SET_BYTE, &Mc.NbHeads, 1, SET_READ_ONLY},
};
const T_Setting FILE_MANAGE[] = {
    {"Keep_DEZ_Files", &FileManage.Keep_DEZ_Files, 2},
    {"Keep_Path", SET_BOOL, &FileManage.Keep_Path, 0},
    {"Keep_MDP_Mode", &FileManage.Keep_MDP_Mode, 0},
    {"Keep_MDP_Len", &FileManage.Keep_MDP_Len, 0},
    {"Keep_MDP_Confirm", SET_BOOL, &FileManage.Keep_MDP_Confirm, 1},
};
constexpr u16 MDP_LEN_ALWAYS = 30, MDP_LEN_DEFAULT = 5; // older files have no mode: their length tells it
}

i32 init_Variables_Machine() {
    const time_t now = clock_Time();
    my_assert_Text(now != static_cast<time_t>(-1), "McState.Time_StartMc != (time_t) -1");
    McState.Time_StartMc = now;
    McState.StopAlarm_Deadline = 0;
    ErrState.Displayed = 0;
    ErrState.Displayed_Esc = 0;
    Cnt.ID_Cnt = SEL_COUNT_F;
    set_Defaults(USER);
    set_Defaults(CONF);

    ConfigLock lock(mutex_Config);
    my_assert(Config.Length >= 0);
    read_Settings({"Machine", "User"}, USER);
    read_Statistics();
    if (find_Path({"Machine", "Conf"}) == 0) {
        // The rename has to come before the read, which asks for the new name. replace_Attribute
        // puts the cursor back, so both work on the same start tag; without the old name nothing
        // changes.
        replace_Attribute(&Config, "ModelType", "DEZ_Type"); // older files have the old name
        read_Attributes(CONF);
    }
    read_StatFile();
    return init_Variables_FileManage();
}

i32 init_Variables_FileManage() {
    set_Defaults(FILE_MANAGE);
    ConfigCursor cursor;
    i32 status = find_Path({"Machine", "FileManage"});
    if (status) return status;
    read_Attributes(FILE_MANAGE);

    u16 mode = 0;
    // Read once more just for the status: a 0 in the variable could be the default as well as a
    // stored mode.
    status = read_AttributeContent_Word(&Config, "Keep_MDP_Mode", &mode);
    if (status) {
        // Length 0 gives CARRY_NEVER, 30 gives CARRY_ALWAYS, and another one, such as 8, gives
        // CARRY_BY_NAME and is kept.
        const u16 length = FileManage.Keep_MDP_Len;
        FileManage.Keep_MDP_Mode = length == 0                ? CARRY_NEVER
                                   : length == MDP_LEN_ALWAYS ? CARRY_ALWAYS
                                                              : CARRY_BY_NAME;
    }
    // The length counts only when carrying by name: the other modes clear it, and by name a 0
    // becomes 5, so mode and length cannot contradict each other.
    if (FileManage.Keep_MDP_Mode != CARRY_BY_NAME) {
        FileManage.Keep_MDP_Len = 0;
        FileManage.Keep_MDP_Confirm = 1;
    } else if (FileManage.Keep_MDP_Len == 0) {
        FileManage.Keep_MDP_Len = MDP_LEN_DEFAULT;
        FileManage.Keep_MDP_Confirm = 1;
    }
    return status;
}

i32 update_Variables_Machine() {
    ConfigCursor cursor;
    i32 Status = write_Settings({"Machine", "User"}, USER);
    my_assert(Status == 0);
    // write_Attributes takes no path, so the cursor must be placed on this markup just before it.
    Status = find_Path({"Machine", "Conf"});
    my_assert(Status == 0);
    write_Attributes(CONF);
    write_Settings({"Machine", "FileManage"}, FILE_MANAGE);
    return 0;
}

u32 is_Weaving_Machine() {
    return is_Model(MODEL_ROTKA_WEAVING, MODEL_ROTKAI_WEAVING, MODEL_MIRSA_WEAVING, MODEL_VELKOR_WEAVING);
}

u32 is_Mc_with_Came_Simple() {
    return is_Model(MODEL_BASIC, MODEL_HUX, MODEL_ROTKA, MODEL_ROTKA_WEAVING) || has_Wide_Carriage();
}

void set_Battery_With(u8 With) { McState.Battery_With = With; }
u8 get_Battery_With() { return McState.Battery_With; }
