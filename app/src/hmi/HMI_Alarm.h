#pragma once
// The alarm line: an alarm text with what it concerns (board, motor, guide, place), shown, logged and told to
// the network. One formatter for each kind of alarm, called through its slot from any thread.
//
// Whoever appends details of his own holds `mutex_Display` from the first call to the last:
//
//     DisplayLock lock(mutex_Display);
//     build_AlarmString(117);
//     append_AlarmString(" : %s", name);
//     disp_AlarmText();
#include "Types.h"

void build_AlarmString_v0(i32 alarm); // fills `Screen.Alarm.Text`, shows nothing
void append_AlarmString(const char* format, ...) __attribute__((format(printf, 1, 2)));
void disp_AlarmText(); // shows and logs `Screen.Alarm.Text`

void disp_Alarm_v0(i32 alarm);
void clear_Alarm_v0();
void disp_Alarm_Generic_v0(u16 error, u64 slaves);
void disp_Alarm_Internal_v0(u16 error, u64 slaves);
void disp_Alarm_Component_v0(u16 component);
void disp_Alarm_Timeout_v0(u64 slaves);
void build_Alarm_SystCams_v0(u64 slaves, u16 component);
void disp_Alarm_SystCams_v0(u64 slaves, u16 component);
void disp_Alarm_Stitch_Init_v0(u64 slaves, u16 component);
void disp_Alarm_Stitch_v0(u16 component, u8 fault);
void disp_Alarm_LoadUp_Mot_Init_v0(u64 slaves, u16 component);
void disp_Alarm_LoadUp_Mot_v0(u16 component, u8 fault);
void disp_Alarm_Rack_Init_v0();
void disp_Alarm_YG_Mot_v0(u16 component, u8 fault);
void disp_Alarm_YG_OverCurrent_v0(u16 component);
void disp_Alarm_YG_Sync_v0(u16 component);
void disp_Alarm_YT_OverCurrent_v0(u32 component);
void disp_Alarm_YT_Sync_v0(u32 component);
void disp_Alarm_FB_v0(i32 alarm, u64 slaves);
void disp_Alarm_Board_v0(i32 alarm, u64 slaves);
void disp_Alarm_Sel_SC_v0(u64 slaves, u16 fault);
void disp_Alarm_Shock_v0();
void disp_Alarm_Appl_v0(u16 number);
void disp_Alarm_Car_OutOfBounds_v0();
void disp_Alarm_Datatag_v0();

// Slots. `alarm` = alarm text number, `slaves` = the boards concerned, `fault` = code of the board's answer.
inline void (*build_AlarmString)(i32 alarm) = build_AlarmString_v0;
inline void (*disp_Alarm)(i32 alarm) = disp_Alarm_v0;
inline void (*clear_Alarm)() = clear_Alarm_v0;
inline void (*disp_Alarm_Generic)(u16 error, u64 slaves) = disp_Alarm_Generic_v0;
inline void (*disp_Alarm_Internal)(u16 error, u64 slaves) = disp_Alarm_Internal_v0;
inline void (*disp_Alarm_Component)(u16 component) = disp_Alarm_Component_v0;
inline void (*disp_Alarm_Timeout)(u64 slaves) = disp_Alarm_Timeout_v0;
inline void (*build_Alarm_SystCams)(u64 slaves, u16 component) = build_Alarm_SystCams_v0;
inline void (*disp_Alarm_SystCams)(u64 slaves, u16 component) = disp_Alarm_SystCams_v0;
inline void (*disp_Alarm_Stitch_Init)(u64 slaves, u16 component) = disp_Alarm_Stitch_Init_v0;
inline void (*disp_Alarm_Stitch)(u16 component, u8 fault) = disp_Alarm_Stitch_v0;
inline void (*disp_Alarm_LoadUp_Mot_Init)(u64 slaves, u16 component) = disp_Alarm_LoadUp_Mot_Init_v0;
inline void (*disp_Alarm_LoadUp_Mot)(u16 component, u8 fault) = disp_Alarm_LoadUp_Mot_v0;
inline void (*disp_Alarm_Rack_Init)() = disp_Alarm_Rack_Init_v0;
inline void (*disp_Alarm_YarnGuides)(u16 component, u8 fault) = disp_Alarm_YG_Mot_v0;
inline void (*disp_Alarm_YG_OverCurrent)(u16 component) = disp_Alarm_YG_OverCurrent_v0;
inline void (*disp_Alarm_YG_Sync)(u16 component) = disp_Alarm_YG_Sync_v0;
inline void (*disp_Alarm_YT_OverCurrent)(u32 component) = disp_Alarm_YT_OverCurrent_v0;
inline void (*disp_Alarm_YT_Sync)(u32 component) = disp_Alarm_YT_Sync_v0;
inline void (*disp_Alarm_FB)(i32 alarm, u64 slaves) = disp_Alarm_FB_v0;
inline void (*disp_Alarm_Board)(i32 alarm, u64 slaves) = disp_Alarm_Board_v0;
inline void (*disp_Alarm_Sel_SC)(u64 slaves, u16 fault) = disp_Alarm_Sel_SC_v0;
inline void (*disp_Alarm_Shock)() = disp_Alarm_Shock_v0;
inline void (*disp_Alarm_Appl)(u16 number) = disp_Alarm_Appl_v0;
inline void (*disp_Alarm_Car_OutOfBounds)() = disp_Alarm_Car_OutOfBounds_v0;
inline void (*disp_Alarm_Datatag)() = disp_Alarm_Datatag_v0;
