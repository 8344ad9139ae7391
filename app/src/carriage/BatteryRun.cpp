#include "carriage/BatteryRun.h"
#include "Files.h"
#include "Log.h"
#include "carriage/CarriageManage.h"
#include "carriage/GuideStates.h"
#include "carriage/HandOver.h"
#include "carriage/SecuritySettings.h"
#include "comm/CmdBuffers.h"
#include "comm/CmdNow.h"
#include "comm/Messages.h"
#include "comm/MsgPools.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "devices/knitting/PassSel.h"
#include "devices/yarn/GuideWork.h"
#include "devices/yarn/YarnFeeder.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "program/Cursor.h"
#include "program/Package.h"
#include "program/Placement.h"
#include "records/Fabric.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Trouble.h"
#include "records/Work.h"
#include "records/YarnDevices.h"
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <string>
#include <type_traits>
#include <unistd.h>

#define SAVED_PANEL_FILE "/home/user/save/log//savepanel.txt"

void set_RunBattery_With(u8 value) { Work.RunBattery_With = value; }
u8 get_RunBattery_With() { return Work.RunBattery_With; }
void set_RunBattery_Activated(u8 value) { Work.RunBattery_Activated = value; }
u8 get_RunBattery_Activated() { return Work.RunBattery_Activated; }
u8 get_SavedPanel_State() { return Work.SavedPanel_State; }
void enable_RunBattery() { Work.RunBattery_Enable = Work.RunBattery_With == 1; }
void disable_Runbattery() { Work.RunBattery_Enable = 0; }

// ---- The file
// An image of fixed size, little-endian. image_Work describes it, both for writing and for reading
// (T_ImageCursor.Store).

constexpr size_t FILE_SIZE = 16872, GUIDE_SIZE = 244;

namespace {
struct T_ImageCursor {
    u8 *Base, *At;
    bool Store;

    void seek(size_t offset) { At = Base + offset; }
    template <class T> void operator()(T& field) {
        if constexpr (std::is_array_v<T>) {
            for (auto& element : field) (*this)(element);
        } else {
            using Raw = std::make_unsigned_t<T>;
            Raw raw = 0;
            if (Store) raw = static_cast<Raw>(field);
            for (size_t i = 0; i < sizeof(T); i++) {
                if (Store)
                    At[i] = static_cast<u8>(static_cast<u64>(raw) >> (8 * i));
                else
                    raw = static_cast<Raw>(raw | static_cast<u64>(At[i]) << (8 * i));
            }
            if (!Store) field = static_cast<T>(raw);
            At += sizeof(T);
        }
    }
    template <class T> void operator()(Atomic<T>& field) {
        T value = field;
        (*this)(value);
        if (!Store) field = value;
    }
    void operator()(T_HalfNeedles_Cnt& pair) { all(pair.Half_Needles, pair.Counts); }
    void operator()(T_YarnFeeding_Offsets& o) {
        all(o.Offset_YarnFeeding_RL, o.Offset_YarnFeeding_RL_Cnt, o.Offset_YarnFeeding_LR,
            o.Offset_YarnFeeding_LR_Cnt);
    }
    template <class... T> void all(T&... fields) { (((*this)(fields)), ...); }
    template <class T> void word(T& field) { // a smaller field that takes 32 bits in the file
        i32 value = static_cast<i32>(field);
        (*this)(value);
        if (!Store) field = static_cast<T>(value);
    }
};
}

static void image_Guide(T_ImageCursor& c, T_YG& g) {
    c(static_cast<T_YarnFeeding_Offsets&>(g));
    c.all(g.Out_ID, g.Mot.ID_St, g.Mot.Offset_R, g.Mot.Offset_L, g.Mot.Pos_Needle, g.Mot.Pos, g.Mot.State,
          g.Mot.Mvt_Async_Nb_Last, g.Mot.Mvt_Async_Nb, g.Mot.Release, g.Mot.Release_Rows, g.Mot.Release_Row,
          g.Mot.Plating_RL, g.Mot.Plating_LR, g.Mot.Plating_Saved.Plating_RL, g.Mot.Plating_Saved.Plating_LR,
          g.Offset_YarnFeeding_Saved, g.Name, g.Right, g.SameTrack, g.Advance, g.Pos_EndOfWork, g.Pos_Saved,
          g.State_Copy, g.Pos_EndOfWork_Copy, g.Pos_First_Copy, g.Pos_Last_Copy, g.Pos_StartOfPass,
          g.Pos_EndOfPass, g.Pos_EndOfKnit, g.Pos_First, g.Pos_Last, g.Needle_Sync_First, g.Pos_Sync_First,
          g.Needle_Sync_Last, g.Pos_Sync_Last, g.State, g.Trap.Num, g.Trap.Mvt, g.Mode, g.ToTrap,
          g.FromTrap_Request, g.FromTrap_Needle, g.FromTrap_Target, g.FromTrap_Vel, g.FromTrap_Mode,
          g.Knit_Offset, g.Knit_Offset_Cnt, g.Knit_Offset_Saved, g.Type, g.Linked, g.Offset_10th_mm,
          g.Offset_10th_mm_Cnt, g.Enabled, g.YarnFeeder);
}

