/*
 * Sends the machine's configuration from the parsed file to the boards in numbered stages, and
 * later single settings that change. Each init function reads its values at the cursor of Config,
 * builds a chain of commands inside exchange, and waits there for the answers. Refusals reach it
 * by two ways: the handler manage_Init_ConfigErr lowers Status_Static, and the status of the
 * exchange is kept in Refused until show_Refusal raises the alarm. The stages for components and
 * ramps begin each chain with a command that the rest must wait for. The last stage asks for
 * confirmation only when its own exchanges have all succeeded.
 */
#include "comm/Download.h"
#include "Clock.h"
#include "Log.h"
#include "comm/CmdNow.h"
#include "comm/MT_Conf.h"
#include "comm/MT_Generic_Out.h"
#include "comm/Messages.h"
#include "comm/MsgPools.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/ConfigFile.h"
#include "config/Ramps.h"
#include "config/Settings.h"
#include "hmi/HMI_Alarm.h"
#include "records/Machine.h"
#include "records/Racking.h"
#include "records/Work.h"
#include <algorithm>
#include <cstring>

// Must be zeroed before an exchange whose result is to count by itself: exchange only tests it for
// being negative, so errors left over from an earlier exchange would make a good one fail.
static Atomic<i32> Status_Static; // minus the number of error answers in the present stage

// Counts the error, and otherwise treats the answer like a good one.
static i32 manage_Init_ConfigErr(T_CmdEntry* pCmd) {
    my_assert_Text(pCmd != nullptr, "pCmd != ((void *)0)");
    --Status_Static;
    send_CmdStruct_ToCalc_Static(pCmd);
    return 1;
}

// The commands of one exchange, in order.
struct Chain : T_Chain {
    i32 Buffer;
    explicit Chain(i32 buffer) : Buffer(buffer) {}
    // The handler is set on each command, not just on the first, so that a refusal in the middle
    // of the chain is counted, too.
    void add(T_CmdEntry* pCmd) { T_Chain::add(pCmd)->pFn_AnsErr = manage_Init_ConfigErr; }
    // For what the board takes only after the first command: sent when that is answered. Otherwise the loss of the first
    // one would cost the others, too.
    void add_AfterFirst(T_CmdEntry* pCmd) { after(pFirst, pCmd)->pFn_AnsErr = manage_Init_ConfigErr; }
};

// Boards that have refused a setting, until show_Refusal.
static struct {
    u64 Boards;
    // The error status with its sign removed: a status of -12 is kept as 12.
    u16 Error;
} Refused;

// A timeout isn't noted, because the callers report it through show_Timeout or confirm_Timeout. A
// newer refusal replaces one that hasn't been shown yet.
static void note_Refusal(i32 status, u64 boards) {
    if (status < 0 && status != ANS_ERR_TIMEOUT) Refused = {boards, static_cast<u16>(-status)};
}

bool show_Refusal() {
    if (Refused.Boards == 0) return false;
    disp_Alarm_Generic(Refused.Error, Refused.Boards);
    // Cleared after the alarm, so that one refusal is shown once and the next call returns false.
    Refused = {};
    return true;
}

// Lets fill(chain) build, sends, and waits for all boards. true when every answer came and none was an error.
template <class Fill> static bool exchange(Fill fill) {
    T_StaticAnswer answer;
    const i32 status = exchange_Static(
        WAIT_CONF,
        [&](i32 buffer) {
            Chain chain{buffer};
            fill(chain);
            return chain.pFirst;
        },
        &answer);
    note_Refusal(status, answer.Slaves);
    // Both tests are needed: the status covers boards that didn't answer, while Status_Static
    // holds the refusals that the handler has counted.
    return show_Timeout(status, answer.Slaves) == 0 && Status_Static >= 0;
}

static std::vector<T_BoardMnemoEntry> board_Kinds() {
    std::vector<T_BoardMnemoEntry> Table;
    make_BoardMnemoTable(&Table);
    return Table;
}

// ---- Parameters as the boards take them

// Two of the general parameters are not in the file but in `Sel_All`.
constexpr i32 SEL_TIME_SPUP = 7, SEL_TIME_OFF = 8;
// Indexed by parameter number. Numbers 7 and 8 never get this far, because get_Conf_IDParam_Gen
// takes their values from Sel_All first.
static constexpr ParamKind GEN_KINDS[NB_PARAM_GEN_DEF] = {PARAM_BYTE, PARAM_BYTE,      PARAM_WORD, PARAM_WORD,
                                                          PARAM_BYTE, PARAM_COMPONENT, PARAM_WORD};

