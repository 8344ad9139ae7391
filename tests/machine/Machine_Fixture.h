#pragma once
// The whole machine without a screen: bus, reader, calculation thread, settings, on the simulated machine at
// twenty times the speed. The operator is a function that gives the next key.
#include "Clock.h"
#include "Log.h"
#include "Machine.h"
#include "comm/CanLink.h"
#include "config/ConfigFile.h"
#include "config/Vocabulary.h"
#include "core/Application.h"
#include "core/Binding.h"
#include "core/BusTables.h"
#include "core/Start.h"
#include "exec/BatteryRun.h"
#include "exec/Executer.h"
#include "hmi/HMI_v1.h"
#include "hmi/HMI_Run.h"
#include "hmi/Keycode.h"
#include "program/Load.h"
#include "records/Alarms.h"
#include "records/Bus.h"
#include "records/Knitting.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <string>

// Serves questions from other threads as the real key poll does, and says OK to everything.
inline u16 operator_Key = KEY_OK;
inline u16 poll_Operator() {
    serve_Questions();
    sleep_ms(10);
    return operator_Key;
}

class Machine : public testing::Test {
  protected:
    void SetUp() override {
        setenv("SIM_SPEED", speed, 1);
        ErrorInit("/home/user/save/log/appl.log");
        ASSERT_EQ(0, init_Variables());
        ASSERT_EQ(0, init_Config());
        ASSERT_EQ(0, init_Variables_Master());
        ASSERT_EQ(0, init_Variables_Slaves());
        init_Variables_Broadcasts();
        get_Keycode = poll_Operator;
        ASSERT_EQ(0, init_Config_Master());
        init_Threads();
        ASSERT_EQ(0, open_Can(CAN_A));
        update_DeviceFile();
        ASSERT_EQ(0, init_Config_Slaves());
        Cnt.Adjusted = 1;
    }
    void TearDown() override {
        if (HasFailure()) std::system("tail -n 30 /home/user/save/log/appl.log; tail -n 40 /var/log/bus.log");
        McState.Run = 0;
        pthread_join(thread_Calc, nullptr);
        close_Can(CAN_A);
    }
    const char* speed = "20";

    // The main thread meanwhile: questions are answered. False after that time.
    static bool wait(const std::function<bool()>& isSo, i64 seconds) {
        const i64 end = clock_ms() + seconds * 1000;
        while (!isSo()) {
            if (clock_ms() > end) return false;
            poll_Operator();
        }
        return true;
    }
    // MAN held, AUTO pressed for a second meanwhile: the carriage starts automatic running.
    static void press_Auto() {
        sim_Panel("press MAN");
        sleep_ms(300);
        sim_Panel("press AUTO");
        sleep_ms(1500);
        sim_Panel("release AUTO");
        sim_Panel("release MAN");
    }
    static std::string log() {
        std::ifstream file("/home/user/save/log/appl.log");
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static bool is_Idle() { return !is_Machine_Running(); }
};
