#pragma once
// The boards on the bus, as config.txt lists them. Without config.txt a board is created when it is first addressed. A
// board puts messages together, stores commands that wait for a place of the carriage, separately for each direction,
// and answers when a command has been executed.
#include "Bus.h"
#include <initializer_list>
#include <list>
#include <map>
#include <string>

struct Board {
    u8 AdFn = 0, BN = 0;
    std::string name;

    // Told at every start of the application. Before that a board takes any command.
    bool configured = false;
    u16 id_min = 0, id_max = 0;
    std::map<u8, u16> group_size;
    std::map<u16, u8> components; // number, group
    i32 ramps_announced = 0;
    std::map<u8, i32> ramps; // number, length

    u8 direction = 0;
    double turned_at = 0;       // mm
    std::list<BusMessage> next; // commands for the other direction
};

void boards_Read();
void boards_Frame(const MSG_CAN& frame);                                        // from the application
void board_Send(const Board& board, BusMessage m, i64 late = 0);                // of its own accord; us
void board_Error(const Board& board, i32 error, const std::vector<i32>& bytes); // reports an internal one
Board* board_Find(const std::string& name); // or by "AdFn.BN"; null = none
const std::list<Board>& boards_All();
// Identifies the board in the records of passes, and tags its commands that wait for the carriage (carriage_Await).
u16 board_Tag(const Board& board);

void board_Turn(Board& board, u8 direction);   // positions after the reversal count from here
void board_Cancel(Board& board, u8 direction); // empties the store of one direction

enum BoardError : i32 {
    ERROR_FUNCTION = 1,
    ERROR_COMPONENT = 2, // not declared to this board
    ERROR_RAMP = 3,      // not sent to this board
    ERROR_CONFIG = 4,    // contradicts what was announced, or something is missing
    ERROR_MOVE = 128,    // the motor does not arrive
};

// One command while it is executed.
struct Command {
    Board* board;
    BusMessage message;
    BusMessage reply; // data of a good answer, after the index
    i32 answers = 1;
    i64 late = 0;
    u16 id() const { return message.word(2); }
    i32 byte(i32 at) const { return at < message.len ? message.data[at] : 0; }
    void finish(i32 error = 0, bool always = false) const; // the answer, when one is asked for
};

// What an executed command gives: an error code, or
constexpr i32 DONE = 0, LATER = -1; // finish() is called when it is done

struct Function {
    u8 mt, number;
    u8 how = 0;                     // AT waits for a place, ID names a component, ANSWERS unasked
    i32 (*act)(Command&) = nullptr; // null: only answers
    i8 ramp = 0;                    // byte with a ramp number, 0 none
};
enum : u8 { AT = 1, ID = 2, ANSWERS = 4 };
const Function* find_Function(u8 mt, u8 number);
void yarn_Delivered(u16 id, i32 length); // by a feeder

// A fault that the panel has set: for one component, one board or all, for one function or all, for `times` commands
// (-1 = all). Without a code the command is ignored; with a code it fails; with `acts` it is executed, and its answer
// is lost, late or sent twice.
struct Fault {
    i32 component = -1;
    const Board* board = nullptr;
    i32 code = 0, times = -1, function = -1;
    i32 spared = 0; // commands that are still executed before
    bool acts = false;
    i32 answers = 0;
    i64 late = 0; // us
};
extern std::list<Fault>& faults;
