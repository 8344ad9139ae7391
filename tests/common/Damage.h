#pragma once
// Files as a failing storage, a power cut or an unkind hand may leave them. Each damage follows from its number; that of
// the last one is printed, so that it is known when the process ends in it. To try more of them:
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
    for (size_t n = 1 + below(4); n && !bytes.empty(); --n) {
        const size_t head = std::min<size_t>(bytes.size(), 64); // counts and sizes stand there
        const size_t pos = below(below(4) ? bytes.size() : head), length = 1 + below(below(2) ? 8 : 400);
        static const std::string BYTES("\"'<>/=\n \xFF\0\x80%[-9", 16);
        switch (below(8)) {
        case 0: bytes[pos] = static_cast<char>(random()); break;
        case 1: bytes[pos] = BYTES[below(BYTES.size())]; break;
        case 2: bytes.erase(pos, length); break;
        case 3: bytes.insert(pos, bytes.substr(below(bytes.size()), length)); break;
        case 4: bytes.insert(pos, std::string(length, BYTES[below(BYTES.size())])); break;
        case 5: { // a number that nobody expects
            const size_t digit = bytes.find_first_of("0123456789", pos);
            static const char* const NUMBERS[] = {"99999999999", "-1", "-2147483648", "0", "32768"};
            if (digit != std::string::npos) bytes.replace(digit, 1, NUMBERS[below(5)]);
            break;
        }
        case 6: // the same in a binary file
            bytes.replace(pos & ~size_t{1}, 2, below(2) ? "\xFF\xFF" : "\x7F\xFF");
            break;
        default:
            if (below(10) == 0) bytes.resize(pos);
        }
    }
    return bytes;
}

// Gives that many damages of a good file to `open`; how many of them it accepted.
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
