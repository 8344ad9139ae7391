/*
 * Moves a batch between its two text files and `Package`, with the transition settings in
 * `Adapt.Param`. Reading goes line by line through read_Batch_Text, and the keyword decides which
 * reader picks its values out by key. def.txt comes first, because work.txt only adds progress to
 * the panels described there. The guides of the transition are read by a separate call. Saving
 * edits the settings within the existing def.txt but writes work.txt from scratch.
 */
#include "program/BatchText.h"
#include "Files.h"
#include "program/Guides.h"
#include "program/MDP.h"
#include "program/Package.h"
#include "program/ParkPos.h"
#include "records/Adapt.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <algorithm>
#include <climits>
#include <cstring>
#include <strings.h>

namespace {
#define DEF_FILE PACK_DIR "/def.txt"
#define WORK_FILE PACK_DIR "/work.txt"
// The text limits include the closing zero: TEXT_LIMIT admits 119 characters.
constexpr size_t PIECE = 200, TEXT_LIMIT = 120, DATE_LIMIT = 12, GUIDES_LIMIT = 40;
constexpr i16 CYCLES_MAX = 200; // that the operator can ask for

// The numbers among the settings of the transitions, in the order and on the lines in which they are written.
auto& Param = Adapt.Param;
// Reading and writing both walk this table, so a new setting needs only an entry here. The last
// entry must end its line, or the text would lack its closing bracket.
const struct {
    const char* Key;
    i16* Field;
    bool Ends_Line;
} SETTINGS[] = {{"stitch", &Param.Stitch_Adaptation, false},
                {"jersey_stitch", &Param.Stitch_Jersey, false},
                {"stitch_reception", &Param.Stitch_Reception, true},
                {"stitch_transf", &Param.Stitch_Transmission, false},
                {"stitch_pressoff", &Param.Stitch_PressOff, true},
                {"interlock_nbcyclelen", &Param.Cycles_Interlock, false},
                {"protection_nbcyclelen", &Param.Cycles_ProtLock, false},
                {"jersey_nbcyclelen", &Param.Cycles_Jersey, true},
                {"car_speed", &Param.Speed_Car, false},
                {"jersey_edge", &Param.Edge, false},
                {"tkdw_up_speed", &Param.Speed_TkDw, true}};
}

// ---- Values

bool read_Batch_Text(const char* path, const std::function<bool(const char*)>& each) {
    FILE* file = fopen(path, "r");
    if (!file) return false;
    char line[PIECE];
    // Skips comments and empty lines, which hold only the line feed. When `each` stops the
    // reading, the result is still true.
    while (fgets(line, sizeof line, file))
        if (line[0] != '/' && strlen(line) >= 2 && !each(line)) break;
    fclose(file);
    return true;
}

const char* find_def_Value(const char* line, const char* key) {
    const char* found = stristr(line, key);
    while (found && (found == line || !strchr("( ,", found[-1]))) found = strstr(found + 1, key);
    // A match counts only behind a bracket, blank or comma. So "stitch=" isn't found inside
    // "jersey_stitch=", which has an underscore before it.
    return found ? found + strlen(key) : nullptr;
}

u8 get_def_bool_param(const char* line, const char* key, u8* value) {
    const char* text = find_def_Value(line, key);
    for (const char* word : {"FALSE", "TRUE"})
        if (text && strncasecmp(text, word, strlen(word)) == 0) {
            *value = word[0] == 'T';
            return 1;
        }
    return 0;
}

u8 get_def_str_param(const char* line, const char* key, char* text, size_t limit) {
    text[0] = 0;
    const char* start = find_def_Value(line, key);
    if (!start || (*start != '"' && *start != '[')) return 0;
    const char* end = strchr(start + 1, *start == '"' ? '"' : ']');
    if (!end) return 0;
    *start == '"' ? start++ : end++;
    // Quotes are dropped but square brackets kept: "Sleeve" comes back as Sleeve, [1,2] as [1,2].
    // Callers can thus tell a list by its first character.
    const size_t length = static_cast<size_t>(end - start);
    // A text that is too long isn't cut; it counts as missing and `text` stays empty.
    if (length >= limit) return 0;
    memcpy(text, start, length);
    text[length] = 0;
    return 1;
}

