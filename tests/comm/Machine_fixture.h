#pragma once
// The application with its configuration and its bus reader, on the simulated machine of the room, without
// screen: for tests of what goes over the bus.
#include "Clock.h"
#include "Log.h"
#include "Machine.h"
#include "comm/CanLink.h"
#include "comm/CmdBuffers.h"
#include "comm/DelayedActions.h"
#include "comm/MsgPools.h"
#include "config/Components.h"
#include "config/ConfigFile.h"
#include "config/Download.h"
#include "config/Machine.h"
#include "config/NeedleBed.h"
#include "core/BusTables.h"
#include "core/Start.h"
#include "exec/Selections.h"
#include "records/McState.h"
#include "records/Screen.h"
#include <gtest/gtest.h>

class OnTheBus : public testing::Test {
  protected:
    void SetUp() override {
        ErrorInit("/var/log/errors.log");
        // Alarms and comments are written down, and nobody draws them.
        for (char** text : {&Screen.tmpStr, &Screen.Menu.Msg.Text, &Screen.Prompt.Text, &Screen.Alarm.Format,
                            &Screen.Alarm.Text, &Screen.Comment.Text})
            *text = new char[2 * 240 + 1]();
        ASSERT_EQ(0, init_Variables());
        ASSERT_EQ(0, init_Config());
        ASSERT_EQ(0, init_Variables_Master());
        ASSERT_EQ(0, init_Variables_Slaves());
        init_Variables_Broadcasts();
        read_Settings();
        ASSERT_EQ(0, open_Can(CAN_A));
        update_DeviceFile();
    }
    virtual void read_Settings() {
        init_Variables_Machine();
        init_Variables_NeedleBed();
        init_Variables_Components();
    }
    void TearDown() override { close_Can(CAN_A); }
};
