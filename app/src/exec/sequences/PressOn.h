#pragma once
// Passes that cast a piece on and bring its yarns in; see Sequences.h for what they have in common.
#include "Types.h"
#include "records/Package.h"

void put_Right_First(); // sorts the press-on guides: right ones first, as the passes need them
void Create_PressOn();  // the whole program, when the operator starts a press-on
// use_positions: guides may stand over the bed; standalone: nothing was coded before; step_racking: the racking of
// the last pass goes back meanwhile.
void Interlock_Press_On(const T_PressOnParam& param, i32 first, i32 last, i32* parity, u8 use_positions,
                        i16* positions, u8 standalone, u8 step_racking);
// The same for an automatic start. -1 = the racking is not known. adapt: with the guides of transitions.
i32 AutoStart_PressOn(i32* parity, i16* positions, u8 finish_on_trap, i32 first, i32 last, u8 adapt);
i32 AutoStart_PressOn_End_jersey(i32* parity, i16* positions, u8 finish_on_trap, i32 first,
                                 i32 last); // a short one
void use_Adaptation_Guides(T_PressOnParam* param, i32 cycles);
// Brings in the guides of that kind (see is_YG_to_be_managed_by_adapt); each knits `count` times there and back.
// anywhere: they may stand over the bed. extra_left, extra_right: places beside the needles that are taken already.
u8 AutoStart_YGs_In(i32 count, i32 kind, u8 on_trap, i32* parity, u8 anywhere, i16* positions, u8 no_jersey,
                    i32 extra_left, i32 extra_right);
