/*
 * Plays the boards on the bus: frames from the application become messages, which the addressed
 * boards execute at once or at a place of the carriage. Control runs from boards_Frame through
 * deliver and receive to execute, where the fault list is consulted before the command's own
 * action. Answers return through Command::finish and board_Send after a delay. Commands for the
 * present direction wait with the carriage under the board's tag, those for the other direction in
 * Board::next until board_Turn places them.
 */
#include "Boards.h"
#include "Carriage.h"
#include "ConfigText.h"
#include "Devices.h"
#include "Guides.h"
#include "Inputs.h"
#include "Motors.h"
#include "Noticed.h"
#include "Passes.h"
#include "Simulation.h"
#include "Traps.h"
#include "comm/CanFraming.h"
#include "comm/Messages.h"
#include <algorithm>
#include <cstring>

static constexpr i64 ANSWER_TIME = 5 * MS;

// A list keeps its elements where they are as it grows, which the Board pointers in commands,
// faults and waiting actions rely on.
static auto& boards = *new std::list<Board>;
std::list<Fault>& faults = *new std::list<Fault>;
static bool listed;     // config.txt names the boards
static u32 application; // its address, as destination

const std::list<Board>& boards_All() { return boards; }

static Board& board_At(u8 AdFn, u8 BN) { // made when missing
    for (Board& board : boards)
        if (board.AdFn == AdFn && board.BN == BN) return board;
    Board& board = boards.emplace_back();
    board.AdFn = AdFn;
    board.BN = BN;
    board.name = std::to_string(AdFn) + "." + std::to_string(BN);
    return board;
}

void boards_Read() {
    inputs_Build();
    guides_Build();
    traps_Build();
    devices_Build();
    for (const std::string& tag : config_Tags("Slaves", "Def")) {
        const auto number = [&](const char* name) { return std::atoi(config_Text(tag, name).c_str()); };
        // Both low bits of State must be set, so 3 and 7 pass while 1 and 2 do not.
        if ((number("State") & 3) == 3 && config_Text(tag, "Device") == "cana")
            board_At(static_cast<u8>(number("AdFn")), static_cast<u8>(number("AdFnBN"))).name =
                config_Text(tag, "BoardMnemo");
    }
    // Once a board is listed, deliver() makes no more of them, and messages to unknown addresses
    // have no effect.
    listed = !boards.empty();
}

Board* board_Find(const std::string& name) {
    for (Board& board : boards)
        if (board.name == name || std::to_string(board.AdFn) + "." + std::to_string(board.BN) == name)
            return &board;
    return nullptr;
}

// ---- To the application

void board_Send(const Board& board, BusMessage message, i64 late) {
    // The board enters as sender, below the application's destination bits: BN 1 and AdFn 2 add
    // 0x200 and 0x20.
    message.address = application | static_cast<u32>(board.BN) << 9 | static_cast<u32>(board.AdFn) << 4;
    sim_After(ANSWER_TIME + late, [message] { bus_ToApplication(message); });
}

void board_Error(const Board& board, i32 error, const std::vector<i32>& bytes) {
    BusMessage message;
    message.mt = MT_ERRORS;
    message.function = 9;
    for (const i32 word : {0, error, 0}) message.put(word);
    for (const i32 byte : bytes) message.put_Byte(byte);
    board_Send(board, message);
}

void Command::finish(i32 error, bool always) const {
    if (!(message.function & ANSWER_WANTED) && !always) return;
    BusMessage answer;
    answer.mt = message.mt;
    // Bit 7 marks an answer and bit 6 an error: function 12 is answered with 0x8C, or with 0xCC
    // when it failed.
    answer.function = static_cast<u8>((error ? 0xC0 : 0x80) | (message.function & 0x3F));
    answer.put(message.word(0));
    if (error)
        answer.put_Byte(error);
    else
        for (i32 i = 0; i < reply.len; ++i) answer.put_Byte(reply.data[i]);
    // A fault can set `answers` to 0 for a lost answer or to 2 for a doubled one.
    for (i32 i = 0; i < answers; ++i) board_Send(*board, answer, late);
}

// ---- Execution

