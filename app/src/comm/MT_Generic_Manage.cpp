#include "comm/MT_Generic_Manage.h"
#include "Log.h"

T_CmdEntry* cmd_setDir(i32 buffer, u64 Slaves, u8 Function, u16 Pos, u8 DirIndexMask) {
    my_assert_Text(DirIndexMask == 0 || DirIndexMask == 0x80,
                   "(DirIndexMask == (BYTE) 0) || (DirIndexMask == (BYTE) 0x80)");
    return build_Cmd(buffer, Slaves, MT_GENERIC_MANAGE, Function, {W(0), W(Pos), B(DirIndexMask >> 7)});
}
T_CmdEntry* cmd_getDir(i32 buffer, u64 Slaves) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_MANAGE, 0x41, {W(0), W(POS_NOW)});
}
T_CmdEntry* cmd_CancelCmdBuffer(i32 buffer, u64 Slaves, u8 Function, u8 DirIndexMask) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_MANAGE, Function | 2, {W(0), W(0), B(DirIndexMask > 7)});
}