// ---- Reading

// The panel number of a statement ("file="); 0 when the batch can't have this number. False without a number.
static bool get_Panel(const char* line, i32* panel) {
    i32 number;
    if (!get_def_int_param(line, "file=", &number)) return false;
    *panel = number >= 1 && number <= PANELS_MAX ? number : 0;
    return true;
}

static void read_Panel(const char* line, i32* number) {
    // A panel with an unusable number is counted although nothing is stored for it, so a batch
    // with too many panels exceeds PANELS_MAX and is refused in read_DEF_File. A statement without
    // "file=" isn't counted and adds to the panel named last.
    const bool counts = get_Panel(line, number);
    if (counts) Package.Nb++;
    if (!*number) return;
    T_PackagePanel& panel = Package.Panel[*number];
    // A fresh start: the whole counter is set as the cycle and none is done. work.txt may replace
    // both afterwards.
    if (get_def_int_param(line, "counter=", &panel.Counter)) {
        panel.Cycle = panel.Counter;
        panel.Current = 0;
    }
    get_def_str_param(line, "modname=", panel.ModName, TEXT_LIMIT);
    get_def_str_param(line, "info=", panel.Info, TEXT_LIMIT);
}

// Reads the guides of the transition, "[1,2,3]": numbers of the common program. Unsuitable guides are left out.
static void read_Guides(const char* list) {
    // `text` stands on the bracket or comma before a number. With suitable guides, "[4,5]" puts
    // the first into YGs[0] and the second into YGs[1], and Nb_Systems ends at 2. Guides after the
    // third are dropped.
    bool first = true;
    for (const char* text = list; text && *text && *text != ']'; first = false) {
        const i32 guide = machine_Guide(std::atoi(text + 1), 0);
        text = strpbrk(text + 1, ",]");
        if (first) Param.Nb_Systems = 1;
        if (!can_be_Adapt_YG(guide, first ? 0 : Param.Nb_Systems)) continue;
        if (first)
            Param.YGs[0] = static_cast<i16>(guide);
        else if (Param.Nb_Systems < 3)
            Param.YGs[Param.Nb_Systems++] = static_cast<i16>(guide);
    }
}

static void read_Transition(const char* line) {
    // Runs once for each adaptation line, and a key that is missing leaves its field alone. So the
    // settings may be spread over several lines.
    get_def_int_param(line, "adapttype=", &Param.Mode);
    get_def_bool_param(line, "jersey_with=", &Param.With_Jersey);
    get_def_bool_param(line, "jersey_front=", &Param.Jersey_Front);
    for (const auto& setting : SETTINGS)
        get_def_int_param(line, (std::string(setting.Key) + "=").c_str(), setting.Field);
    for (i16* cycles : {&Param.Cycles_Interlock, &Param.Cycles_ProtLock, &Param.Cycles_Jersey})
        *cycles = std::clamp<i16>(*cycles, 0, CYCLES_MAX);
    Param.Edge = std::max<i16>(Param.Edge, 1);
}

void read_Transition_Guides() {
    read_Batch_Text(DEF_FILE, [](const char* line) {
        char guides[GUIDES_LIMIT];
        // The bracket is checked because a quoted text would be accepted by get_def_str_param too.
        if (begins_with(line, "adaptation(") && get_def_str_param(line, "adaptygs=", guides, sizeof guides) &&
            guides[0] == '[')
            read_Guides(guides);
        return !begins_with(line, "End");
    });
}