// What the program has set, in the place of guide 0. Older versions left these two first lines 0.
static void image_Feeders(T_ImageCursor& c, T_YF_Run (&feeders)[13]) {
    const auto each = [&](auto image) { std::for_each(feeders + 1, std::end(feeders), image); };
    each([&](T_YF_Run& f) { c(f.Prog_Set); });
    each([&](T_YF_Run& f) { c(f.Evol.Active); });
    each([&](T_YF_Run& f) {
        for (i32* value : {&f.State.Mode, &f.State.Work, &f.State.StBy, &f.State.Back, &f.Evol.Start_Row,
                           &f.Evol.End_Row, &f.Evol.Start_Value, &f.Evol.Target, &f.Evol.Target_Value}) {
            u16 word = static_cast<u16>(*value);
            c(word);
            if (!c.Store) *value = word;
        }
    });
}

static void image_Level(T_ImageCursor& c, T_Level& level) {
    c.all(level.Seq_Num, level.Step_Num, level.Step_Pos, level.Step_Len, level.Bour_Nb, level.Bour_Size,
          level.Dir_Nb, level.Dir_Size, level.Kind);
    c.At += 3;
    c.all(level.Repeat_Done, level.Call_Seq, level.Repeat_Nb);
}

static void image_Work(u8* image, T_Work& w, bool store) {
    T_ImageCursor c{image, image, store};
    c.all(w.RunBattery_With, w.RunBattery_Enable, w.RunBattery_Activated, w.SavedPanel_State,
          w.SavedPanel_Name);
    for (auto& guide : w.Saved_YG_End) c.all(guide.Pos_End, guide.Pos_Stop);
    c(w.Saved_Moved);
    c.seek(312);
    image_Feeders(c, w.Saved_YF);
    for (size_t i = 1; i < YG_MAX; i++) {
        c.seek(312 + GUIDE_SIZE * i);
        image_Guide(c, w.Saved_YG[i]);
    }
    c.seek(16172);
    c.all(w.Saved_Racking.Value, w.Saved_Racking.MotPos, w.Saved_Place, w.Saved_Cut);
    for (size_t i = 1; i < 33; i++) {
        c.seek(16180 + 8 * i);
        c(w.Saved_Trap[i].Request);
        c.At += 2;
        c(w.Saved_Trap[i].Sel_Choice);
    }
    for (T_Level& level : w.Saved_Level) image_Level(c, level);
    c.all(w.Saved_CurrentLevel, w.Saved_Racking_MotPos, w.Saved_Racking_Value);
    T_Course& course = w.Saved_Course;
    c.all(course.Needle_R, course.Needle_L);
    c.word(course.RowNum);
    c(course.Row_Max);
    c.word(course.MultiArticle);
    c.all(course.Art1_First, course.Art1_Last, course.Art2_First, course.Art2_Last, course.Art_Dist,
          course.PassNum);
    c.all(w.Saved_CarPos_R, w.Saved_CarPos_L, w.Saved_LoadUp.First, w.Saved_LoadUp.Last, w.Saved_LoadUp.Set);
    c.seek(16866);
    c.all(w.Saved_Row_Count, w.Saved_Row_Index);
    my_assert(c.At == image + FILE_SIZE);
}

i32 cancel_Panel_Saved() {
    Work.SavedPanel_State = 0;
    return remove_File(SAVED_PANEL_FILE);
}

u8 is_File_BatteryRun_Exist() { return FileExists(SAVED_PANEL_FILE); }

