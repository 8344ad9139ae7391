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
i32 init_Run_Knit();                                 // marks the run as knitting of the loaded program
void init_Incompatibility_Check();                   // before a program is tested
i32 Aff_Incompatibility_Config_DEZ(i32 load_result); // rows drawn
u16 hmi_Pieces_Manage();
u16 hmi_ModelInfo();
u16 ctrl_ModelParam(u8 type);
void MDParam_Update_Nb_Types();
i32 update_Variables_Knit(); // writes the loaded program's name into the configuration
