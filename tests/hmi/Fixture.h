#pragma once
// The machine's texts, and an operator who types the keys of a list.
#include "Files.h"
#include "common/Fixture.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/McState.h"
#include "screens/Typing.h"
#include <gtest/gtest.h>
#include <string>
#include <sys/stat.h>

// After the last key the machine is switched off, so that no page waits for ever.
inline u16 type_Key() {
    if (keys_Typed.empty()) {
        McState.Run = 0;
        return KEY_NONE;
    }
    const u16 key = keys_Typed.front();
    keys_Typed.pop_front();
    return key;
}
// Pages drop keys pressed before they opened, up to the first KEY_NONE.
inline void type_Keys(std::initializer_list<u16> keys) {
    keys_Typed.assign(1, KEY_NONE);
    keys_Typed.insert(keys_Typed.end(), keys);
    get_Keycode = type_Key;
    McState.Run = 1;
}

inline bool is_There(const char* path) {
    struct stat status;
    return stat(path, &status) == 0;
}

class Hmi : public testing::Test {
  protected:
    void SetUp() override {
        mkdir("/home/user/kelvarn/config", 0755);
        init_HMI_v0();
        ASSERT_EQ(open_TextFile(1), 0);
    }
};