u8 BatteryRun_Save_File() {
    u8 image[FILE_SIZE] = {};
    image_Work(image, Work, true);
    const auto save = [&] { return replace_File(SAVED_PANEL_FILE, image, FILE_SIZE, 0644) == 0; };
    return save() || (remove_File(SAVED_PANEL_FILE) == 0 && save()); // on a full disk the old file makes room
}

u8 BatteryRun_Load_File() {
    const int file = open(SAVED_PANEL_FILE, O_RDONLY | O_CLOEXEC);
    if (file < 0) return 0;
    u8 image[FILE_SIZE + 1];
    size_t done = 0;
    while (done < sizeof image) {
        const ssize_t n = read(file, image + done, sizeof image - done);
        if (n <= 0) break;
        done += static_cast<size_t>(n);
    }
    close(file);
    if (done != FILE_SIZE) return 0; // incomplete, or another file
    const auto loaded = std::make_unique<T_Work>();
    image_Work(image, *loaded, false);
    if (loaded->Saved_CurrentLevel < 0 || loaded->Saved_CurrentLevel > 4) return 0;
    if (!std::memchr(loaded->SavedPanel_Name, 0, sizeof loaded->SavedPanel_Name)) return 0;
    image_Work(image, Work, false);
    // Older versions marked unknown guide positions in this way.
    if (YG_All.With_Motor && Work.Saved_YG_End[1].Pos_Stop == -32768) Work.Saved_Moved = 1;
    Work.RunBattery_Enable = 0;
    Work.RunBattery_Activated = 0;
    return 1;
}

// ---- Settings

static const T_Setting BATTERY_RUN[] = {{"With", SET_BOOL, &Work.RunBattery_With, 0}};

i32 init_Variables_BatteryRun() {
    Work.RunBattery_Enable = 0;
    Work.RunBattery_Activated = 0;
    Work.SavedPanel_State = 0;
    Work.SavedPanel_Name[0] = 0;
    my_assert(Config.Length >= 0);
    set_Defaults(BATTERY_RUN);
    const i32 status = read_Settings({"Security", "BatteryRun"}, BATTERY_RUN);
    if (!Work.RunBattery_With || !BatteryRun_Load_File()) cancel_Panel_Saved();
    const bool only_Saved = Work.SavedPanel_State && !YG_All.With_Motor; // no motor knows the positions
    for (i32 i = 1; only_Saved && i <= YG_All.Nb; i++) {
        YG[i].State = YG[i].State_Copy = Work.Saved_YG[i].State;
        YG[i].Pos_EndOfWork = YG[i].Pos_EndOfPass = Work.Saved_YG[i].Pos_EndOfPass;
    }
    return status;
}

i32 update_Variables_Battery() { return update_Variables_Security(); }

// ---- Running on battery

static const T_CmdStruct* executed_Pass() {
    const i32 current = CmdManage.READ_CurrentIndex;
    return current < 0 ? nullptr : &CmdStruct[current];
}

static u8 read_FromTrap_Step() {
    const T_CmdStruct* pass = executed_Pass();
    return pass && (pass->Trap_Steps[0] || pass->Trap_Steps[2]);
}
u8 read_ToTrap_Step() {
    const T_CmdStruct* pass = executed_Pass();
    return pass && (pass->Trap_Steps[1] || pass->Trap_Steps[3]);
}

static u8 is_trap_clear() {
    const T_CmdStruct* pass = executed_Pass();
    if (!pass || read_FromTrap_Step() || read_ToTrap_Step()) return 0;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        const T_YG& guide = pass->YG_Copy[i];
        if (guide.Trap.Mvt || pass->Trap_Mvt[i]) return 0;
        // The request stays when the guide has no motor or is out of service.
        const bool comes_Out = YG_All.With_Motor && is_Guide_Fitted(i);
        if (comes_Out && (guide.FromTrap_Request || pass->Trap_Word[i])) return 0;
    }
    return 1;
}

u8 RunBattery_StopPass_Requested() {
    return Work.RunBattery_Activated && McState.DirMask == 0x80 && executed_Pass() &&
           !is_pass_with_poinc(CmdManage.READ_CurrentIndex) && is_trap_clear();
}

static u8 can_go_in_BatteryRun_mode() { return Work.RunBattery_Enable && !(Comb.With && Comb.State != 0); }

