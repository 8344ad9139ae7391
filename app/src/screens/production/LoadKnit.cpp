// Brings a knitting program into the machine. The chosen file is first copied to "__tmp__.pms" and its header tested.
// Then the loaded program is stored and closed, and the copy is read, tested against comb, yarn guides and sinkers, and
// gets its working name. When any of this fails, the program loaded before is opened again.
#include "Files.h"
#include "Log.h"
#include "config/Sample.h"
#include "devices/fabric/Comb.h"
#include "devices/knitting/Sinker.h"
#include "devices/yarn/YarnGuides.h"
#include "gui/utf8.h"
#include "hmi/HMI_Busy.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Prompt.h"
#include "hmi/Questions.h"
#include "hmi/Zones.h"
#include "network/Network.h"
#include "program/Load.h"
#include "program/MDP.h"
#include "program/Order.h"
#include "program/Package.h"
#include "program/RackingMDP.h"
#include "program/Save.h"
#include "records/Machine.h"
#include "records/McState.h"
#include "records/Package.h"
#include "records/Racking.h"
#include "records/Sample.h"
#include "records/Screen.h"
#include "records/Work.h"
#include "screens/HMI_Icons.h"
#include "screens/production/LastWork.h"
#include "screens/production/LoadFile.h"
#include "screens/production/Production.h"
#include "screens/production/Storage.h"
#include <cstdio>
#include <cstring>
#include <string>
#include <strings.h>
#include <unistd.h>

// Runs one load from the choice of a file to the message about its outcome, with a T_Load record
// carrying name, result and return key from step to step. The operator's choice and the network's
// file both end up as the temporary copy, which ctrl_DEZ_File tests while the old program is still
// open. install_File then swaps the programs: replace_Program opens the copy, and either
// keep_Program and begin_Order make it the working one or return_to_Previous goes back.
// Sample.Name is shared state: it is empty from the end of replace_Program until one of these two
// sets it.
static constexpr u32 FORMAT_MODEL = 707, FORMAT_MIN = 722, FORMAT_WITH_LEVEL = 800;

namespace {
// State of one load, created by hmi_Load_Knit and handed to each step. Result begins as what the
// choice gave, is replaced by the header test, and after that by the outcome of the installation.
struct T_Load {
    std::string Chosen; // with its extension, without it once installed
    std::string Previous;
    // False when the caller named a production file: then nobody is asked about keeping the
    // previous program, and its parameters are not carried over.
    bool Interactive = true;
    bool Production_Before = false; // over the network, when the screen opened
    bool Delivered = true;          // not a working copy of this machine
    i32 Result = 0;
    u16 Key = KEY_ESC;

    // Still works after keep_Program has shortened Chosen, since only the end of the name is cut:
    // ".prod/x.pms" becomes ".prod/x".
    bool is_Production_File() const { return Chosen.find(".prod/") != std::string::npos; }
};
} // namespace

static std::string without_Extension(const std::string& name) {
    // Takes the extension as a dot and three letters without looking at it: "x.pms" gives "x".
    // Names shorter than four characters give an empty string.
    return name.size() < 4 ? std::string() : name.substr(0, name.size() - 4);
}
static void remove_or_Report(const std::string& path) {
    if (remove_File(path.c_str()) != 0) perror("rm");
}
static bool move_File(const std::string& from, const std::string& to) {
    // rename works only inside one file system, so both paths must lie on the same one.
    if (rename(from.c_str(), to.c_str()) == 0) return true;
    LOG_ERROR("Erreur : rename %s", to.c_str());
    return false;
}
static void set_SampleName(const std::string& name) {
    snprintf(Sample.Name, sizeof Sample.Name, "%s", name.c_str());
}
static void forget_Sample() {
    Sample.Name[0] = 0;
    disp_Header();
}

// ---- Choice

static void choose_Program(T_Load* load) {
    char name[FILE_NAME_SIZE] = "";
    u16 key = KEY_ESC;
    // The key stays KEY_ESC unless an icon key ended the browser; only such a key is passed on, so
    // that the caller can go to that page.
    cat_Prompt(MENU_PROGRAM);
    load->Result = load_File(name, LOAD_PROGRAM, 1, &key);
    load->Chosen = name;
    clear_AllFunctions(); // those of the browser
    if (is_IconKey(key)) load->Key = key;
    if (load->Result == LOAD_DONE && ends_with(name, ".pms")) load->Delivered = false;
    if (load->Result != LOAD_NO_PRODUCTION) return;
    // With network production on at the opening of the screen, the loaded program belonged to it,
    // so its name goes as well.
    if (load->Production_Before) forget_Sample();
    if (NC_Production_Enabled()) {
        NC_Enable_Production(0);
        get_Alarm_Confirmation(ALARM_NO_NETWORK_PRODUCTION, TXT_PRESS_OK, ASK_OK);
        disp_Header();
    }
}

