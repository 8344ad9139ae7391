#pragma once
// Alarms of the devices on the alarm line (hmi/HMI_Alarm.h): each says which motor, guide or cam it is.
#include "Types.h"

// `slaves` = the boards concerned, `fault` = code of the board's answer.
void build_Alarm_SystCams(u64 slaves, u16 component);
void disp_Alarm_SystCams(u64 slaves, u16 component);
void disp_Alarm_Stitch_Init(u64 slaves, u16 component);
void disp_Alarm_Stitch(u16 component, u8 fault);
void disp_Alarm_LoadUp_Mot_Init(u64 slaves, u16 component);
void disp_Alarm_LoadUp_Mot(u16 component, u8 fault);
void disp_Alarm_Rack_Init();
void disp_Alarm_YarnGuides(u16 component, u8 fault);
void disp_Alarm_YG_OverCurrent(u16 component);
void disp_Alarm_YG_Sync(u16 component);
void disp_Alarm_YT_OverCurrent(u32 component);
void disp_Alarm_YT_Sync(u32 component);
void disp_Alarm_Sel_SC(u64 slaves, u16 fault);
void disp_Alarm_Shock();
void disp_Alarm_Appl(u16 number);
void disp_Alarm_Car_OutOfBounds();
void disp_Alarm_Datatag();