i32 manage_Run_RunBatteryMode(u64 slaves, u16 id, u16 value, T_MsgRecord* message) {
    const bool stands = McState.CarMode == CAR_MODE_STOP && !Work.RunBattery_Activated;
    if (stands || !can_go_in_BatteryRun_mode()) return manage_Run_SecurityIn(slaves, id, value, message);
    if (value && id == ALIM_FAULT && !Work.RunBattery_Activated) {
        LOG_USER("Power failure in row %i", running_Pass().RowNum);
        disp_Comment(TXT_STOPPING_ON_BATTERY);
        Work.RunBattery_Activated = 1;
        set_CarVel_Decel_Battery(nullptr);
    }
    send_Now([=](i32 buffer, T_Chain& chain) {
        chain.add(cmd_Watch(buffer, ALIM_FAULT, value ^ 1, 0, 0, POS_REVERSAL));
    });
    return 0;
}

// ---- Saving and going on

static std::array<i16*, 4> cut_Zones() {
    return {&Sample.Cut_Start_1, &Sample.Cut_Length_1, &Sample.Cut_Start_2, &Sample.Cut_Length_2};
}

// guides, racking: their recorded positions are right. Otherwise they are referenced before the panel goes on.
static u8 save_Places(bool guides, bool racking) {
    Work.Saved_Racking = {Racking.Pos, racking ? Racking.MotPos.load() : i16{-32768}};
    Work.Saved_Moved = !guides;
    return BatteryRun_Save_File();
}

// False in a trial run with all guides out of service: once they are back, none stands where the panel needs it.
static bool has_Guides() {
    bool any = !YG_All.With_Motor || !YG_All.Enable;
    for (i32 i = 1; i <= YG_All.Nb; i++) any |= is_Guide_Fitted(i);
    return any;
}

void runBattery_saveState() {
    const T_CmdStruct* pass = executed_Pass();
    // Only a pass that can be found again in the program is saved: not after the last pass of a piece, and not in the
    // passes between two panels, which are generated each time. Nor passes that were inserted for yarn traps; a run may
    // end in one when the power fails after the operator has stopped it.
    if (Work.RunBattery_Activated != 1 || !(Work.Stop & STOP_NOW) || !Work.RunBattery_Enable || !pass ||
        !is_trap_clear() || !has_Guides())
        return;
    snprintf(Work.SavedPanel_Name, sizeof Work.SavedPanel_Name, "%s", name_of_Panel().c_str());
    Work.Saved_Place = static_cast<u16>(current_Sample().Bed_Offset + 1);
    const auto cut = cut_Zones();
    for (size_t i = 0; i < 4; i++) Work.Saved_Cut[i] = static_cast<i16>(*cut[i] + !i);
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        Work.Saved_YG_End[i] = {pass->YG_Pos_EndOfPass[i], pass->YG_Pos_EndOfKnit[i]};
        Work.Saved_YG[i] = pass->YG_Copy[i];
        auto& motor = Work.Saved_YG[i].Mot;
        motor.Mvt_Async_Nb_Last = motor.Mvt_Async_Nb = 0;
        motor.Mvt_Async = nullptr;
    }
    std::copy_n(pass->YF_Copy, std::size(pass->YF_Copy), Work.Saved_YF);
    Work.Saved_LoadUp = pass->LoadUp;
    Work.Saved_Racking_MotPos = pass->Racking.MotPos;
    Work.Saved_Racking_Value = pass->Racking.Value;
    for (i32 i = 1; i <= YarnTrap.Nb_R + YarnTrap.Nb_L && i < 33; i++) Work.Saved_Trap[i] = pass->Trap[i];
    Work.Saved_Course = *pass;
    Work.Saved_CarPos_R = pass->CarPos_R;
    Work.Saved_CarPos_L = pass->CarPos_L;
    Work.Saved_Row_Count = pass->Row_Count;
    Work.Saved_Row_Index = pass->Row_Index;
    for (i32 i = 0; i < 5; i++) Work.Saved_Level[i] = pass->Level[i];
    Work.Saved_CurrentLevel = pass->CurrentLevel;
    Work.SavedPanel_State = 1;
    if (!save_Places(true, true)) LOG_ERROR("Saved panel not written");
}

bool is_Its_Program(i32 runKind) {
    return runKind == RUN_KNIT && Work.SavedPanel_Name[0] && name_of_Panel() == Work.SavedPanel_Name;
}

