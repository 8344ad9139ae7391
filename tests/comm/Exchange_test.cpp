// Exchanges with the boards, events and delayed actions, with the bus reader running.
#include "Bus.h"
#include "carriage/Alarms.h"
#include "comm/CanFraming.h"
#include "comm/CmdNow.h"
#include "comm/Delivery.h"
#include "comm/MT_Errors.h"
#include "comm/MT_Generic_In.h"
#include "comm/MT_Generic_Manage.h"
#include "comm/MT_Generic_Out.h"
#include "comm/StaticExchange.h"
#include "config/Vocabulary.h"
#include "machine/Machine_Fixture.h"
#include "records/Alarms.h"
#include <cstdlib>
#include <thread>

class Exchange : public OnTheBus {
  protected:
    // Runs one complete exchange that switches CLEAN and returns its result, 0 or a negative code.
    // The command is built inside the callback because the buffer is known only there.
    static i32 set_Clean(u8 State, T_StaticAnswer* pAnswer = nullptr, u32 Timeout = 1000000) {
        return exchange_Static(
            Timeout,
            [=](i32 buffer) {
                return cmd_setOut(buffer, boards_of(CLEAN), ANSWER_WANTED, CLEAN, POS_NOW, State, 0);
            },
            pAnswer);
    }
    // The state that every finished exchange must leave, whether it succeeded or not. The count of
    // alarms is part of it, so a test clears the alarms before its first exchange.
    static void expect_Idle() {
        EXPECT_EQ(0, CmdManage.READ_CurrentIndex);
        EXPECT_EQ(0, CmdManage.READ_BuildIndex);
        EXPECT_EQ(-1, CmdManage.CALC_CurrentIndex);
        EXPECT_EQ(0, get_Nb_Alarms_Display());
    }
};

TEST_F(Exchange, ends_with_the_last_answer) {
    manage_Disp_Alarm_Init_All();
    T_StaticAnswer answer;
    EXPECT_EQ(0, exchange_Static(
                     100000,
                     [](i32 buffer) { return cmd_getIn(buffer, boards_of(CAR_INIT), CAR_INIT, POS_NOW); },
                     &answer));
    // The first two bytes of an answer repeat the index of the command; the state of the input is
    // bit 0 of the third.
    EXPECT_EQ(1, answer.P[2] & 1);
    expect_Idle();

    // Thirteen boards; then a chain whose commands each bring another one forth.
    EXPECT_EQ(0, clear_CmdStruct_Static());
    // The refusal is meant for the last command of the chain below, so that good answers and a bad
    // one meet in the same exchange.
    sim_Panel("fail CLEAN 7 2");
    T_CmdEntry* pFollow = nullptr;
    EXPECT_EQ(
        -7, exchange_Static_Read(
                1000000,
                [&](i32 buffer) {
                    T_Chain chain;
                    for (i32 i = 0; i < 3; ++i) {
                        T_CmdEntry* pCmd =
                            chain.add(cmd_setDir(buffer, Broadcast[CAN_A].Mask, ANSWER_WANTED, POS_NOW, 0));
                        // The read hangs on its parent and is not added to the chain: it goes out
                        // when the parent has been answered well. pFollow ends up at the read of
                        // the third round.
                        pCmd->pCmd_AnsOK = pFollow = cmd_getIn(buffer, boards_of(CAR_END), CAR_END, POS_NOW);
                    }
                    chain.add(cmd_setOut(buffer, boards_of(CLEAN), ANSWER_WANTED, CLEAN, POS_NOW, 1, 0));
                    return chain.pFirst;
                },
                [&](i32) { EXPECT_EQ(0x80, msg_of(pFollow->Msg_Ans)->Function); }, &answer));
    // On failure the answer names the board at fault.
    EXPECT_EQ(boards_of(CLEAN), answer.Slaves);
    expect_Idle();

    // One board of many refuses for good, and another answers after it.
    sim_Panel("fail CAR_Front 7 2");
    sim_Panel("answer CAR_Back 50 1");
    // The good answer that comes after the refusal must not cover it up, so the result stays
    // negative.
    EXPECT_GT(0, exchange_Static(1000000, [](i32 buffer) {
                  return cmd_DisableErr_All(buffer, Broadcast[CAN_A].Mask, ANSWER_WANTED);
              }));
    expect_Idle();

    // Nothing asked, nothing waited for.
    const i64 start = clock_ms();
    EXPECT_EQ(0, exchange_Static(1000000, [](i32 buffer) {
                  return cmd_setOut(buffer, boards_of(CLEAN), 0, CLEAN, POS_NOW, 0, 0);
              }));
    // With no answer wanted the exchange has to end by itself, long before its timeout.
    EXPECT_LT(clock_ms() - start, 500);
    expect_Idle();
}