// Reads an attribute of the markup at the cursor. Returns the number of bytes written.
static i32 read_Value(u8* pOut, const char* Name, ParamKind Kind) {
    char Text[40];
    u16 Word = 0;
    i16 Short = 0;
    switch (Kind) {
    case PARAM_BYTE: return read_AttributeContent_Byte(&Config, Name, pOut) == 0 ? 1 : 0;
    case PARAM_WORD: return read_AttributeContent_Word(&Config, Name, &Word) == 0 ? put_Word(pOut, Word) : 0;
    case PARAM_SHORT:
        return read_AttributeContent_Short(&Config, Name, &Short) == 0 ? put_Word(pOut, Short) : 0;
    case PARAM_RAMP:
    case PARAM_COMPONENT:
        if (read_AttributeContent_String(&Config, Name, Text) != 0) return 0;
        if (Kind == PARAM_COMPONENT) return put_Word(pOut, get_Component_ID(Text));
        // The cast turns a result of -1 into 255, which is the value that get_Conf_IDParam_Comp
        // asserts against.
        pOut[0] = static_cast<u8>(get_Mot_Ramp_ID(Text));
        return 1;
    case PARAM_NONE: break;
    }
    return 0;
}

static bool enter_Child(const char* Child, const char* Parent) {
    const i32 Status = find_Child(Child, Parent);
    my_assert_Text(Status == 0 || Status == XML_RET_MARKUP_NOT_FOUND,
                   "(Status == 0) || (Status == XML_RET_MARKUP_NOT_FOUND)");
    // A missing child is a normal case, as values may stand in any of several children. Any other
    // failure of the search trips the assertion.
    return Status == 0;
}

static i32 get_Conf_IDParam_Gen(u8* pOut, i32 Param_Nb, const char* Child, const char* Parent) {
    my_assert_Text(Param_Nb >= 0 && Param_Nb < NB_PARAM_GEN_DEF,
                   "(ID_Param >= 0) && (ID_Param < NB_PARAM_GEN_DEF)");
    // The child must exist even for the two times from Sel_All, which aren't read from it. Without
    // one, no value is returned.
    if (!enter_Child(Child, Parent)) return 0;
    if (Param_Nb == SEL_TIME_SPUP || Param_Nb == SEL_TIME_OFF) {
        const u16 Time = Param_Nb == SEL_TIME_OFF ? Sel_All.Sel_Time_Off : Sel_All.Sel_Time_SpUp;
        // A time of 0 counts as not set: returning 0 bytes means that no command is built for it.
        return Time ? put_Word(pOut, Time) : 0;
    }
    return read_Value(pOut, PARAM_GEN_TABLE_Names[Param_Nb], GEN_KINDS[Param_Nb]);
}

i32 get_Conf_IDParam_Comp(u8* pOut, i32 Param_Nb, const char* Child, const char* Component_Name) {
    my_assert_Text(Param_Nb >= 0 && Param_Nb < NB_PARAM_COMP_DEF,
                   "(ID_Param >= 0) && (ID_Param < NB_PARAM_COMP_DEF)");
    const ParamKind Kind = PARAM_COMP_Kinds[Param_Nb];
    if (Kind == PARAM_NONE) {
        LOG_ERROR("Erreur : ID_Param %i inconnu", Param_Nb);
        // Returning 0 makes read_Children go on to the next child, so one unknown parameter is
        // logged three times for a component.
        return 0;
    }
    if (!enter_Child(Child, Component_Name)) return 0;
    const i32 Nb = read_Value(pOut, PARAM_COMP_TABLE_Names[Param_Nb], Kind);
    if (Nb > 0 && Kind == PARAM_RAMP) my_assert_Text(pOut[0] < 255, "(Status >= 0) && (Status < 256)");
    // An ID of -1 stored as a word fills both bytes with 255, so looking at the first byte is
    // enough.
    if (Nb > 0 && Kind == PARAM_COMPONENT) my_assert_Text(pOut[0] < 255, "Status >= 0");
    return Nb;
}

// Asks the children of the section or component at the cursor one after the other; the first with a value counts.
template <class Get> static i32 read_Children(u8* pOut, Get get) {
    const ConfigCursor here;
    for (const char* Child : {"Conf", "Const", "Param"}) {
        // The getter may have moved the cursor into the previous child. The next child has to be
        // looked up from the starting point again.
        here.restore();
        // The order of the list is the precedence: a value in Conf hides the same one in Const,
        // and that hides the one in Param.
        if (const i32 Nb = get(pOut, Child)) return Nb;
    }
    return 0;
}

// ---- 1. Range of component numbers of each board kind