// Restores the zone of cut needles, which is not in the program file.
static void cut_Saved_Needles() {
    const auto cut = cut_Zones();
    for (size_t i = 0; i < 4 && Work.Saved_Cut[0]; i++) *cut[i] = static_cast<i16>(Work.Saved_Cut[i] - !i);
}

// The program cursor is at the saved pass.
static u8 is_restored_pass() {
    if (Work.CurrentLevel != Work.Saved_CurrentLevel) return 0;
    for (i32 i = 0; i <= Work.CurrentLevel; i++) {
        const T_Level &now = Work.Level[i], &saved = Work.Saved_Level[i];
        if (now.Seq_Num != saved.Seq_Num || now.Step_Num != saved.Step_Num ||
            now.Call_Seq != saved.Call_Seq || now.Repeat_Done != saved.Repeat_Done)
            return 0;
    }
    return 1;
}

// Moves the program cursor to the pass after the saved one. False when the program doesn't contain it.
static bool find_Saved_Pass() {
    while (!is_restored_pass())
        if (!get_Next_Traverse()) return false;
    return get_Next_Traverse();
}

// Whether the fabric of the saved pass is that of the loaded program.
static bool has_Saved_Fabric() {
    const T_SampleData& program = current_Sample();
    const T_Course& saved = Work.Saved_Course;
    if (saved.MultiArticle != program.MultiArticle) return false;
    return saved.Art1_First == program.Article1_Left && saved.Art1_Last == program.Article1_Right &&
           (!saved.MultiArticle ||
            (saved.Art2_First == program.Article2_Left && saved.Art2_Last == program.Article2_Right));
}

// Whether the saved pass is one of the loaded program, which may be another version with the same name.
static bool holds_Saved_Pass() {
    if (!has_Saved_Fabric() || (Package.Batch && !Reload_Panel(Sample.Current))) return false;
    get_First_Traverse();
    return find_Saved_Pass();
}

bool hmi_manage_Saved_Panel(i32 runKind) {
    if (!Work.SavedPanel_State) return true;
    const bool named = is_Its_Program(runKind), goes_On = named && holds_Saved_Pass();
    if (get_Msg_Confirmation(goes_On ? TXT_RESUME_AFTER_POWER_FAILURE : TXT_GIVE_UP_PIECE,
                             TXT_PRESS_OK_TO_GO_ON, ASK_CHOICE) != 1)
        return false;
    if (named && !goes_On) Work.SavedPanel_Name[0] = 0; // the next run counts as another program's
    if (goes_On) cut_Saved_Needles();
    return true;
}

// A guide that was out of service when the panel was saved has no place in it. Now it is in service again: it is homed
// and goes to its trap. True when there is such a guide.
static bool add_Repaired_Guides() {
    bool any = false;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        T_YG& saved = Work.Saved_YG[i];
        if (saved.Enabled || !YG[i].Enabled) continue;
        const i16 trap = YG[i].Mot.Pos;
        Work.Saved_YG_End[i] = {trap, trap};
        saved.Pos_EndOfWork = saved.Pos_StartOfPass = saved.Pos_EndOfPass = saved.Pos_EndOfKnit = trap;
        saved.Enabled = 1;
        any = true;
    }
    return any;
}

i32 find_Saved_Guides() {
    if (!Work.SavedPanel_State || !YG_All.With_Motor) return 0;
    if (YG_All.Mot_Init_Flags[0] && YG_All.Mot_Init_Flags[1]) return 0;
    if (add_Repaired_Guides()) Work.Saved_Moved = 1;
    const u8 moved = Work.Saved_Moved.exchange(1); // in the file, in case the power fails while they move
    BatteryRun_Save_File();
    Work.Saved_Moved = moved;
    const i32 status = init_YarnGuides_All(0);
    if (status) Work.Saved_Moved = 1; // the position of a guide is unknown
    BatteryRun_Save_File();
    return status;
}

i32 begin_Saved_Panel(i32 runKind) {
    disable_Runbattery();
    const i32 status = find_Saved_Guides();
    if (status == 0 && !is_Its_Program(runKind)) cancel_Panel_Saved();
    return status;
}

