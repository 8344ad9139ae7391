#include "screens/production/LastWork.h"
#include "Files.h"
#include "Log.h"
#include "config/Sample.h"
#include "config/Settings.h"
#include "devices/fabric/Comb.h"
#include "devices/knitting/Sinker.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/Questions.h"
#include "network/Network.h"
#include "program/Load.h"
#include "program/Order.h"
#include "program/Package.h"
#include "program/Save.h"
#include "records/Package.h"
#include "records/Params.h"
#include "records/Work.h"
#include "screens/production/LoadFile.h"
#include "screens/production/Production.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <unistd.h>

namespace {
constexpr const char* NETWORK_WORK = "NetControl";
constexpr i32 DEZ_BATCH = 2;

const T_Setting NAME[] = {{"Name", &Sample.Name, "", SET_DIRECT},
                          {"Left_Out", &Sample.Left_Out, "", SET_DIRECT}};
// Where two articles lie: the only setting of a program that its file does not have.
const T_Setting SHIFT[] = {{"Offset_Center", &Sample.Offset_Center, 0, SET_DIRECT}};

void reset_Work() {
    Sample.Current = 0;
    ModDefParams.DEZ_Pos = -1;
    ModDefParams.Param = nullptr;
    for (T_SampleData& data : Sample.Data) {
        data.Name[0] = 0;
        data.EndHeader_Pos = data.McParam_Pos = data.EndDEZ_Pos = -1;
        data.ModParam.DEZ_Pos = data.ModInfo.DEZ_Pos = data.Sel.DEZ_Pos = data.Seq.DEZ_Pos = -1;
        data.ModInfo.Text = nullptr;
        data.Seq.Pos = nullptr;
        data.Seq.Idle = nullptr;
    }
    Sample.Option = 0;
    Work.Time_Start = 0;
    reset_Counters();
    set_Defaults(NAME);
    set_Defaults(SAMPLE_SETTINGS);
}

void forget_Work() {
    Sample.Name[0] = 0;
    Sample.Data[Sample.Current].Name[0] = 0;
}

void start_NetworkProduction() {
    if (strcmp(Sample.Name, NETWORK_WORK) != 0 || NC_Enabled() != 1) return;
    NC_Enable_Production(1);
    if (NC_Check_Access() == 0 || NC_Load_Production(0) != 0 || NC_Load_Init_Panel() != 0) {
        NC_Enable_Production(0);
        forget_Work();
    }
}

// Kind of the last work's file; 0 = it cannot be opened, and is forgotten.
i32 check_LastWork() {
    if (!strchr(Sample.Name, '.') && strlen(Sample.Name) + 4 < sizeof Sample.Name)
        strcat(Sample.Name, ".pms");
    const bool inside = !strchr(Sample.Name, '/'); // a name with a path is not a program of the work folder
    const i32 kind = inside ? ctrl_DEZ_File(Sample.Name) : 0;
    if (kind >= 1) return kind;
    forget_Work(); // the file is kept: perhaps only the machine's configuration has changed
    NC_Set_Filename("", "");
    if (NC_Production_Enabled()) NC_Enable_Production(0);
    update_Variables_Knit();
    return 0;
}

// The machine may have been changed since the program was loaded.
bool fits_Machine() { return Comb_Check() && Sinker_Check() && YG_Type_Check(); }
}

i32 open_LastWork() {
    const i32 kind = check_LastWork();
    if (kind == 0) return 0;
    my_assert(DEZ.Length <= 0);
    my_assert_Text(DEZ.Data == nullptr, "DEZ.Data == ((void *)0)");
    const std::string file = Sample.Name;
    const i32 result = kind == DEZ_BATCH ? open_NewBatch() : open_Program(file.substr(0, file.rfind('.')));
    if (result || !fits_Machine()) {
        close_DEZ_File(0);
    } else {
        take_Order();
        choose_First_Panel();
    }
    set_YG_PlatingWeawed_Offset_Cste_YarnFeeding();
    if (NC_Production_Enabled()) Work.Pieces_ToDo = static_cast<i16>(NC_Get_Panel_Nb());
    NC_Set_Filename(Sample.Name, "");
    NC_Set_State(0);
    return result;
}

i32 init_Variables_Knit() {
    reset_Work();
    remove_Halves();
    // The power has failed, or the application has crashed, perhaps because of this program.
    if (ctrl_FilePresence(CRASH_MARKER) == 1) {
        read_Settings({"Sample"}, NAME);
        read_Settings({"Sample"}, SHIFT); // the others may be old, and a new program would take them over
        // Without a name the one noted earlier stays: that program was not loaded again yet.
        if (Sample.Name[0]) std::strcpy(Sample.Left_Out, Sample.Name);
        Sample.Name[0] = 0;
        update_Variables_Knit();
        return 0;
    }
    cp("/var/kelvarn/config/appl.conf", CRASH_MARKER);

    my_assert(Config.Length >= 0);
    read_Settings({"Sample"}, NAME);
    read_Settings({"Sample"}, SAMPLE_COUNTERS);
    Work.Pieces_ToDo = std::clamp<i32>(Work.Pieces_ToDo, 0, PIECES_MAX);
    read_Settings({"Sample"}, SAMPLE_SETTINGS);
    Sample.Current = 0;
    Package.Nb = 0;
    Package.Batch = 0;
    Package.Common_Pms = 0;
    start_NetworkProduction();
    unlink(PREVIEW_FILE);
    i32 result = 0;
    if (Sample.Name[0])
        result = open_LastWork();
    else
        Sample.Data[Sample.Current].Name[0] = 0;
    ctrl_Clear_Production();
    ctrl_Clear_BatchDir(0);
    return result;
}

u32 get_Cut_Val(u32 Num, i16* Start, i16* Length, i16 Start_Min, i16 Needle_Last) {
    char text[40];
    snprintf(text, sizeof text, "(N°%u) %i %i", Num, *Start, *Length);
    if (get_String_Value_FromHMI(TXT_CUT_ZONE, text, 10, 1, 0) != 1) return 0;
    i16 start = 0, length = 0;
    if (sscanf(text, "%hd %hd", &start, &length) != 2) return 0;
    if (start < 0 || start < Start_Min || length < 0 || start + length - 1 > Needle_Last) return 0;
    *Start = start;
    *Length = length;
    return 1;
}
