/*
 * Sets the global machine records to known values and empties command structure 0, so that a
 * device's calculation can run on it. The calculation gets &Tail and chains its commands behind
 * Head, an entry without a message of its own; sent() then walks the chain and decodes the
 * messages. Since the records are global, a test changes them after construction, and a new object
 * resets the pass of an older one.
 */
#pragma once
// An empty pass buffer for the calculation of one pass, on a machine with a single board, and the commands written
// into it.
#include "comm/CmdBuffers.h"
#include "comm/MsgPools.h"
#include "config/Components.h"
#include "config/ConfigFile.h"
#include "records/Bus.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/YarnGuides.h"
#include <string>
#include <vector>

struct T_TestPass {
    T_CmdEntry Head;
    T_CmdEntry* Tail = &Head;
    T_CmdStruct& Pass = CmdStruct[0];

    explicit T_TestPass(u8 direction = 0, T_Model model = MODEL_BASIC, i32 systems = 2) {
        Mc.DEZ_Type = model;
        System.Nb = systems;
        Cnt.Mantisse_NbBits = 4;
        Cnt.Per_Needle = 16;
        Cnt.Half_Needle = 8;
        Cnt.Offset = 1000;
        Cnt.Pos_First = 1016;
        // Mc.NbNeedles has to be set before construction to count here: 616 needles give 1000 +
        // 9856 = 10856.
        Cnt.Pos_Last = static_cast<u16>(1000 + 16 * Mc.NbNeedles);
        Cnt.Pos_Sel_End = static_cast<u16>(Cnt.Pos_Last + 2000);
        YG_All.Extend_R_Cnt = YG_All.Extend_L_Cnt = 900;
        NbComponents = NB_COMPONENT_NAMES;
        for (T_Component& component : Component) component.Mask = 1;
        static bool ready = false;
        // The buffers are global and serve all later objects, so they are set up once, before
        // free_CmdStruct() below.
        if (!ready) {
            open_ConfigFile(&Config, "/home/user/save/config/config.txt");
            init_MsgBuffers();
            init_CmdBuffers();
            ready = true;
        }
        static T_Selector selectors[32];
        Selector = selectors;
        CmdManage.CALC_CurrentIndex = 0;
        free_CmdStruct(0);
        Pass.DirIndexMask = direction;
        Pass.Dir = direction ? -1 : 1;
        Pass.CarPos_R = 2000;
        Pass.CarPos_L = 8000;
        // Gives the systems needles by default; a test for a system without needles sets Sel_Last
        // to 0.
        for (T_CmdSystem& system : Pass.S) {
            system.Sel_First = 100;
            system.Sel_Last = 200;
        }
    }

    // The commands of one kind: component, position and the byte or word that follows.
    struct T_Sent {
        u16 Component, Position;
        i32 Value;
    };
    // Compares the low six bits of the function and leaves the upper two out. With word the value
    // is a signed 16-bit number, otherwise the single byte at 6.
    std::vector<T_Sent> sent(u8 MT, u8 function, bool word = false) const {
        std::vector<T_Sent> result;
        for (const T_CmdEntry* command = Head.pCmd_Next; command; command = command->pCmd_Next) {
            const T_MsgRecord* message = msg_of(command->Msg_Cmd);
            if (message->MT != MT || (message->Function & 0x3F) != function) continue;
            const u8* p = message->pP;
            result.push_back({static_cast<u16>(p[2] << 8 | p[3]), static_cast<u16>(p[4] << 8 | p[5]),
                              word ? static_cast<i16>(p[6] << 8 | p[7]) : p[6]});
        }
        return result;
    }
};
