#pragma once
// Damages files at random, as a failing storage, a power cut or an attacker may do. Each damage follows from a number,
// which is printed first, so that it is known when the process crashes. To try more of them:
//     FUZZ_SEED=1000 FUZZ_RUNS=100000 simulator/enter --new build/asan/bin/test_screens --gtest_filter='Damaged*'
#include "Types.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <unistd.h>

inline std::string damage(std::string bytes, u32 number) {
    std::mt19937 random(number);
    const auto below = [&](size_t n) { return random() % (n ? n : 1); };
    const auto any_Place = [&] { // often at the head, where counts and sizes stand
        return below(below(2) ? bytes.size() : std::min<size_t>(bytes.size(), 32));
    };
    const auto change_Number = [&](bool text) { // to an unlikely value
        static const char DIGITS[] = "0123456789";
        static const char* const NUMBERS[] = {"99999999999", "-1", "-2147483648", "0", "32768"};
        static const char* const WORDS[] = {"\xFF\xFF", "\x7F\xFF", "\x80\x01", "\x01\x01"};
        const size_t first =
            text ? bytes.find_first_of(DIGITS, below(bytes.size())) : any_Place() & ~size_t{1};
        if (first == std::string::npos) return;
        if (text)
            bytes.replace(first, bytes.find_first_not_of(DIGITS, first) - first, NUMBERS[below(5)]);
        else
            bytes.replace(first, 2, WORDS[below(4)]);
    };
    if (below(2)) { // only this number is damaged
        change_Number(below(2));
        return bytes;
    }
    for (size_t n = 1 + below(4); n && !bytes.empty(); --n) {
        const size_t pos = any_Place(), length = 1 + below(below(2) ? 8 : 400);
        static const std::string BYTES("\"'<>/=\n \xFF\0\x80%[-9", 16);
        switch (below(7)) {
        case 0: bytes[pos] = static_cast<char>(random()); break;
        case 1: bytes[pos] = BYTES[below(BYTES.size())]; break;
        case 2: bytes.erase(pos, length); break;
        case 3: bytes.insert(pos, bytes.substr(below(bytes.size()), length)); break;
        case 4: bytes.insert(pos, std::string(length, BYTES[below(BYTES.size())])); break;
        case 5: change_Number(below(2)); break;
        default:
            if (below(10) == 0) bytes.resize(pos);
        }
    }
    return bytes;
}

// Calls `open` with `nb` damaged versions of a good file. Returns how many it accepted.
template <class Open> i32 open_Damaged(const std::string& good, i32 nb, Open open) {
    const char *runs = std::getenv("FUZZ_RUNS"), *seed = std::getenv("FUZZ_SEED");
    if (runs) nb = std::atoi(runs);
    i32 accepted = 0;
    for (i32 i = 0; i < nb; i++) {
        const u32 number = static_cast<u32>(seed ? std::atoi(seed) : 1) + static_cast<u32>(i);
        dprintf(2, "\r%u ", number);
        accepted += open(damage(good, number)) ? 1 : 0;
    }
    return accepted;
}
