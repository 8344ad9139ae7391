#pragma once
// Sends one command to one component and waits for the result: for screens, initialisations, and the start and end of a
// run. Main or calculation thread, never while passes are under way.
//
// Status: 0 done; -1 to -255 the board's error code, negated; ANS_ERR_TIMEOUT (-491) no answer; -898 the component is
// not on exactly one board. Ramp, direction and mode as in MT_Generic_Out.h. Pointers for results may be null, unless a
// comment says otherwise.
#include "Messages.h"

i32 get_In_Static(u16 ID_St);        // 0 or 1, or a status
i32 get_In_Analog_Static(u16 ID_St); // 0 to 65535, or a status
i32 set_Out_Static(u16 ID_St, u8 State);
i32 set_Out_Analog_Static(u16 ID_St, i16 Value);
i32 set_Mot_EnableTorque_Static(u16 ID_St, u8 On);
i32 set_Mot_Vel_Static(u16 ID_St, u8 Dir, u16 Vel, u8 Ramp);
i32 Mot_Autophasing_Static(u16 ID_St); // finds the phase of a motor: before that it cannot turn

// Homing; pValue gets the 16-bit value of the board's answer (lost steps), 0 without a good answer.
i32 init_Mot_Static(u16 ID_St, u8 Dir, i16* pValue);
i32 init_Mot_Shifted_Static(u16 ID_St, u8 Dir, i16 Target, i16* pValue); // then to Target
// pValue gets the last two bytes of the answer: which of the two motors has found its home.
i32 init_Mot_Shifted_Sync_Static(u16 ID_St, u16 Sync, u8 Dir, i16 Target, i16* pValue);
// Tells the motor that it is at this position, and switches its torque on.
i32 init_Mot_Restore_Static(u16 ID_St, i16 Position);

// Moves. Those of the racking motor keep Racking.MotPos up to date.
i32 move_Mot_Static(u16 ID_St, i16 Target, i16 Vel, u8 Ramp, u8 Mode);
i32 move_Mot_Static_2(u16 ID_St, i16 Target, i16 Vel, u8 Ramp, u8 Mode, i32 gf); // of yarn guide gf
i32 move_Mot_Sync_Static(u16 ID_St, u16 Sync, i16 Target, i16 Vel, u8 Ramp, u8 Mode);
i32 get_Mot_Position_Static(u16 ID_St, i16* pPosition); // pPosition required

i32 resetErr_Internal_Static(u64 Slaves); // the boards forget their internal errors
i32 send_DisabledError(u16 ID_St);        // ends the watch of one input and forgets its handler

// Input handlers (Component[].Callback), run by the bus reader: a push button counts as a key press; an input reports
// once, then its handler is forgotten.
i32 manage_Buttons(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
i32 manage_DisabledError(u64 Slaves, u16 ID_St, u16 Value, T_MsgRecord* pMsg);