// Error answer to a command that names a component or ramp which the board was not configured with.
static i32 check(const Board& board, const Function& function, const BusMessage& message) {
    if (!board.configured) return 0;
    if ((function.how & ID) && !board.components.count(message.word(2))) return ERROR_COMPONENT;
    // A message too short to hold the ramp byte passes unchecked.
    if (function.ramp && message.len > function.ramp) {
        const u16 id = message.word(2);
        const bool own = (id >= LOAD_UP_MOT_SEC_0 && id <= LOAD_UP_MOT_INIT_1) ||
                         (id >= TRAP_R_ENC && id <= TRAP_MOT_L_IN); // those use their own ramp
        const u8 ramp = message.data[function.ramp];
        if (!board.ramps.count(ramp) && !own) return ERROR_RAMP;
    }
    return 0;
}

// `stored`: the board has kept the command until the carriage reached its place.
static void execute(Board& board, const Function& function, const BusMessage& message, bool stored = false) {
    Command command{&board, message, {}};
    // Without a named component the id is -1, so a fault set for one component cannot match.
    const i32 id = function.how & ID ? message.word(2) : -1;
    if (message.mt == MT_GENERIC_OUT && (function.number == 0 || function.number == 12))
        noticed_Order(command.id(), function.number ? message.value(6) : command.byte(6));
    // The first matching fault that spares no more commands decides alone; later ones are not
    // looked at.
    for (auto fault = faults.begin(); fault != faults.end(); ++fault) {
        if ((fault->component >= 0 && fault->component != id) || (fault->board && fault->board != &board) ||
            (fault->function >= 0 && fault->function != function.number))
            continue;
        // A spared command uses up one count here, but another fault further on may still catch
        // it.
        if (fault->spared > 0) {
            --fault->spared;
            continue;
        }
        // Copied because the next line may erase the entry. With `times` 1 the fault goes after
        // this command; with -1 it stays.
        const Fault now = *fault;
        if (fault->times > 0 && --fault->times == 0) faults.erase(fault);
        if (now.acts || (stored && !now.code)) { // a silent board still executes what it has stored
            command.answers = now.answers;
            command.late = now.late;
            break;
        }
        if (now.code && message.mt == MT_GENERIC_OUT && function.number == 19) motor_WatchFollow(command);
        if (now.code) command.finish(now.code, message.mt == MT_GENERIC_OUT && message.function == 12);
        return;
    }
    i32 result = check(board, function, message);
    if (result == DONE) result = function.act ? function.act(command) : DONE;
    // After LATER the action itself has to call finish(), or the application gets no answer.
    if (result != LATER) command.finish(result, function.how & ANSWERS);
}

// AdFn 2 with BN 1 gives 65. BN has to stay below 32, or two boards could share a tag.
u16 board_Tag(const Board& board) { return static_cast<u16>(board.AdFn << 5 | board.BN); }

// Executes a command for the present direction at its place of the carriage; at once when that is passed.
static void place(Board& board, const BusMessage& message) {
    // No null check is needed: receive() has already found this function before a command is
    // placed or stored.
    const Function& function = *find_Function(message.mt, message.function & 0x3F);
    const bool to_left = board.direction == 0;
    const u16 at = message.word(4);
    // A place after the reversal is counted in the direction of travel from turned_at, and x grows
    // to the left: 10 counts are added when moving left and subtracted when moving right. Other
    // places are signed counts on the carriage's own scale.
    const double x = (at & (POS_NOW | POS_REVERSAL)) == POS_REVERSAL
                         ? board.turned_at + (at - POS_REVERSAL) * mm_per_Count() * (to_left ? 1 : -1)
                         : x_of_Count(static_cast<i16>(at));
    carriage_Await(x, to_left, board_Tag(board),
                   [&board, &function, message] { execute(board, function, message, true); });
}

void board_Turn(Board& board, u8 direction) {
    // Taken even when the direction stays the same, so later places count from the latest
    // reversal.
    board.turned_at = carriage_X();
    if (direction == board.direction) return;
    board.direction = direction;
    // This must come before the stored commands are placed, since they wait under the same tag and
    // would be forgotten too.
    carriage_Forget(board_Tag(board)); // whatever the finished pass did not reach
    // Moved out first, because place() may execute a command at once and the store should be empty
    // by then.
    const auto commands = std::move(board.next);
    board.next.clear();
    for (const BusMessage& message : commands) place(board, message);
}