void follow_Saved_Panel() {
    if (!Work.SavedPanel_State) return;
    if (Pass_Begun) {
        cancel_Panel_Saved();
    } else if (Work.Saved_Moved && !is_Device_Moving()) {
        const T_CmdStruct& pass = running_Pass();
        for (i32 i = 1; i <= YG_All.Nb; i++)
            if (pass.YG_Pos_StartOfPass[i] != -32768)
                Work.Saved_YG_End[i].Pos_Stop = pass.YG_Pos_StartOfPass[i];
        save_Places(true, true);
    }
}

void keep_Saved_Panel() {
    if (!Work.SavedPanel_State) return;
    for (i32 i = 1; i <= YG_All.Nb; i++) {
        // The calculated place is exact. The reported one is rounded: it is for guides that stand elsewhere.
        i16& place = Work.Saved_YG_End[i].Pos_Stop;
        const i16 reported = place_of_Guide(i, YG[i].Pos_Saved);
        if (std::abs(reported - place) > 1) place = reported;
    }
    save_Places(!YG_All.With_Motor || YG_All.Mot.State.Process == YG_MOT_SAVED, true);
    YG_All.Mot_Init_Flags[0] = YG_All.Mot_Init_Flags[1] = 0; // referenced again before the next run
}

// Restores the position of a guide and what the program had set. Its settings stay: they may have been changed since.
static void go_On(T_YG& guide, const T_YG& saved) {
    const auto take = [&](auto... fields) { ((guide.*fields = saved.*fields), ...); };
    take(&T_YG::Pos_EndOfWork, &T_YG::Pos_Saved, &T_YG::State_Copy, &T_YG::Pos_EndOfWork_Copy,
         &T_YG::Pos_First_Copy, &T_YG::Pos_Last_Copy, &T_YG::Pos_StartOfPass, &T_YG::Pos_EndOfPass,
         &T_YG::Pos_EndOfKnit, &T_YG::Pos_First, &T_YG::Pos_Last, &T_YG::Needle_Sync_First,
         &T_YG::Pos_Sync_First, &T_YG::Needle_Sync_Last, &T_YG::Pos_Sync_Last, &T_YG::State, &T_YG::ToTrap,
         &T_YG::FromTrap_Request, &T_YG::FromTrap_Needle, &T_YG::FromTrap_Target, &T_YG::FromTrap_Vel,
         &T_YG::FromTrap_Mode);
    guide.Trap.Mvt = saved.Trap.Mvt;
    auto& motor = guide.Mot;
    motor.Mvt_Async_Nb_Last = motor.Mvt_Async_Nb = 0;
    motor.Release = saved.Mot.Release;
    motor.Release_Rows = saved.Mot.Release_Rows;
    motor.Release_Row = saved.Mot.Release_Row;
    std::copy_n(saved.Mot.Plating_RL, 3, motor.Plating_RL);
    std::copy_n(saved.Mot.Plating_LR, 3, motor.Plating_LR);
}

u8 get_restorePanel_Traverse() {
    if (Work.SavedPanel_State != 1) return 0;
    if (!find_Saved_Pass()) {
        LOG_ERROR("Saved pass not found, the panel begins anew");
        cancel_Panel_Saved();
        get_First_Traverse();
        return 0;
    }
    T_CmdStruct& before = calc_Pass();
    before.DirIndexMask = 0x80;
    before.Dir = -1;
    before.Racking.MotPos = static_cast<i16>(Work.Saved_Racking_MotPos);
    before.Racking.Value = Work.Saved_Racking_Value;
    static_cast<T_Course&>(before) = Work.Saved_Course;
    before.CarPos_L = Work.Saved_CarPos_L;
    before.CarPos_R = Work.Saved_CarPos_R;
    Work.Row_Count = Work.Saved_Row_Count;
    Work.Row_Index = Work.Saved_Row_Index;
    for (i32 i = 1; i <= YG_All.Nb; i++) go_On(YG[i], Work.Saved_YG[i]);
    for (i32 i = 1; i <= YarnTrap.Nb_R + YarnTrap.Nb_L && i < 33; i++) {
        YarnTrap.TrapMot[i].Request = static_cast<u16>(Work.Saved_Trap[i].Request);
        YarnTrap.TrapMot[i].Sel_Choice = Work.Saved_Trap[i].Sel_Choice;
    }
    go_On_YarnFeeders(Work.Saved_YF);
    LoadUp.Range = Work.Saved_LoadUp;
    Pass_Begun = 0;
    save_Places(false, false); // the first pass moves the guides and the bed
    return 1;
}