static bool take_Production_File(T_Load* load, const char* name) {
    // Set before the steps that can fail, because a successful load from the network returns
    // KEY_NONE to the caller. Only show_Result, install_File or a refused header turn it into
    // KEY_ESC.
    load->Key = KEY_NONE;
    load->Result = LOAD_DONE;
    load->Chosen = (".prod/" + std::string(name)).substr(0, FILE_NAME_SIZE - 1);
    // The order matters: the cache must have arrived before the file can be copied out of it, and
    // the && skips the copy when the wait fails.
    return NC_Load_Cache_with_Delay() == 0 &&
           cp((WORK_DIR ".prod/" + std::string(name)).c_str(), TMP_FILE) == 0;
}

// ---- Installation

static void refuse_File(const T_Load& load) {
    // At this point the old program is still open and its file untouched, so dropping the copy is
    // enough. Only a file that came from the network also ends network production.
    remove_or_Report(TMP_FILE);
    if (!NC_Production_Enabled() || !load.is_Production_File()) return;
    NC_Enable_Production(0);
    if (load.Production_Before) forget_Sample();
}

// Expects the unpacked batch in PACK_TEST_DIR. The batch directory is cleared first, so that
// nothing of the batch before mixes with the files moved in. Returns what open_PACK_Files gives, 0
// for success.
i32 open_NewBatch() {
    Package.Batch = 1;
    ctrl_Clear_BatchDir(1);
    move_File(PACK_TEST_DIR, PACK_DIR);
    const i32 result = open_PACK_Files();
    const char* picture = PACK_DIR "/sample1.png";
    if (FileExists(picture)) cp(picture, PREVIEW_FILE);
    return result;
}

// Opens a single program under a name without extension. The batch marks are cleared before the
// file is read, so that it is not taken for part of a batch.
i32 open_Program(const std::string& name) {
    snprintf(current_Sample().Name, sizeof current_Sample().Name, "%s", name.c_str());
    Package.Batch = 0;
    Package.Common_Pms = 0;
    const i32 result = open_DEZ_File();
    // A program that opens but brings no parameters at all counts as damaged.
    return result == 0 && ModDefParams.Nb == 0 ? i32{LOAD_DAMAGED} : result;
}

// Closes the old program and reads the new one.
static i32 replace_Program(T_Load* load, bool batch) {
    // The name is kept here first, because Sample.Name is overwritten below and both
    // remove_Previous_File and return_to_Previous need it. The parameters are saved next, while
    // the old program is still open.
    load->Previous = Sample.Name;
    MDP_Save_Current();
    close_DEZ_File(1); // saves it with its order
    // Until the new program names its own.
    Sample.Cut_Start_1 = Sample.Cut_Length_1 = Sample.Cut_Start_2 = Sample.Cut_Length_2 = 0;
    set_SampleName(TMP_NAME ".pms");
    remove(PREVIEW_FILE);
    Package.Current = 0;
    i32 result = batch ? open_NewBatch() : open_Program(TMP_NAME);
    if (result == 0) { // Each check records what does not fit, for the operator's list: all of them run.
        // When several checks fail, the last one decides the result: a program that fits neither
        // comb nor sinkers gives LOAD_SINKER.
        if (!Comb_Check()) result = LOAD_COMB;
        if (!YG_Type_Check()) result = LOAD_GUIDES;
        if (!Sinker_Check()) result = LOAD_SINKER;
    }
    set_YG_PlatingWeawed_Offset_Cste_YarnFeeding();
    // The new program has no working name yet. keep_Program gives it one, or return_to_Previous
    // puts the old one back.
    Sample.Name[0] = 0;
    return result;
}

static void remove_Previous_File(const T_Load& load, const std::string& base) {
    const std::string old_base = without_Extension(load.Previous);
    if (load.Previous.empty()) return;
    // Both comparisons together ask for equal names without the extension. With "x12.pms" before
    // and "x1" now, the first holds, but "x1" does not begin with "x12", so they are different
    // programs.
    if (load.Previous.compare(0, base.size(), base) == 0 && base.compare(0, old_base.size(), old_base) == 0)
        return; // the same program
    bool remove_It = false;
    switch (FileManage.Keep_DEZ_Files) {
    case KEEP_NEVER: remove_It = true; break;
    case KEEP_ALWAYS: remove_It = load.Production_Before; break;
    case KEEP_ASK:
        remove_It = true;
        // Without a question the old file goes: a network production is not kept, and in a load
        // from the network nobody is asked.
        if (!load.Production_Before && load.Interactive) {
            const std::string question =
                load.Previous + ": " + comment_Text(TXT_KEEP_PREVIOUS_PROGRAM) + " ?";
            remove_It = get_Str_Confirmation(question.c_str(), TXT_OK_KEEPS_CHANGES, ASK_CHOICE) != 1 &&
                        McState.Run; // not when the machine went off before anybody answered
        }
        break;
    default: break;
    }
    if (remove_It) remove_or_Report(WORK_DIR + load.Previous);
    clear_Menu();
}