static void read_Param(const char* line, i32 panel) {
    i32 ident, common;
    if (!panel || !get_def_int_param(line, "ident=", &ident) ||
        !get_def_int_param(line, "idx_common=", &common))
        return;
    // Idents count down from 35536: ident=35530 gives entry 6. With idx_common=8 the panel's entry
    // 6 then refers to shared parameter 8, and slot 0 maps 8 to itself. The 64-bit type keeps the
    // subtraction from overflowing. ModDefParams must be filled beforehand, since its count limits
    // both indexes.
    const i64 entry = i64{35536} - ident;
    if (entry < 0 || entry >= ModDefParams.Nb || common < 0 || common >= ModDefParams.Nb) return;
    Package.Panel[panel].DefParams[entry] = static_cast<u16>(common);
    Package.Panel[0].DefParams[common] = static_cast<u16>(common);
    keep_Program_Param(&Sample.Data[panel], &ModDefParams.Param[common]);
}

void read_Work(const char* line) {
    i32 number = 0;
    if (!begins_with(line, "work(") || !get_Panel(line, &number) || !number) return;
    T_PackagePanel& panel = Package.Panel[number];
    // A value outside its limits is ignored, not clamped: cycle=-1 keeps the cycle set from
    // "counter=". The upper limit for the cycle uses that counter too, so def.txt must have been
    // read.
    get_def_int_param(line, "current=", &panel.Current, 0, INT16_MAX);
    get_def_int_param(line, "cycle=", &panel.Cycle, 0, std::max<i16>(panel.Counter, PIECES_MAX));
    for (const auto& [key, field] :
         {std::pair("done=", &panel.Done), std::pair("total=", &panel.Total), std::pair("min=", &panel.Min),
          std::pair("last=", &panel.Last), std::pair("last_unstop=", &panel.Last_Unstop),
          std::pair("nbpass=", &panel.NbPass)})
        get_def_int_param(line, key, field, 0, INT32_MAX);
}

i32 read_DEF_File() {
    Package.Nb = Package.Max_Length_Sel = Package.YG_Ext_Right = Package.YG_Ext_Left = 0;
    for (char* text : {Package.FileName, Package.Config, Package.Info, Package.Date}) text[0] = 0;
    // Lives across lines: "defparams( file=1 )" selects the panel to which the following
    // "defparam(" lines belong.
    i32 panel = 0;
    const bool found = read_Batch_Text(DEF_FILE, [&](const char* line) {
        if (begins_with(line, "End")) return false;
        if (begins_with(line, "file(")) {
            read_Panel(line, &panel);
        } else if (begins_with(line, "title(")) {
            get_def_str_param(line, "filename=", Package.FileName, TEXT_LIMIT);
            get_def_str_param(line, "config=", Package.Config, TEXT_LIMIT);
            get_def_str_param(line, "info=", Package.Info, TEXT_LIMIT);
            get_def_str_param(line, "date=", Package.Date, DATE_LIMIT);
        } else if (begins_with(line, "params(")) {
            get_def_int_param(line, "max_length_sel=", &Package.Max_Length_Sel);
            get_def_int_param(line, "yg_ext_right=", &Package.YG_Ext_Right);
            get_def_int_param(line, "yg_ext_left=", &Package.YG_Ext_Left);
        } else if (begins_with(line, "adaptation(")) {
            read_Transition(line);
        } else if (begins_with(line, "defparams(")) {
            get_Panel(line, &panel);
        } else if (begins_with(line, "defparam(")) {
            read_Param(line, panel);
        }
        return true;
    });
    if (!found || Package.Nb < 1 || Package.Nb > PANELS_MAX) return -1;
    // The result is ignored on purpose: without work.txt the panels keep the starting values from
    // def.txt.
    read_Batch_Text(WORK_FILE, [](const char* line) {
        read_Work(line);
        return true;
    });
    return 0;
}

// ---- Writing

