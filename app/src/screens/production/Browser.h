#pragma once
// Full-screen lists in which the operator walks through the directories of a storage, never above the starting
// one. Main thread; one at a time.
#include "screens/production/Storage.h"

// context: FILES_... of screens/production/Storage.h. directory: DEVICE_PATH_SIZE bytes, name: ENTRY_NAME_SIZE
// bytes, both in and out. 1 when a file was chosen; *key receives the on-screen button that ended the browser.
i32 get_FileName(i32 context, u8 icon_mode, char* directory, char* name, u16* key);
i32 select_Directory(char* directory, u16* key); // 1 when a directory was chosen