i32 init_Config_Slaves_MinMaxID() {
    Status_Static = 0;
    const bool done = exchange([](Chain& chain) {
        for (const T_BoardMnemoEntry& Kind : board_Kinds()) {
            const auto on_it = [&](const T_Component& c) { return c.Mask == Kind.Mask; };
            // Finds the lowest and highest number on this kind. With components 3, 4 and 7 on it,
            // Min is 3 and Max is 7, although 5 and 6 may belong to other boards. The downward
            // search needs no limit, because it stops at Min at the latest.
            i32 Min = 0, Max = NbComponents - 1;
            while (Min < NbComponents && !on_it(Component[Min])) ++Min;
            // A kind without components has no range, and gets no command.
            if (Min == NbComponents) continue;
            while (!on_it(Component[Max])) --Max;
            chain.add(
                cmd_setConf_MinMaxID(chain.Buffer, Kind.Mask, static_cast<u16>(Min), static_cast<u16>(Max)));
        }
    });
    return done ? 0 : -1;
}

// ---- 2. Number of components of each group

// Leaves the cursor at the component's markup.
static void find_Component(i32 ID_St) {
    const i32 Status = find_Path({{"Components", COMPONENTS_TABLE_Names[ID_St]}});
    my_assert(Status == 0);
}

i32 init_Config_Slaves_NbID() {
    Status_Static = 0;
    // Count before building any command: a wrong name ends the function.
    struct T_Count {
        u64 Mask;
        u16 Nb[NB_COMP_GROUPS_DEF];
    };
    std::vector<T_Count> Counts;
    for (const T_BoardMnemoEntry& Kind : board_Kinds()) {
        T_Count Count{Kind.Mask, {}};
        for (i32 ID_St = 0; ID_St < NbComponents; ++ID_St) {
            // The masks must be equal, not just overlap: a component is counted for the kind whose
            // mask is exactly its own.
            if (boards_of(ID_St) != Kind.Mask) continue;
            const ConfigCursor keep;
            char SubGroup[40];
            find_Component(ID_St);
            read_AttributeContent_String(&Config, "ID_SubGroup", SubGroup);
            const i32 Group = get_CompGroup_ID(SubGroup);
            if (Group < 0) {
                LOG_ERROR("Erreur : Group innexistant (%s)", SubGroup);
                return -1;
            }
            my_assert_Text(Group < NB_COMP_GROUPS_DEF, "Group < NB_COMP_GROUPS_DEF");
            ++Count.Nb[Group];
        }
        Counts.push_back(Count);
    }
    // Groups with a count of 0 are left out, so a board hears only of the groups that it has.
    const bool done = exchange([&](Chain& chain) {
        for (const T_Count& Count : Counts)
            for (u8 Group = 0; Group < NB_COMP_GROUPS_DEF; ++Group)
                if (Count.Nb[Group])
                    chain.add(cmd_setConf_NbID(chain.Buffer, Count.Mask, Group, Count.Nb[Group]));
    });
    return done ? 0 : -1;
}

// ---- 3. Every component with its parameters

static void declare_Component(Chain& chain, u16 ID_St) {
    const ConfigCursor keep;
    const char* Name = COMPONENTS_TABLE_Names[ID_St];
    const u64 Slaves = boards_of(ID_St);
    u16 ID_Si = 0;
    char SubGroup_Name[40];
    find_Component(ID_St);
    read_AttributeContent_Word(&Config, "ID_Si", &ID_Si);
    read_AttributeContent_String(&Config, "ID_SubGroup", SubGroup_Name);
    // The one attribute ID_SubGroup gives both numbers: the subgroup here and the group in the
    // command below.
    const i32 SubGroup = get_CompSubGroup_ID(SubGroup_Name);
    my_assert_Text(SubGroup >= 0 && SubGroup < NB_COMP_SUB_GROUPS_DEF,
                   "(SubGroup >= 0) && (SubGroup < NB_COMP_SUB_GROUPS_DEF)");
    // Has to come first in the chain, since add_AfterFirst makes the parameters wait for the
    // answer to it.
    chain.add(cmd_setConf_ID(chain.Buffer, Slaves, ID_St, ID_Si,
                             static_cast<u8>(get_CompGroup_ID(SubGroup_Name)), static_cast<u8>(SubGroup)));

    // The counters of the boards themselves have no parameters.
    if (SubGroup == SUBGROUP::COUNTER && ID_St >= SEL_FAULT_F) return;
    // Element 0 is the length of the list, and the parameter numbers follow: {2, 5, 9} means
    // parameters 5 and 9.
    const u32* Params = ID_Param[SubGroup];
    for (u32 i = 1; i <= Params[0]; ++i) {
        const i32 Param = static_cast<i32>(Params[i]);
        u8 Value[2];
        const i32 Nb = read_Children(Value, [&](u8* pOut, const char* Child) {
            return get_Conf_IDParam_Comp(pOut, Param, Child, Name);
        });
        // A parameter that none of the children gives is not sent.
        if (Nb > 0)
            chain.add_AfterFirst(
                cmd_setConf_IDParam(chain.Buffer, Slaves, ID_St, static_cast<u16>(Param), Value, Nb));
    }
}