// The number of a machine guide in the common program, 0 = none. The current program may be a transition.
static i32 program_Number(i32 guide) {
    for (i32 number = 1; number <= Sample.Data[0].NbYG; number++)
        if (get_yg_model_to_motor(number, 0) == guide) return number;
    return 0;
}

std::string write_adapt_params() {
    const auto flag = [](u8 on) { return on ? "TRUE" : "FALSE"; };
    std::string guides;
    // Guides are stored as machine numbers but written as numbers of the common program. One
    // without such a number is left out; if none remains, the list becomes [0].
    for (i32 i = 0; i < Param.Nb_Systems && i < 3; i++)
        if (const i32 number = Param.YGs[i] ? program_Number(Param.YGs[i]) : 0)
            guides += (guides.empty() ? "" : ",") + std::to_string(number);
    std::string text = "adaptation( adapttype=" + std::to_string(Param.Mode) + ", adaptygs=[" +
                       (guides.empty() ? "0" : guides) + "], jersey_with=" + flag(Param.With_Jersey) +
                       ", jersey_front=" + flag(Param.Jersey_Front) + " )\n";
    // `before` is either the opening of a new line or the comma between two settings, as in
    // "adaptation( stitch=230, jersey_stitch=...".
    const char* before = "adaptation( ";
    for (const auto& setting : SETTINGS) {
        text += before + (std::string(setting.Key) + "=") + std::to_string(*setting.Field);
        if (setting.Ends_Line) text += " )\n";
        before = setting.Ends_Line ? "adaptation( " : ", ";
    }
    return text;
}

i32 replace_Text(const char* path, const std::string& text) {
    return replace_File(path, reinterpret_cast<const u8*>(text.data()), static_cast<i32>(text.size())) ? -1
                                                                                                       : 0;
}

// The settings stand once: in the place of the first old ones, or before the end.
static i32 save_Def() {
    FILE* file = fopen(DEF_FILE, "r");
    if (!file) return -1;
    std::string text;
    bool written = false;
    const auto write_Settings = [&](const char* behind) {
        if (!written) text += write_adapt_params() + behind;
        written = true;
    };
    char line[PIECE];
    // Longer lines arrive in pieces without a line feed and are joined again by plain appending.
    while (fgets(line, sizeof line, file)) {
        if (begins_with(line, "adaptation(")) {
            write_Settings("");
            continue;
        }
        if (begins_with(line, "end") && written) continue;
        // The settings must stand before "End", because the readers stop there.
        if (begins_with(line, "End") || begins_with(line, "end")) write_Settings("\n");
        text += line;
    }
    // Must be asked before the file is closed. After a read error `text` may be incomplete and
    // mustn't replace the file.
    const bool whole = !ferror(file);
    fclose(file);
    // Without this, settings added at the end would stick to an unfinished last line.
    if (!written && !text.empty() && text.back() != '\n') text += '\n';
    write_Settings("\n");
    return whole ? replace_Text(DEF_FILE, text) : -1;
}

std::string text_of_Work() {
    std::string text;
    for (i32 i = 1; i <= Package.Nb; i++) {
        const T_PackagePanel& panel = Package.Panel[i];
        char line[PIECE];
        // At most about 170 characters, even with the longest numbers, so a line fits the buffer
        // and is read back in one piece.
        snprintf(line, sizeof line,
                 "work(file=%i, current=%hi, cycle=%hi, done=%i, total=%i, min=%i, last=%i, last_unstop=%i, "
                 "nbpass=%i)\n",
                 i, panel.Current, panel.Cycle, +panel.Done, +panel.Total, +panel.Min, +panel.Last,
                 +panel.Last_Unstop, +panel.NbPass);
        text += line;
    }
    return text;
}

i32 save_DEF_File() {
    const i32 description = save_Def();
    // Progress is written even when the description couldn't be saved; either failure gives -1.
    return replace_Text(WORK_FILE, text_of_Work()) ? -1 : description;
}
