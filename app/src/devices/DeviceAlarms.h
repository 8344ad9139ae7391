#pragma once
// Alarms of the devices on the alarm line (hmi/HMI_Alarm.h): each says which motor, guide or cam it is.
#include "Types.h"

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
void disp_Alarm_Sel_SC_v0(u64 slaves, u16 fault);
void disp_Alarm_Shock_v0();
void disp_Alarm_Appl_v0(u16 number);
void disp_Alarm_Car_OutOfBounds_v0();
void disp_Alarm_Datatag_v0();

// Slots. `slaves` = the boards concerned, `fault` = code of the board's answer.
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
inline void (*disp_Alarm_Sel_SC)(u64 slaves, u16 fault) = disp_Alarm_Sel_SC_v0;
inline void (*disp_Alarm_Shock)() = disp_Alarm_Shock_v0;
inline void (*disp_Alarm_Appl)(u16 number) = disp_Alarm_Appl_v0;
inline void (*disp_Alarm_Car_OutOfBounds)() = disp_Alarm_Car_OutOfBounds_v0;
inline void (*disp_Alarm_Datatag)() = disp_Alarm_Datatag_v0;