i32 init_Config_Slaves_ID() {
    for (i32 ID_St = 0; ID_St < NbComponents; ++ID_St) {
        if (!component_exists(ID_St)) continue;
        // Each component has an exchange of its own. The first that fails ends the stage, and the
        // components after it aren't sent.
        Status_Static = 0;
        if (!exchange([&](Chain& chain) { declare_Component(chain, static_cast<u16>(ID_St)); })) return -1;
    }
    return 0;
}

// ---- 4. Motor ramps

static constexpr struct {
    // Both ends of each range are included. A motor of group 2 in MOT_List needs a row here,
    // because add_Ramps uses the row it finds.
    u16 ID_First, ID_Last;
    u8 First, Last; // logical ramps
} MOTOR_RAMPS[] = {
    {CAR_MOT, CAR_MOT, CAR_MOT_RAMP_INIT, CAR_MOT_RAMP_ERR},
    {RACK_MOT, RACK_MOT, RACK_MOT_RAMP, RACK_MOT_RAMP},
    {TKDW_UP_MOT, TKDW_UP_MOT, TKDW_UP_MOT_RAMP, TKDW_UP_MOT_RAMP},
    {COMB_MOT_H1, COMB_MOT_H1, COMB_MOT_RAMP, COMB_MOT_RAMP},
    {YPICK_MOT_R_H1, YPICK_MOT_L_H1, YPICK_MOT_RAMP, YPICK_MOT_RAMP},
    {STITCH_RL_MOT_S1_F, STITCH_LR_MOT_S3_B, STITCH_MOT_RAMP, STITCH_MOT_RAMP},
    {YG1_MOT, YG64_MOT, YG_MOT_RAMP, YG_MOT_RAMP},
};

// Appends the ramps of one motor, numbered on from r, and adds them to the count that heads the chain.
static void add_Ramps(Chain& chain, u64 Slaves, u16 ID_St, u8* r) {
    const ConfigCursor keep;
    char SubGroup[40];
    find_Component(ID_St);
    read_AttributeContent_String(&Config, "ID_SubGroup", SubGroup);
    if (get_CompGroup_ID(SubGroup) != 2) return;

    const auto* range = std::find_if(std::begin(MOTOR_RAMPS), std::end(MOTOR_RAMPS), [&](const auto& row) {
        return ID_St >= row.ID_First && ID_St <= row.ID_Last;
    });
    // With a RampType of -1 the automatic ramps 1 to 3 are skipped before they are counted or
    // numbered, so the numbers stay without gaps and their entries in MotRamps remain 255.
    const auto left_out = [&](u8 Ramp) {
        return Car_Speed.RampType == -1 && Ramp >= CAR_MOT_RAMP_AUTO_1 && Ramp <= CAR_MOT_RAMP_AUTO_3;
    };
    if (!chain.pFirst) chain.add(cmd_setConf_MotNbRamps(chain.Buffer, Slaves, ANSWER_WANTED, 0));
    // The number of ramps isn't known when the first command is built with 0. It is raised inside
    // that message, which works because the chain is sent only after it has been filled.
    u8& Count = msg_of(chain.pFirst->Msg_Cmd)->pP[2];
    for (u8 Ramp = range->First; Ramp <= range->Last; ++Ramp) {
        if (left_out(Ramp)) continue;
        // The count is a single byte in the message, so it must not pass 255.
        my_assert_Text(Count < 255, "((int)pMsg->pP[2] + Last - First - NbRampCorr) <= 255");
        ++Count;
        const i32 Status = find_Path({{"Ramps", MOT_RAMP_TABLE_Names[Ramp]}});
        my_assert(Status == 0);
        T_MotRampParams Params{};
        const i32 Nb = get_Mot_Ramp_Params(Params);
        chain.add_AfterFirst(
            cmd_setConf_MotRamp(chain.Buffer, Slaves, ANSWER_WANTED, *r, Params, std::max(Nb, 0)));
        // Maps the logical ramp to its number on the board. When two motors of a kind share a
        // logical ramp, it is sent for each, say as 4 and 5, with parameters from the same place
        // in the file, and the table keeps 5.
        MotRamps[Ramp] = (*r)++;
    }
}

