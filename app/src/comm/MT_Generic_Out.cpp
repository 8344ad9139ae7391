#include "comm/MT_Generic_Out.h"
#include "Log.h"
#include "comm/Download.h"
#include "config/GuideMotors.h"
#include "config/Vocabulary.h"
#include "records/CmdStruct.h"
#include "records/Machine.h"

// The board's own number of a logical ramp, 255 when it knows none.
static u8 board_Ramp(u8 Ramp) { return Ramp < NB_MOT_RAMPS ? MotRamps[Ramp] : 255; }

static T_CmdEntry* build_Move(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, i16 Target, u16 Vel,
                              u8 Ramp, u8 Mode) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | MOVE_MOTOR,
                     {W(ID_St), W(Pos), W(Target), W(Vel), B(board_Ramp(Ramp)), B(Mode)});
}

T_CmdEntry* cmd_setOut(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 State, u8 Advance) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function, {W(ID_St), W(Pos), B(State), B(Advance)});
}
T_CmdEntry* cmd_getOut(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, 0x41, {W(ID_St), W(Pos)});
}
T_CmdEntry* cmd_setOut_Analog(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Value) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | SET_ANALOG, {W(ID_St), W(Pos), W(Value)});
}
T_CmdEntry* cmd_getOut_Analog(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, 0x43, {W(ID_St), W(Pos)});
}
T_CmdEntry* cmd_setConf_MotNbRamps(i32 buffer, u64 Slaves, u8 Function, u8 Nb) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 4, {B(Nb)});
}
T_CmdEntry* cmd_setConf_MotRamp(i32 buffer, u64 Slaves, u8 Function, u8 BoardRamp, const u8* pBytes, i32 Nb) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 5, {B(BoardRamp)}, pBytes, Nb);
}
T_CmdEntry* cmd_getConf_MotRamp(i32 buffer, u64 Slaves, u8 Ramp) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, 0x46, {B(board_Ramp(Ramp))});
}
T_CmdEntry* cmd_EnableMot(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Value) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 7, {W(ID_St), W(Pos), B(Value)});
}
T_CmdEntry* cmd_setMot_EnableTorque(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 On) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 8, {W(ID_St), W(Pos), B(On != 0)});
}
static i32 set_Car_Speed_Current_Init(T_CmdEntry*) {
    Car_Speed.Current = Car_Speed.CarDecel_Vel;
    return 0;
}
T_CmdEntry* cmd_Init_Mot(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Dir) {
    T_CmdEntry* pCmd = build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 9, {W(ID_St), W(Pos), B(Dir)});
    if (ID_St == CAR_MOT) pCmd->pFn_AnsOK = set_Car_Speed_Current_Init;
    return pCmd;
}
T_CmdEntry* cmd_Init_Mot_Sync(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Sync, u16 Pos, u8 Dir) {
    T_CmdEntry* pCmd =
        build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 9, {W(ID_St), W(Pos), B(Dir), W(Sync)});
    if (ID_St == CAR_MOT) pCmd->pFn_AnsOK = set_Car_Speed_Current_Init;
    return pCmd;
}
T_CmdEntry* cmd_Init_Mot_Shifted(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Dir,
                                 i16 Target) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 13, {W(ID_St), W(Pos), B(Dir), W(Target)});
}
T_CmdEntry* cmd_Init_Mot_Shifted_Sync(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Sync, u16 Pos,
                                      u8 Dir, i16 Target) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 13,
                     {W(ID_St), W(Pos), B(Dir), W(Target), W(Sync)});
}
T_CmdEntry* cmd_getMot_Position(i32 buffer, u64 Slaves, u16 ID_St, u16 Pos) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, 0x4A, {W(ID_St), W(Pos)});
}
T_CmdEntry* cmd_setMot_Position(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, i16 Position) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 11, {W(ID_St), W(Position)});
}
T_CmdEntry* cmd_MoveMot(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, i16 Target, u16 Vel, u8 Ramp,
                        u8 Mode) {
    if (ID_St >= YG1_MOT && ID_St <= YG64_MOT) {
        const i32 gf = motor_Guide(ID_St);
        my_assert(gf != 0);
        return cmd_MoveMot_2(buffer, Slaves, Function, ID_St, Pos, Target, Vel, Ramp, Mode, gf);
    }
    return build_Move(buffer, Slaves, Function, ID_St, Pos, Target, Vel, Ramp, Mode);
}
T_CmdEntry* cmd_MoveMot_2(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, i16 Target, u16 Vel,
                          u8 Ramp, u8 Mode, i32 gf) {
    if (YG_All.New_Board_Soft == 1) {
        Target = static_cast<i16>(Mode == 0 ? ActCnt_2_YGStep(Target, gf) : ActCnt_2_YGStep_Rel(Target, gf));
        Mode = static_cast<u8>(Mode + 2);
    }
    return build_Move(buffer, Slaves, Function, ID_St, Pos, Target, Vel, Ramp, Mode);
}
T_CmdEntry* cmd_MoveMot_Sync(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Sync, u16 Pos, i16 Target,
                             u16 Vel, u8 Ramp, u8 Mode) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 12,
                     {W(ID_St), W(Pos), W(Target), W(Vel), B(board_Ramp(Ramp)), B(Mode), W(Sync)});
}
T_CmdEntry* cmd_StopMot(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Ramp) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | STOP_MOTOR,
                     {W(ID_St), W(Pos), B(board_Ramp(Ramp))});
}
T_CmdEntry* cmd_setMot_Vel(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Dir, u16 Vel,
                           u8 Ramp) {
    my_assert_Text(Dir == 0 || Dir == 1, "(Dir == (BYTE) 0) || (Dir == (BYTE) 1)");
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | SET_SPEED,
                     {W(ID_St), W(Pos), B(Dir), W(Vel), B(board_Ramp(Ramp))});
}
T_CmdEntry* cmd_MoveMot_ToIn(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Input, u8 Byte_1,
                             u8 Byte_2, u16 Value, u8 Ramp) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 16,
                     {W(ID_St), W(Pos), B(Input), B(Byte_1), B(Byte_2), W(Value), B(board_Ramp(Ramp))});
}
T_CmdEntry* cmd_MoveMot_ToAnalog(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u16 Input,
                                 u16 Value_1, u16 Value_2, u8 Byte, u16 Value_3, u8 Ramp) {
    return build_Cmd(
        buffer, Slaves, MT_GENERIC_OUT, Function | 17,
        {W(ID_St), W(Pos), B(Input), W(Value_1), W(Value_2), B(Byte), W(Value_3), B(board_Ramp(Ramp))});
}
T_CmdEntry* cmd_Mot_Autophasing(i32 buffer, u16 ID_St) {
    static constexpr u8 CAR_PARAMS[] = {0x80, 2,    0, 0x32, 0x80, 2,    0,    0x32, 0x80, 2, 0,
                                        0x32, 0x80, 2, 0,    0x32, 0x93, 0x88, 7,    0xD0, 0, 0};
    static constexpr u8 END[] = {0, 0};
    const bool car = ID_St == CAR_MOT;
    return build_Cmd(buffer, boards_of(ID_St), MT_GENERIC_OUT, 0x52, {W(ID_St), W(POS_NOW)},
                     car ? CAR_PARAMS : END, car ? sizeof CAR_PARAMS : sizeof END);
}
T_CmdEntry* cmd_Move_Mot_Sync_2(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, i16 Pos_Sync,
                                i16 Pos_End, i16 Pos_Store, i16 Offset, u8 Ramp, i32 gf) {
    const bool steps = YG_All.New_Board_Soft == 1;
    if (steps) Pos_Store = static_cast<i16>(ActCnt_2_YGStep(Pos_Store, gf));
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 19,
                     {W(ID_St), W(Pos), W(Pos_Sync), W(Pos_End), W(Pos_Store), W(Offset), B(Ramp), B(steps)});
}
T_CmdEntry* cmd_Move_Mot_Sync(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, i16 Pos_Sync,
                              i16 Pos_End, i16 Pos_Store, i16 Offset, u8 Ramp) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 19,
                     {W(ID_St), W(Pos), W(Pos_Sync), W(Pos_End), W(Pos_Store), W(Offset), B(Ramp)});
}
T_CmdEntry* cmd_saveMot_State(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, u16 Pos, u8 Save) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 20, {W(ID_St), W(Pos), B(Save)});
}
T_CmdEntry* cmd_Change_OffsetMot(i32 buffer, u64 Slaves, u8 Function, u16 ID_St, i16 Pos_1, i16 Pos_2,
                                 i16 Offset) {
    return build_Cmd(buffer, Slaves, MT_GENERIC_OUT, Function | 21,
                     {W(ID_St), W(Pos_1), W(Pos_2), W(Offset)});
}