// The program fits: it gets its working name. False when it can't be stored.
static bool keep_Program(T_Load* load, bool batch) {
    std::string base = without_Extension(load->Chosen);
    const char* kind = batch ? ".bma" : ".pms";
    if (is_Hidden((base + kind).c_str())) base += '_'; // the browser would not list it
    const std::string name = base + kind;
    if (!batch) {
        // Marked as modified so that the save really writes the panel. It has to go into the
        // temporary file before that file is moved to its final name.
        DEZ.Modified = 1;
        if (save_DEZ_Panel() != 0) return false;
    }
    // The last step that can fail. The previous file is removed only after it, so a failed load
    // can still return to that file.
    if (put_in_Place(TMP_FILE, (WORK_DIR + name).c_str()) != 0) return false;
    load->Chosen = base;
    end_init();
    clear_Menu();
    remove_Previous_File(*load, base);
    set_SampleName(name);
    if (!batch) snprintf(Sample.Data[Sample.Current].Name, sizeof Sample.Data[0].Name, "%s", base.c_str());
    load->Result = LOAD_DONE;
    // A program from a storage ends network production; one from the production cache leaves it as
    // it is.
    if (!load->is_Production_File()) NC_Enable_Production(0);

    const u32 format = DEZ_Header_Verify.Format_Min.Program;
    const T_Header_Pair& level = DEZ_Header_Verify.Appl_Version;
    // The program stays installed in both cases; the result only leads to a message and keeps
    // carry_Parameters from running. The two tests exclude each other, as no format is below 722
    // and above 800 at once.
    if (format < FORMAT_MIN) load->Result = LOAD_OLD_FORMAT;
    if (format > FORMAT_WITH_LEVEL && level.Machine < level.Program) load->Result = LOAD_NEW_SOFTWARE;
    return true;
}

// Closes what was read of the new program and opens the previous one as it was stored.
static void return_to_Previous(const T_Load& load) {
    close_DEZ_File(0);
    remove(TMP_FILE); // else the chooser would offer it
    if (NC_Production_Enabled()) NC_Enable_Production(0);
    // Opening the previous program can fill this record anew, so the refused program's values are
    // put aside and restored for show_Result.
    const T_DEZ_Header_Verify refused = DEZ_Header_Verify; // the operator's list of what does not fit
    set_SampleName(load.Previous);
    if (Sample.Name[0]) open_LastWork();
    DEZ_Header_Verify = refused;
    // Asked again after open_LastWork and not in an else branch: whenever no program is named at
    // this point, the counters start from zero.
    if (!Sample.Name[0]) reset_Counters();
}

// Continues the stored order if it belongs to this program, else begins a new one.
static void begin_Order() {
    if (!take_Order()) {
        reset_Counters();
        Reset_Batch_Counters();
    }
    choose_First_Panel();
    keep_Order();
}

static void install_File(T_Load* load, bool batch) {
    const i32 failure = replace_Program(load, batch);
    if (failure == 0 && keep_Program(load, batch)) {
        begin_Order();
    } else {
        // A failure of 0 here means that the program fitted but keep_Program could not store it.
        // -1 comes from opening the files; other values, such as LOAD_COMB, already name their
        // reason.
        load->Result = failure == 0 ? LOAD_NOT_STORED : failure == -1 ? i32{LOAD_DAMAGED} : failure;
        load->Key = KEY_ESC;
        return_to_Previous(*load);
    }
    disp_Header();
    update_Variables_Knit();
    // After the order was taken or reset, so that the number from the network wins over what that
    // step left.
    if (NC_Production_Enabled()) Work.Pieces_ToDo = static_cast<i16>(NC_Get_Panel_Nb());
}

// ---- Afterwards

template <class... Args> static void confirm_Comment(i32 comment, const Args&... args) {
    // The text from the table serves as the format, so the arguments must match its placeholders
    // in number and type.
    char format[TEXT_SIZE];
    get_TextComment(comment, format);
    {
        // The lock covers only the filling of the shared comment text. It is released before the
        // wait for the operator, which would otherwise hold up everything else that draws.
        DisplayLock lock(mutex_Display);
        utf8_snprintf(Screen.Comment.Text, TEXT_SIZE, format, args...);
    }
    get_UserConfirmation_String();
    clear_Comment();
}

