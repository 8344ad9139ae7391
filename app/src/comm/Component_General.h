#pragma once
// Commands to one component that work both outside runs and during one. Outside, they wait for the board's answer and
// tell the operator when none comes. During a run they are sent at once and ask for no answer: the result is 0, or -1
// while the run is starting, when nothing can be sent. Main and calculation thread. Status, ramp, direction, mode:
// Component_Static.h.
#include "Types.h"
#include "comm/CmdBuffers.h"

i32 set_Out_General(u16 ID_St, u8 State);
i32 set_Dac_General(u16 ID_St, i16 Value); // an analog output
// failed: handler for a failure during a run; boards report that even when no answer was asked for.
i32 move_Mot_General(u16 ID_St, i16 Target, i16 Vel, u8 Ramp, u8 Mode, T_CmdHandler failed);
i32 set_Mot_Torque_General(u16 ID_St, u8 On);
i32 set_Mot_Vel_General(u16 ID_St, u8 Dir, u16 Vel, u8 Ramp);

// Sends the settings of the shock sensor to the carriage boards, front first; stops at the first that fails.
i32 set_Conf_Shock();

// Outside runs: tells all boards the direction of the carriage, 0 to the left, 0x80 to the right. 0 or ANS_ERR_TIMEOUT.
i32 set_Dir_Static(u8 DirIndexMask);
