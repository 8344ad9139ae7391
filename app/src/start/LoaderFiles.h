#pragma once
// What the slave-board loader left for the application in "/var/kelvarn/config": "loader.versions",
// "loader.conf" (the boards found), "loader.todo" (boards changed or without software), "loader.errors"
// (boards in trouble). Main thread.
//
// Statuses: -892 no such file, -891 cannot be opened, -495 a line is missing or damaged, -496 format not
// known, -486 and -487 fault of the master board, -97 to -99 exit codes of the pages shown.
#include "Types.h"
#include <cstdio>

inline FILE* L2aFile = nullptr; // the one open for reading
inline u32 L2aDate = 0;         // creation time of the file opened last
inline u64 TimeoutMask = 0;     // boards that did not answer in time

// One board as the loader found it.
struct T_SlaveHwSwInfo {
    u8 Device, AdFn, AdFnBN;
    char HwName[17], HwPcbPrefix[6];
    u16 HwPcbNum;
    char HwPcbRev; // blank when the board gives none, "?" when the line was damaged
    u16 HwPcbSub;
    char HwText[31];
    u16 HwCompatIndex;
    u32 HwSerialNum;
    char HwItem10[9], HwItem11[13], HwItem12[9];
    char SwName[17], SwMnemo[9];
    u16 SwVersion, SwSubVer, SwComp;
    char SwItem6[13], SwItem7[6];
    u16 SwItem8, SwItem9, SwItem10;
    char LdName[17], LdItem1[6];
    u16 LdItem2, LdItem3, LdItem4, LdItem5, LdItem6, LdItem7, LdItem8;
};

i32 open_L2aFile(const char* path);
i32 init_A2l_L2a_Version(); // 0, -486, -495, -496; a missing file ends the process
// version: size bytes
i32 read_Loader_Version(char* version, size_t size, u16* format_min, u16* format_max);
i32 read_Conf_FromL2aFile(T_SlaveHwSwInfo** boards); // their number; the caller frees the array with free()
i32 read_Todo_FromL2aFile();
i32 read_Errors_FromL2aFile();
i32 get_SlavesMask_FromL2aFile(u64* mask);
i32 get_SlaveIndex_FromL2aString(const char* line);
i32 get_TimeoutStatus_FromL2aFile(u8 device, u8 AdFn, u8 AdFnBN); // 1 listed as timed out, 0 not