i32 init_Config_Slaves_MotRamp() {
    Status_Static = 0;
    // 255 marks a ramp that hasn't been sent. Filling the whole table first removes numbers from
    // an earlier run.
    std::fill(std::begin(MotRamps), std::end(MotRamps), u8{255});
    for (const T_BoardMnemoEntry& Kind : board_Kinds()) {
        const bool done = exchange([&](Chain& chain) {
            // Numbering starts at 0 again for each board kind and runs on across its motors.
            u8 r = 0;
            for (const u16 ID_St : MOT_List)
                if (ID_St < NbComponents && (boards_of(ID_St) & Kind.Mask))
                    add_Ramps(chain, Kind.Mask, ID_St, &r);
        });
        if (!done) return -1;
    }
    return 0;
}

// ---- 5. General parameters; then the boards confirm that their configuration is complete

// From the section of the board kind, else from that of the machine.
static i32 read_General(u8* pOut, i32 Param, const char* BoardMnemo) {
    const ConfigCursor keep;
    // The section of the board kind goes first, so its value overrides the general one of the
    // machine.
    for (const char* Section : {BoardMnemo, "Machine"}) {
        if (find_Path({{Section}}) != 0) continue;
        const i32 Nb = read_Children(pOut, [&](u8* pValue, const char* Child) {
            return get_Conf_IDParam_Gen(pValue, Param, Child, Section);
        });
        if (Nb > 0) return Nb;
    }
    return 0;
}

i32 init_Config_Slaves_Gen() {
    Status_Static = 0;
    u64 All = 0;
    i32 Failed = 0;
    for (const T_BoardMnemoEntry& Kind : board_Kinds()) {
        if (Kind.Mask == 0) continue;
        All |= Kind.Mask;
        const bool done = exchange([&](Chain& chain) {
            for (i32 Param = 0; Param < NB_PARAM_GEN_DEF; ++Param) {
                u8 Value[2];
                if (const i32 Nb = read_General(Value, Param, Kind.BoardMnemo))
                    chain.add(cmd_setConf(chain.Buffer, Kind.Mask, static_cast<u16>(Param), Value, Nb));
            }
        });
        // Unlike the earlier stages, this one goes on after a failure, so the other kinds still
        // get their parameters.
        if (!done) ++Failed;
        // Without this, two refusals by one kind would leave -2 here, and the exchange of the next
        // kind would count as failed even if all its answers were good.
        Status_Static = 0;
    }
    if (Failed == 0 && All != 0 &&
        !exchange([&](Chain& chain) { chain.add(cmd_getConf_Completed(chain.Buffer, All)); }))
        ++Failed;
    Status_Static = -Failed;
    return Failed ? -1 : 0;
}

// ---- Later changes

i32 update_Conf_OnSlave(i32 ID_St, u32 ID_P, u16 Value) {
    if (!component_exists(ID_St)) return 0;
    const u64 Slaves = boards_of(ID_St);
    // High byte first: 300 is sent as 1 and 44.
    const u8 Bytes[2] = {static_cast<u8>(Value >> 8), static_cast<u8>(Value)};
    const auto build = [&](i32 buffer) {
        return cmd_setConf_IDParam(buffer, Slaves, static_cast<u16>(ID_St), static_cast<u16>(ID_P), Bytes, 2);
    };
    // During a run the command is sent without waiting for its answer, so 0 doesn't tell that the
    // board has accepted it.
    if (is_Machine_Running()) {
        send_Now([&](i32 buffer, T_Chain& chain) { chain.add(build(buffer)); });
        return 0;
    }
    // A page may change many settings in a row: wait for a silent board, and show its alarm, only once.
    static struct {
        u64 Boards;
        i64 Until;
    } silent;
    // The memory of silent boards ends when no call has found them silent for 500 ms; then the
    // exchange is tried again.
    if (clock_ms() > silent.Until) silent.Boards = 0;
    if (!(Slaves & silent.Boards)) {
        const i32 Status = confirm_Timeout(exchange_Static(WAIT_CONF, build), Slaves);
        note_Refusal(Status, Slaves);
        // A refusal returns 0 as well. It shows only through note_Refusal, when show_Refusal is
        // called.
        if (Status != ANS_ERR_TIMEOUT) return 0;
    }
    // Also reached without an exchange, and then extends the pause. After a timeout at 1000 ms, a
    // call at 1400 fails at once and moves the end from 1500 to 1900; a call at 1950 asks the
    // board again.
    silent = {silent.Boards | Slaves, clock_ms() + 500};
    return ANS_ERR_TIMEOUT;
}
