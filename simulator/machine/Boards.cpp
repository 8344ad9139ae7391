#include "Boards.h"
#include "Simulation.h"
#include <algorithm>
#include <cstring>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

static constexpr i64 ANSWER_TIME = 5 * MS;

struct Board {
    u8 AdFn, BN;
    u32 address() const { return static_cast<u32>(BN) << 9 | static_cast<u32>(AdFn) << 4; }
};
static auto& boards = *new std::vector<Board>;
static bool listed;     // config.txt named the boards
static u32 application; // its address, as destination

// ---- config.txt

static std::string attribute(const std::string& tag, const std::string& name) {
    for (size_t at = 0; (at = tag.find(name, at)) != std::string::npos; at += name.size()) {
        const size_t equals = tag.find_first_not_of(" \t\n", at + name.size());
        if (!std::isspace(static_cast<u8>(tag[at - 1])) || equals == std::string::npos || tag[equals] != '=')
            continue;
        const size_t from = tag.find('"', equals), to = tag.find('"', from + 1);
        if (to != std::string::npos) return tag.substr(from + 1, to - from - 1);
    }
    return "";
}

void boards_Read() {
    std::ifstream file("/home/user/save/config/config.txt");
    std::stringstream text;
    text << file.rdbuf();
    const std::string all = text.str();
    const size_t first = all.find("\n<Slaves"), last = all.find("</Slaves>", first);
    for (size_t at = first; first != std::string::npos && (at = all.find("<Def", at)) < last; ++at) {
        const std::string tag = all.substr(at, all.find('>', at) - at);
        const auto number = [&](const char* name) { return std::atoi(attribute(tag, name).c_str()); };
        if ((number("State") & 3) != 3 || attribute(tag, "Device") != "cana") continue;
        boards.push_back({static_cast<u8>(number("AdFn")), static_cast<u8>(number("AdFnBN"))});
    }
    listed = !boards.empty();
}

// ---- Messages

static void answer(const Board& board, const BusMessage& command, const u8* data, i32 len) {
    BusMessage reply;
    reply.address = application | board.address();
    reply.mt = command.mt;
    reply.function = 0x80 | (command.function & 0x3F);
    std::memcpy(reply.data, command.data, 2);
    std::memcpy(reply.data + 2, data, static_cast<size_t>(len));
    reply.len = 2 + len;
    sim_After(ANSWER_TIME, [reply] { bus_ToApplication(reply); });
}

static void receive(const Board& board, const BusMessage& command) {
    if (command.mt == 6 || !(command.function & 0x40)) return;
    const u8 zero[4] = {};
    answer(board, command, zero, command.mt == 1 || command.mt == 3 ? 2 : 0);
}

static void deliver(const BusMessage& message) {
    const u8 BN = message.address >> 19 & 31, AdFn = message.address >> 14 & 31;
    const auto addressed = [&](const Board& board) {
        return AdFn == 0 ? BN == 0 : board.AdFn == AdFn && (BN == 0 || board.BN == BN);
    };
    if (!listed && AdFn != 0 && std::none_of(boards.begin(), boards.end(), addressed))
        boards.push_back({AdFn, BN});
    for (const Board& board : boards)
        if (addressed(board)) receive(board, message);
}

void boards_Frame(const MSG_CAN& frame) {
    application = (frame.id >> 9 & 31) << 19 | (frame.id >> 4 & 31) << 14;
    BusMessage message;
    message.address = frame.id & 0xFFFFF0;
    message.mt = frame.id >> 24 & 31;
    message.function = frame.data[0];
    if (!(frame.id & 8)) {
        message.len = std::max(0, frame.len - 1);
        std::memcpy(message.data, frame.data + 1, static_cast<size_t>(message.len));
        deliver(message);
        return;
    }
    // Frames of other messages may come in between.
    static auto& parts = *new std::map<std::pair<u32, u8>, BusMessage>;
    const auto key = std::pair(frame.id & ~7u, frame.data[0]);
    if (frame.data[1] & 0x80) parts[key] = message;
    const auto part = parts.find(key);
    if (part == parts.end()) return;
    BusMessage& whole = part->second;
    const i32 nb = std::min<i32>(frame.len - 2, static_cast<i32>(sizeof whole.data) - whole.len);
    std::memcpy(whole.data + whole.len, frame.data + 2, static_cast<size_t>(nb));
    whole.len += nb;
    if (frame.data[1] != 0) return;
    message = whole;
    parts.erase(part);
    deliver(message);
}
