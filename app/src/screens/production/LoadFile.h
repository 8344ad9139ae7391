#pragma once
// Brings a file from a storage into the machine, and clears the work directory. Main thread.
#include "screens/production/Storage.h"

inline char ApplPath[128]{}; // working directory at the start of the process: where loading ends

constexpr u8 LOAD_PACKAGE = 0, LOAD_SLAVE_SW = 1, LOAD_PROGRAM = 2, LOAD_CONFIG = 3, LOAD_TEXTS = 4;

// name: FILE_NAME_SIZE bytes; in = the one to preselect, out = the one brought in. 1 done, 2 network
// production cannot be started, 0 otherwise. *key: what ended the menu or the browser without a choice.
i32 load_File(char* name, u8 kind, u8 icon_mode, u16* key);

void remove_Halves();         // incomplete files that a power cut has left: they would fill the storage
void ctrl_Clear_Production(); // cached production files that are not needed
u16 ctrl_Clear_AllDEZ();      // the page that removes all programs; KEY_ESC
