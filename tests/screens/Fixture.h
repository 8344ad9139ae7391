/*
 * Starts the application against a dummy display and turns a file path into the key presses that
 * walk the browser to it. SetUp opens configuration, screen and texts in turn, then puts
 * type_Patiently in place of the key reader. A test calls load(), which has choose() fill
 * keys_Typed before hmi_Load_Knit runs; keys still queued afterwards show that a question was not
 * asked.
 */
#pragma once
// The machine with its settings and programs, an invisible screen, and an operator who types the keys of a list.
#include "Files.h"
#include "config/ConfigFile.h"
#include "config/Markup.h"
#include "devices/Pictures.h"
#include "gui/DFB_Image.h"
#include "gui/Keycode.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Sample.h"
#include "records/Work.h"
#include "screens/Typing.h"
#include "screens/production/Production.h"
#include "start/BusTables.h"
#include "start/Start.h"
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <thread>

class Screens : public testing::Test {
  protected:
    void SetUp() override {
        // Must be set before init_Screen_DFB, because DirectFB reads its options from the
        // environment when it starts.
        setenv("DFBARGS", "system=dummy,no-debug,quiet", 1);
        ASSERT_EQ(0, init_Variables());
        ASSERT_EQ(0, init_Directories());
        ASSERT_EQ(0, init_Config());
        ASSERT_EQ(0, init_Variables_Master());
        init_Screen_DFB();
        init_HMI_v0();
        ASSERT_EQ(open_TextFile(1), 0);
        ASSERT_EQ(0, init_Config_Master());
        // Detached, since destroying a std::thread that is still joinable would terminate the
        // process.
        std::thread(disp_SignalProcessing).detach();
        get_Keycode = type_Patiently;
    }
    // Types the keys that choose a file of the internal storage, as "refused/gauge_14.dez", in the sorted lists.
    static void choose(const std::string& path, std::deque<u16> then) {
        keys_Typed = {'1'};
        std::string directory = WORK_DIR;
        for (size_t at = 0; at < path.size();) {
            // For "refused/gauge_14.dez" the first round ends at 7 and the second at 20, the full
            // length, as find then returns npos. An end before the length marks a directory.
            const size_t end = std::min(path.find('/', at), path.size());
            const std::string name = path.substr(at, end - at);
            std::set<std::pair<bool, std::string>> list; // directories first
            for (const auto& entry : std::filesystem::directory_iterator(directory))
                if (entry.path().filename().string()[0] != '.')
                    list.insert({!entry.is_directory(), entry.path().filename()});
            const bool is_directory = end < path.size();
            // The name must exist: for a missing one this is the size of the list.
            const auto place = std::distance(list.begin(), list.find({!is_directory, name}));
            keys_Typed.insert(keys_Typed.end(), static_cast<size_t>(place), KEY_DOWN);
            keys_Typed.push_back(KEY_ENTER);
            directory += name + "/";
            at = end + 1;
        }
        keys_Typed.insert(keys_Typed.end(), then.begin(), then.end());
    }
    static u16 load(const std::string& path, std::deque<u16> then = {}) {
        choose(path, std::move(then));
        return hmi_Load_Knit(nullptr);
    }
};