static void show_Result(T_Load* load) {
    char version[24];
    switch (load->Result) {
    case LOAD_MISMATCH: {
        const bool shown = Aff_Incompatibility_Config_DEZ(load->Result) >= 1;
        get_Confirmation(shown ? TXT_PROGRAM_OF_OTHER_MACHINE : TXT_NO_USABLE_PROGRAM, ASK_OK);
        break;
    }
    case LOAD_COMB:
    case LOAD_GUIDES:
    case LOAD_SINKER:
        Aff_Incompatibility_Config_DEZ(load->Result);
        get_UserConfirmation(TXT_PROGRAM_OF_OTHER_MACHINE);
        break;
    case LOAD_OLD_MODEL: confirm_Comment(TXT_PROGRAM_TOO_OLD, FORMAT_MODEL / 100, FORMAT_MODEL % 100); break;
    case LOAD_DAMAGED: get_Confirmation(TXT_NO_USABLE_PROGRAM, ASK_OK); break;
    case LOAD_NOT_STORED: get_Confirmation(TXT_COPYING_FAILED, ASK_OK); break;
    case LOAD_NEW_SOFTWARE: {
        const u32 level = DEZ_Header_Verify.Appl_Version.Program;
        // Level 812 reads "8.12.1".
        snprintf(version, sizeof version, "%u.%u.1", level / 100, level % 100);
        confirm_Comment(TXT_NEEDS_NEWER_APPLICATION, version);
        break;
    }
    case LOAD_OLD_FORMAT:
        snprintf(version, sizeof version, "%u.%u", FORMAT_MIN / 100, FORMAT_MIN % 100);
        confirm_Comment(TXT_FORMAT_TOO_OLD, version);
        return; // load->Key stays
    default: return;
    }
    load->Key = KEY_ESC;
}

// The operator's values for the program that was loaded before may serve the new one too.
static void carry_Parameters(const T_Load& load) {
    // Called only after LOAD_DONE in a load by the operator. MDP_Check_Update runs first with 0 to
    // get the number of values for the question, and with 1 only once it is settled that they are
    // carried.
    if (!MDP_Files_Compatible(load.Previous.c_str(), load.Chosen.c_str())) return;
    i32 count = 0;
    if (MDP_Check_Update(0, &count) == 0 || count == 0) return;
    bool carry = true;
    if (!NC_Production_Started() && !Package.Batch) {
        char text[TEXT_SIZE], question[TEXT_SIZE + 20];
        get_TextComment(TXT_CONFIRM_CARRY_OVER, text);
        snprintf(question, sizeof question, "%s (%i)", text, count);
        // 0 carries without asking, 1 asks, and any other setting carries nothing. In a batch or a
        // started network production this is not consulted and the values are carried.
        carry = FileManage.Keep_MDP_Confirm == 0 ||
                (FileManage.Keep_MDP_Confirm == 1 &&
                 get_Str_Confirmation(question, TXT_PRESS_OK, ASK_CHOICE) == 1);
    }
    if (carry) MDP_Check_Update(1, &count);
}

u16 hmi_Load_Knit(const char* production_file) {
    T_Load load;
    load.Production_Before = NC_Production_Enabled();
    load.Interactive = !production_file || !*production_file;
    reset_Stats_Current();
    if (load.Interactive)
        choose_Program(&load);
    else if (!take_Production_File(&load, production_file))
        return KEY_ESC;
    NC_Set_Filename(load.Chosen.c_str(), "");

    if (load.Result == LOAD_DONE) {
        disp_ProcessRunning();
        init_Incompatibility_Check();
        // Tests the copy only. A result of 2 means a batch, another result from 1 up a single
        // program, and anything lower leaves the loaded program in place.
        load.Result = ctrl_DEZ_File(TMP_NAME ".pms");
        if (load.Result >= 1) {
            install_File(&load, load.Result == 2);
        } else {
            load.Key = KEY_ESC;
            refuse_File(load);
        }
        end_init();
        clear_Menu();
        show_Result(&load);
        if (load.Result == LOAD_DONE && Racking.Racking_Machine_Correction) {
            Update_Racking_MDP();
            if (load.Delivered) Load_Racking_MDP();
        }
        if (load.Result == LOAD_DONE && load.Interactive) carry_Parameters(load);
    }
    MDP_Remove_Current();
    Update_Icon_Menu();
    // For the operator, keys other than icon keys become KEY_ESC. A load from the network returns
    // its key unchanged, so its caller can tell KEY_NONE from KEY_ESC.
    return load.Interactive && !is_IconKey(load.Key) ? u16{KEY_ESC} : load.Key;
}

i32 init_Run_Knit() {
    // A run may begin only with all four phases clear. It then starts directly with the sample,
    // without press-on or comb before it.
    my_assert(!(Work.PressOn || Work.WithComb || Work.Sample || Work.PressOff));
    Work.Sample = 1;
    return 0;
}
