#pragma once
// The slave boards of the machine: section Slaves of "config.txt", one Def per board. Changes are made in memory;
// update_ConfigFile writes the file. Main thread.
//
//   <!--  input and output board -->
//   <Def Index="1" State="3" BoardMnemo="IO" CommentNum="730"       State: 1 in use + 2 started = active
//      Device="cana" TypeID="1"
//      AdPhys="01" AdPhysBN="0" AdFn="1" AdFnBN="0"                 its addresses on the bus
//      HwPcbNum="812" HwSerialNum="1"
//      SwMnemo="PZE_01" SwVersion="1" SwSubVer="0" SwComp="0"/>
//
// The last two entries are the touch screen and its keys.
#include "Types.h"
#include "config/ConfigFile.h"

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

// Walks the boards in the order of the file, whatever their State; holds the configuration's lock.
//
//   for (SlaveDefs def; def.next();)
//       read_AttributeContent_Int(&Config, "Index", &index);
class SlaveDefs {
  public:
    SlaveDefs();
    bool next(); // the cursor then stands in the start tag of the next Def
    // Why the walk ended: XML_RET_MARKUP_NOT_FOUND = after the last one; else the section is missing or
    // damaged.
    i32 status;

  private:
    ConfigCursor cursor;
    i32 pos;
};

// Circuit number of the board of that name, -1 when there is none. 707 and 812 are the two kinds of "IO"
// board.
i32 read_HwPcbNum(const char* BoardMnemo);

i32 update_SlaveState_ConfigFile(u32 Index, u8 State);
i32 update_SlaveInfo_ConfigFile(i32 SlavePos, const T_SlaveHwSwInfo* Info); // SlavePos: place in `Slave`

struct T_NewBoard {
    const char *Description, *BoardMnemo, *CommentNum, *Device, *TypeID;
    const char *AdPhys, *AdPhysBN, *AdFn, *AdFnBN;
    i32 HwPcbNum;
    const char *HwSerialNum, *SwMnemo, *SwVersion, *SwSubVer, *SwComp;
};
// Inserts a board with its counter and its input. -1 inserted (it takes effect after a restart), 1 a board of that
// name is there already, 0 refused: a run is on, or the file has no place for it.
i32 find_or_insert_board(T_RamFile* File, const T_NewBoard& Board, u32 ID_St_Counter, u32 ID_St_In);

i32 find_Slave(u8 device, u8 AdFn, u8 AdFnBN); // index in `Slave`; -1 = no board in use has this address
i32 get_DeviceIndex(const char* pName);        // of an interface: 1..7 by the beginning of the text, or -898