TEST_F(Exchange, a_late_answer_does_not_disturb_the_next_exchange) {
    manage_Disp_Alarm_Init_All();
    // The board answers after 5 ms of the machine, this exchange gives up at once.
    i32 given_up = 0;
    for (i32 i = 0; i < 50; ++i) {
        T_StaticAnswer answer;
        // A timeout of 1 is nearly always over before the board answers, so the answer falls into
        // a later round or into the pause.
        if (set_Clean(1, &answer, 1) == ANS_ERR_TIMEOUT) ++given_up;
        EXPECT_EQ(boards_of(CLEAN), answer.Slaves);
        // Pauses of 0 to 9 ms spread the late answer over different moments: before, during and
        // after the start of the next exchange.
        sleep_ms(i % 10);
    }
    // Makes sure that the race took place at all; if every exchange were answered in time, the
    // test would prove nothing.
    EXPECT_GT(given_up, 10);
    sleep_ms(100);
    expect_Idle();
    EXPECT_EQ(0, set_Clean(0));
    EXPECT_EQ(0, sim_Output(CLEAN));
}

// When the operator presses MAN, refused commands are sent again: those of the present exchange.
TEST_F(Exchange, sends_no_command_again_that_an_earlier_one_was_refused) {
    manage_Disp_Alarm_Init_All();
    sim_Panel("fail CAR_FAULT 5 2");
    // The second round reuses the same static buffer, where a refused command of the first could
    // still be remembered.
    for (i32 i = 0; i < 2; ++i) {
        ASSERT_TRUE(init_CmdStruct_Static(0));
        EXPECT_TRUE(open_Exchange(cmd_Watch(STATIC_BUFFER, CAR_FAULT, 1, 0)));
        repeat_Refused();
        sleep_ms(100);
        // No answer may be outstanding after the repeat, otherwise closing would leave a late one
        // for the next round.
        EXPECT_EQ(0, CmdStruct[STATIC_BUFFER].NbAns_Waited);
        close_Exchange();
    }
}

// The controller lost a frame; the one that it hands over with the warning is good.
TEST_F(Exchange, an_answer_with_a_receive_warning_counts) {
    sim_Panel("overrun");
    EXPECT_EQ(0, set_Clean(1));
    EXPECT_EQ(0, set_Clean(0));
    EXPECT_EQ(0, sim_Output(CLEAN));
}

// Raised by callbacks on other threads while the test reads it, hence atomic. The tests share it,
// so one that expects an exact count sets it to 0 first.
static Atomic<i32> events;

TEST_F(Exchange, ignores_garbage_and_floods) {
    manage_Disp_Alarm_Init_All();
    std::thread gremlin([] {
        // A fixed seed gives the same 20000 frames in every run, so a failure can be repeated.
        std::srand(3);
        for (i32 n = 0; n < 20000; ++n) {
            MSG_CAN f{};
            f.eff = 1;
            // Extended identifiers have 29 bits.
            f.id = static_cast<u32>(std::rand()) & 0x1FFFFFFF;
            if (f.id >> 24 == 0) f.id |= 1u << 24; // reports have their own test and alarms
            f.len = static_cast<u8>(std::rand() % 9);
            for (u8& b : f.data) b = static_cast<u8>(std::rand());
            bus_ToApplication(f);
            // A short pause after every 50 frames lets the reader keep up with part of the flood.
            if (n % 50 == 0) sleep_ms(1);
        }
    });
    gremlin.join();
    sleep_ms(500);
    EXPECT_EQ(1, McState.Run);
    EXPECT_EQ(0, set_Clean(1));
    EXPECT_EQ(1, sim_Output(CLEAN));
}

