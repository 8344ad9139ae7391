#pragma once
// The directives of a pass: records of a program file that say what the tags of a pass cannot. A record has a kind and
// four arguments, [0] to [3] below; an argument that is not named here is not read.
//
// Calc_Knit_Dir (exec/KnitDir.h) carries out those of each pass. Those of the first pass also describe the program when
// it is loaded (program/StartInfo.cpp). Programs that the machine writes get theirs with SetDir (program/PassCoding.h).
//
// Needles are those of the program; ranges include both ends. Knitting systems count from 1, in the order in which they
// meet the needles in the pass. Motorised guides move by themselves; solenoid guides are taken along by the carriage.
#include "Types.h"

// clang-format off
enum T_DirectiveKind : u16 {
    // ---- Yarn guides: [0] is the guide. "moment +" adds a T_DirectiveMoment to it. Speeds are T_DirectiveSpeed.
    DIR_STOPS = 1,             // stops at needle [1] after passes to the right, at [2] after passes to the left
    DIR_STOPS_TRAP_SPEED = 15, // the same, the carriage runs at the trap speed; [3] 30: forget the guide's place
    DIR_START = 10,            // goes to needle [1] (right guides) or [2] (left guides) before the pass
    DIR_ZONE = 23,             // knits from needle [1] to [2]
    DIR_MOVE = 24,             // moment + guide goes to needle [2], speed [3]
    DIR_MOVE_BY = 25,          // moment + guide goes [2] needles to the left, speed [3]
    DIR_SYSTEM_OFFSET = 37,    // runs [1] needles farther behind system [2], 0 = behind every system
    DIR_SYNC_DISTANCE = 35,    // 100 * system + guide: from needle [1] on, it runs [2] needles farther behind it than
                               // before; [3] 1: [2] needles nearer to it than at the start of the row
    DIR_SYNC_STOPS = 46,       // like DIR_STOPS, needles [2] and [3], for system [1] only; needs DIR_SYNC_ZONE
    DIR_SYNC_ZONE = 47,        // like DIR_ZONE, needles [2] to [3], for system [1] only
    DIR_RELEASE = 39,          // its cam guide swings every [1] rows while the guide is not used

    // Traps. On the way in, the trap cuts or holds the yarn: [1] is a T_TrapMovement (records/YarnGuides.h).
    DIR_TO_TRAP = 2,              // solenoid guide goes into its trap; [3] number of another trap, 0 = its own
    DIR_FROM_TRAP = 3,            // solenoid guide comes out; [1] and [2] as in DIR_STOPS
    DIR_MOTOR_TO_TRAP = 42,       // moment + motorised guide goes into its trap, speed [3]
    DIR_MOTOR_TO_TRAP_2 = 32,     // the same
    DIR_MOTOR_FROM_TRAP = 33,     // motorised guide comes out to needle [2], speed [3]; 100 + guide: a pass later
    DIR_MOTOR_FROM_TRAP_NOW = 43, // the same, always in this pass
    DIR_TRAP_ACTION = 8,          // its trap does [1], a T_TrapRequest (records/YarnDevices.h); [3] 0: selector 2

    // Yarn feeders: [0] is 1000 * yarn (0 or 1) + 100 * system + guide.
    DIR_TENSION = 49,        // tension [3] for [1] 0 standby, 1 work, 2 back; from needle [2] on, 0 = at once
    DIR_TENSION_RAMP = 50,   // the tension changes to [1] within [2] - 1 rows
    DIR_YARN_REFERENCE = 60, // the yarn that this pass takes is the new reference
    DIR_YARN_LENGTH = 62,    // the stitches are adjusted until this pass takes the length [2]

    // ---- Rows and fabric
    DIR_ROW = 11,            // row [0]; the fabric lies from needle [2] to [3], both 0 = the beds are empty
    DIR_ROW_INDEX = 45,      // counts a row in Work.Row_Index
    DIR_ARTICLE = 12,        // article [0], 1 or 2, lies from needle [1] to [2]
    DIR_LOADUP_RANGE = 13,   // the load-up works from needle [0] to [1], where this pass knits
    DIR_LOADUP_RECALC = 104, // the places of the load-up are calculated anew
    DIR_DYNAMIC_STITCH = 4,  // system [0] knits stitch size [3] from needle [2] on; [1] 1 front bed, 2 back bed
    DIR_STOP = 38,           // the carriage stops before this pass, if the operator uses the program's stops
    DIR_PANEL = 48,          // production over the network: panel [0] begins

    // ---- Devices
    DIR_SINKER = 14,     // sinker kind [1], 0 to 9, in system [0]
    DIR_CAMS = 40,       // cam codes of system [0]: front [1], back [2]
    DIR_CAMS_50 = 27,    // in a pass to the right, cam code 50 on the front bed in CmdStruct.S[1] and S[2]
    DIR_TAKEDOWN = 29,   // the upper take-down runs for [0] seconds at [1] tenths of its speed
    DIR_COMB_TORQUE = 6, // [0] 4: the comb pulls with [1]
    DIR_COMB_MOVE = 41,  // the comb goes over the needle bed ([0] 2), under it (3), or both (1)
    DIR_BLOW_CLEAN = 7,  // [0] 1: air blows from needle [1] to [2], also BOUND_OF_PASS; 2: cleaning is due
    DIR_RELAY_Z = 17,    // relay Z [0], 1 to 3, is on in this pass

    // ---- Read when the program is loaded, in its first pass only
    DIR_GUIDES_WAIT = 19, // guides wait outside needles [0] and [1]; [2] the panel's last rows: 1 jersey on the
                          // front bed, 2 on the back bed, 3 on both beds
    DIR_FIRST_ROW = 20,   // guide [0] is first used in row [1], at needle [2]
    DIR_LAST_ROW = 36,    // guide [0] is last used in row [1], at needle [3] (right guides) or [2] (left guides)
    DIR_GAP = 21,         // no fabric from needle [0] to [1]; [2] 1 = inside the panel, 0 = at its edge

    // ---- Written, but not read
    DIR_SELECTION = 51, // selection [2] is transferred
    DIR_YARN_61 = 61    // [0] is a guide
};
// clang-format on

// When a guide moves. A guide with a cam guide moves in steps: the next one begins when both have arrived.
enum T_DirectiveMoment : i32 {
    GO_BEFORE_PASS = 0,
    GO_AT_SYSTEM = 100, // 100 to 800: when system 1 to 8 passes needle [1]
    GO_AT_REVERSAL = 900,
    GO_AT_REVERSAL_STEPS = 1000, // 1000, 1100, 1200
    GO_BEFORE_PASS_STEPS = 2000, // 2000, 2100, 2200
    GO_NEXT_STEP = 100
};

// Speed of a move; 0 is speed 1, too. Up to 9 more let the guide go further on by so many half needles.
enum T_DirectiveSpeed : i32 { GUIDE_SPEED_1 = 10, GUIDE_SPEED_2 = 20, GUIDE_SPEED_3 = 30 };

constexpr i32 BOUND_OF_PASS = 10000; // in place of a needle: where the pass begins or ends