void board_Cancel(Board& board, u8 direction) {
    // Commands for the present direction already wait with the carriage; only those for the other
    // one are still in the store.
    if (direction == board.direction)
        carriage_Forget(board_Tag(board));
    else
        board.next.clear();
}

static void receive(Board& board, const BusMessage& message) {
    if (message.mt == MT_SELECTION) { // needles for a selector
        // The needle bits start at byte 6, so a shorter message would give assign() a range that
        // ends before it begins.
        if (message.len < 6) return;
        Sim_Selection selection{message.function, board_Tag(board), message.value(2), message.value(4), {}};
        selection.bits.assign(message.data + 6, message.data + message.len);
        passes_Selection(message.data[0] & 0x80, selection);
        return;
    }
    // With bit 7 set the application is answering a report, and the first word tells which one.
    if (message.function & 0x80) {
        report_Acknowledged(message.word(0));
        return;
    }
    const Function* function = find_Function(message.mt, message.function & 0x3F);
    if (!function) {
        Command{&board, message, {}}.finish(ERROR_FUNCTION);
        return;
    }
    const u16 at = message.word(4);
    // The direction bit is compared as it stands, so Board::direction has to be 0 or 0x80, not 0
    // or 1.
    if (!(function->how & AT) || at == POS_NOW)
        execute(board, *function, message);
    else if ((message.data[0] & 0x80) == board.direction)
        place(board, message);
    else
        board.next.push_back(message);
}

// ---- From the application

static void deliver(const BusMessage& message) {
    const u8 BN = message.address >> 19 & 31, AdFn = message.address >> 14 & 31;
    const auto addressed = [&](const Board& board) {
        // Zero is a wildcard: BN 0 reaches every board with that AdFn, and both zero reach all
        // boards.
        return AdFn == 0 ? BN == 0 : board.AdFn == AdFn && (BN == 0 || board.BN == BN);
    };
    if (!listed && AdFn != 0 && std::none_of(boards.begin(), boards.end(), addressed)) board_At(AdFn, BN);
    for (Board& board : boards)
        if (addressed(board)) receive(board, message);
}

void boards_Frame(const MSG_CAN& frame) {
    // The sender's number moves from bits 4 to 13 up to bits 14 to 23, where a destination stands,
    // so that answers go back to it.
    application = (frame.id >> 9 & 31) << 19 | (frame.id >> 4 & 31) << 14;
    BusMessage message;
    message.address = frame.id & 0xFFFFF0;
    message.mt = frame.id >> 24 & 31;
    message.function = frame.data[0];
    if (!(frame.id & CAN_ID_CHAINED)) {
        message.len = std::max(0, frame.len - 1);
        std::memcpy(message.data, frame.data + 1, static_cast<size_t>(message.len));
        deliver(message);
        return;
    }
    // Frames of other messages may come in between.
    static auto& parts = *new std::map<std::pair<u32, u8>, BusMessage>;
    // Identifier without its lowest three bits, plus function: each message under way collects in
    // a buffer of its own.
    const auto key = std::pair(frame.id & ~7u, frame.data[0]);
    // A first frame replaces whatever an unfinished message left under the same key.
    if (frame.data[1] & 0x80) parts[key] = message;
    const auto part = parts.find(key);
    // A continuation whose beginning was not received is dropped.
    if (part == parts.end()) return;
    BusMessage& whole = part->second;
    // Cut to the room left in the buffer. A frame shorter than its two leading bytes gives a
    // negative number, which counts as 0 below.
    const i32 nb = std::min<i32>(frame.len - 2, static_cast<i32>(sizeof whole.data) - whole.len);
    std::memcpy(whole.data + whole.len, frame.data + 2, static_cast<size_t>(std::max(0, nb)));
    whole.len += std::max(0, nb);
    // The second byte counts the frames still to come; 0 marks the last.
    if (frame.data[1] != 0) return;
    // `whole` refers into the map, so it is copied before its entry is erased.
    message = whole;
    parts.erase(part);
    deliver(message);
}