// A malformed report, or one that ends before its component, must not be taken for component 0, the main switch.
TEST_F(Exchange, ignores_malformed_reports) {
    manage_Disp_Alarm_Init_All();
    events = 0;
    Component[GENERAL_ON].Callback = [](u64, u16, u16, T_MsgRecord*) -> i32 { return ++events; };
    // Sends a report of type 0 in the name of the first board. All bytes but the function are
    // zero, so whoever reads a component from it gets number 0, which is the one watched here.
    const auto report = [](u8 Function, u8 Length) {
        MSG_CAN f{};
        f.eff = 1;
        f.id = make_CanA_IdMask(0, 0, Slave[0].AdFnBN, Slave[0].AdFn);
        f.len = Length;
        f.data[0] = Function;
        bus_ToApplication(f);
    };
    for (u8 Function = 0; Function < 0x80; ++Function) {
        // The low six bits choose the function. 4, 6 and 9 are real reports and are cut to 4
        // bytes, too short to hold their component; the others have full length but an unknown
        // function. 0x44, for example, counts as 4.
        const bool real = (Function & 0x3F) == 4 || (Function & 0x3F) == 6 || (Function & 0x3F) == 9;
        report(Function, real ? 4 : 8);
        if (Function % 16 == 0) sleep_ms(10);
    }
    sleep_ms(200);
    EXPECT_EQ(0, events);
    EXPECT_EQ(0, get_Nb_Alarms_Display());
    // The same function at full length must get through: this shows that the callback was alive
    // and that the silence before was due to the checks.
    report(4, 8);
    sleep_ms(200);
    EXPECT_EQ(1, events);
    Component[GENERAL_ON].Callback = nullptr;
}

// The bus may deliver a frame twice: the second answer to a command is ignored.
TEST_F(Exchange, takes_a_doubled_answer_once) {
    manage_Disp_Alarm_Init_All();
    events = 0;
    u8 Index = 0;
    Work.RunCalc = 1; // finished entries are taken back at once
    send_Now([&](i32 buffer, T_Chain& chain) {
        // Read before the command is added: the number of used entries is the number of the entry
        // that comes next.
        Index = static_cast<u8>(CmdStruct[buffer].NbCmd_Used);
        T_CmdEntry* pCmd =
            chain.add(cmd_setOut(buffer, boards_of(CLEAN), ANSWER_WANTED, CLEAN, POS_NOW, 1, 0));
        // If the doubled answer were taken, this command would go out a second time and the
        // function below would count 2.
        pCmd->pCmd_AnsOK = cmd_setOut(buffer, boards_of(STATE_LMP), 0, STATE_LMP, POS_NOW, 1, 0);
        pCmd->pFn_AnsOK = [](T_CmdEntry*) -> i32 { return ++events; };
    });
    sleep_ms(200);
    MSG_CAN f{};
    f.eff = 1;
    // The forged answer has to come from the board that CLEAN sits on, so its address is looked up
    // by the mask.
    for (i32 i = 0; i < NbSlaves; ++i)
        if (Slave[i].Mask == boards_of(CLEAN))
            f.id = 3u << 24 | make_CanA_IdMask(0, 0, Slave[i].AdFnBN, Slave[i].AdFn);
    f.len = 3;
    f.data[0] = 0x80;
    // These two bytes are the index of the command: the high one with the direction bit 0x80, then
    // the low one. This fits as long as the entry number is below 256.
    f.data[1] = 0x80;
    f.data[2] = Index;
    bus_ToApplication(f);
    sleep_ms(200);
    EXPECT_EQ(1, events);
    EXPECT_EQ(0, get_Nb_Alarms_Display());
    Work.RunCalc = 0;
}

