#pragma once
// The boards on the bus, as config.txt lists them. Without one there, a board comes into being when it is
// first addressed.
#include "Bus.h"

void boards_Read();
void boards_Frame(const MSG_CAN& frame);
