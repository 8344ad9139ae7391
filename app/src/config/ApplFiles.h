#pragma once
// Text files in "/var/kelvarn/config" that the application writes for the slave-board loader: "appl.conf"
// (the boards), "appl.protocols", "appl.todo" (software to install). The loader's own files: config/LoaderFiles.h.
// Application and loader never run at the same time. Main thread.
//
// Every exchange file of both programs begins with four lines, "#" in column 19:
//   4698              # File : /var/kelvarn/config/appl.conf
//   1766628721        # Creation date of the file (time_t) : 25.12.2025 02:12:01
//   1.0.0             # Version of the Application
//   0                 # File format
#include "Types.h"
#include <cstdio>

#define EXCHANGE_DIR "/var/kelvarn/config/"
constexpr u16 EXCHANGE_SIGNATURE = 4698;

inline FILE* A2lFile = nullptr; // the file that is open for writing
inline u16 A2l_L2a_Version = 0; // format number of the exchange files; only 0 exists

i32 create_ApplConf_File();      // 0, or -1 when it could not be written whole
i32 create_ApplProtocols_File(); // 0 or -1
i32 open_ApplTodo_File();        // 0 or -1
i32 add_Todo2File(u8 device, u8 AdFn, u8 AdFnBN, const char* package); // package name without ".tar.gz"
i32 close_A2l_File();
void remove_A2l_Files(); // removes an "appl.todo" that the loader has left behind