// On the main thread, the calculation thread and the bus reader, which use the command buffers at the same time.
TEST_F(Exchange, works_beside_events_and_delayed_actions) {
    manage_Disp_Alarm_Init_All();
    // A watch reports once, so the callback sets it again for the opposite state: after a report
    // of 1 it waits for 0. If that command were lost, the presses that follow would go uncounted.
    Component[MAN_BUTTON].Callback = [](u64, u16 ID_St, u16 Value, T_MsgRecord*) -> i32 {
        ++events;
        send_Now([=](i32 buffer, T_Chain& chain) {
            chain.add(
                cmd_EnableErr_In(buffer, boards_of(ID_St), 0, ID_St, POS_NOW, static_cast<u8>(Value ^ 1), 0));
        });
        return 0;
    };
    static Atomic<i32> actions;
    static Atomic<u8> stop;
    // Static, so that the lambda can name itself without a capture, which a plain function pointer
    // does not allow. It puts itself off by 40 again and again until `stop` is set.
    static const T_DelayedFn again = [](u32) -> i32 {
        ++actions;
        send_Now([](i32 buffer, T_Chain& chain) {
            chain.add(cmd_setOut(buffer, boards_of(STATE_LMP), ANSWER_WANTED, STATE_LMP, POS_NOW, 1, 0));
        });
        if (!stop) set_DelayedAction(40, again, 0);
        return 0;
    };
    send_Now([](i32 buffer, T_Chain& chain) {
        chain.add(cmd_EnableErr_In(buffer, boards_of(MAN_BUTTON), 0, MAN_BUTTON, POS_NOW, 1, 0));
    });
    set_DelayedAction(1, again, 0);
    std::thread other([] {
        while (!stop) {
            send_Now([](i32 buffer, T_Chain& chain) {
                for (i32 i = 0; i < 3; ++i)
                    chain.add(cmd_setOut(buffer, boards_of(AUTO_LMP), 0, AUTO_LMP, POS_NOW, 1, 0));
            });
            sleep_ms(3);
        }
    });
    // The main thread keeps a waiting exchange going in each round, while the press or release
    // makes the reader build commands of its own.
    for (i32 i = 0; i < 100; ++i) {
        EXPECT_EQ(0, set_Clean(i & 1));
        sim_Panel(i & 1 ? "press MAN" : "release MAN");
        sleep_ms(10);
    }
    // Ends both the thread and the chain of delayed actions. It must come before join, which would
    // otherwise never return; the pause after it lets the last action run out.
    stop = 1;
    other.join();
    sleep_ms(100);
    EXPECT_GT(events, 20);
    EXPECT_GT(actions, 20);
    {
        // The reader may still be changing the table, so it is looked at under the lock.
        CmdLock lock;
        EXPECT_LT(CmdStruct[0].NbCmd_Used, NB_CMD);
    }
    EXPECT_EQ(0, get_Nb_Alarms_Display());
}

TEST_F(Exchange, event_time_commands_never_fill_the_table) {
    for (i32 i = 0; i < 5000; ++i) {
        send_Now([=](i32 buffer, T_Chain& chain) {
            // Every seventh command goes to no board and every third wants an answer, so entries
            // are finished in different ways. Each kind has to be taken back, or 5000 commands
            // would overrun the table.
            chain.add(cmd_setOut(buffer, i % 7 ? boards_of(CLEAN) : 0, i % 3 ? 0 : ANSWER_WANTED, CLEAN,
                                 POS_NOW, 1, 0));
        });
        if (i % 100 == 0) sleep_ms(20);
    }
    CmdLock lock;
    EXPECT_LE(CmdStruct[0].NbCmd_Used, NB_CMD);
}

TEST_F(Exchange, delayed_actions_run_in_the_order_of_their_times) {
    // Static because the callback may not capture anything.
    static std::vector<i32> ran; // under the lock that the reader holds
    const auto note = [](u32 Arg) -> i32 {
        ran.push_back(static_cast<i32>(Arg));
        return 0;
    };
    // The return value is the number of the slot, by which an action can be deleted; the last
    // argument is what `note` writes down.
    EXPECT_EQ(0, set_DelayedAction(60, note, 3));
    EXPECT_EQ(1, set_DelayedAction(4000, note, 1));
    EXPECT_EQ(2, set_DelayedAction(150, note, 2));
    EXPECT_EQ(3, set_DelayedAction(150, note, 4));
    del_DelayedAction(3);
    // A number that stands for no action is ignored.
    del_DelayedAction(-1);
    sleep_ms(6000);
    {
        ExchangeLock lock;
        // By time: 60 wrote 3, 150 wrote 2 and 4000 wrote 1. The 4 was deleted before its time.
        EXPECT_EQ((std::vector<i32>{3, 2, 1}), ran);
    }
    // The actions that ran and the deleted one have given their slots back, so the whole table can
    // be filled; one more is refused with -1.
    for (i32 i = 0; i < NB_DELAYED_ACTIONS; ++i) EXPECT_GE(set_DelayedAction(100000, note, 0), 0);
    EXPECT_EQ(-1, set_DelayedAction(100000, note, 0));
}
