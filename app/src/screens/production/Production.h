#pragma once
// Screens of production: loading and saving programs, counters, parameters.
#include "Types.h"
#include <functional>
#include <string>

u16 hmi_Load_Knit(const char* production_file); // null or empty: the operator chooses
// Both open what ctrl_DEZ_File has tested. 0, or a failure: the caller closes it.
i32 open_Program(const std::string& name); // a single program of the work folder, without its extension
i32 open_NewBatch();                       // the batch that was unpacked
u16 hmi_Save_Knit();
// The operator chooses a USB key or a folder of the network share; `write` creates the file there and returns 0 or a
// failure, which is shown. An existing file of that name is replaced once the new one is complete. Returns the icon
// key that ended the choice, else KEY_ESC.
u16 save_on_Device(const char* folder_on_Share, const std::string& name,
                   const std::function<i32(const std::string& path)>& write);
i32 init_Run_Knit(); // marks the run as knitting of the loaded program
// What became of a program that was to be loaded.
enum LoadResult : i32 {
    LOAD_DONE = 1,
    LOAD_NO_PRODUCTION = 2, // the chooser could not start production over the network
    LOAD_MISMATCH = 0,      // made for another machine
    LOAD_OLD_MODEL = -1,
    LOAD_DAMAGED = -2,
    LOAD_COMB = -3, // comb, yarn guides or sinkers don't fit
    LOAD_GUIDES = -5,
    LOAD_SINKER = -8,
    LOAD_NEW_SOFTWARE = -6, // a warning: the program is installed, as with the next one
    LOAD_OLD_FORMAT = -7,
    LOAD_NOT_STORED = -500 // no room, or the storage can't be read or written
};
void init_Incompatibility_Check(); // before a program is tested
// Draws a table of what doesn't fit the machine. Returns the number of its rows.
i32 Aff_Incompatibility_Config_DEZ(i32 load_result);

u16 hmi_Pieces_Manage();
u16 hmi_ModelInfo();
u16 ctrl_ModelParam(u8 type);
void MDParam_Update_Nb_Types(); // counts the parameters of each type: ModDefParams.Nb_Type
i32 update_Variables_Knit();    // writes the loaded program's name into the configuration
