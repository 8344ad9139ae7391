/*
 * Carries out text commands on the simulated machine: they press buttons, move and break parts,
 * and show its state. A command comes through a named pipe (panel_Serve) or straight from a test
 * (sim_Panel), and both take a Sim_Access before they call panel_Do. That splits the line into
 * words and calls the function of the matching row in COMMANDS, or else tries the words in
 * SWITCHES. An empty answer means done, one that begins with "?" means refused, and other text is
 * what was asked for.
 */
#include "Panel.h"
#include "Boards.h"
#include "Carriage.h"
#include "Clock.h"
#include "Devices.h"
#include "Fabric.h"
#include "Guides.h"
#include "Inputs.h"
#include "Machine.h"
#include "Motors.h"
#include "Noticed.h"
#include "Passes.h"
#include "Simulation.h"
#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <fcntl.h>
#include <fstream>
#include <iterator>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

using Words = std::vector<std::string>;

// Declared apart from its definition because GCC takes an attribute after the parameters only on a
// declaration.
static void print(std::string& text, const char* format, ...) __attribute__((format(printf, 2, 3)));
static void print(std::string& text, const char* format, ...) {
    // One call adds at most 199 characters. What is longer is cut, a newline at its end included,
    // so long lists are built from many calls.
    char line[200];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    text += line;
}

// ---- Buttons, covers, supply: a word and its state set the level of an input

static constexpr struct {
    // The level is the one the input gets, not "on" as a person sees it: "air off" sets 1, while
    // "general off" sets 0.
    const char *verb, *object;
    u16 id;
    i32 level;
} SWITCHES[] = {
    {"press", "MAN", MAN_BUTTON, 1},
    {"release", "MAN", MAN_BUTTON, 0},
    {"press", "AUTO", AUTO_BUTTON, 1},
    {"release", "AUTO", AUTO_BUTTON, 0},
    {"press", "CLOSE", TKDW_UP_BUTTON_CLOSE, 1}, // take-down rollers
    {"release", "CLOSE", TKDW_UP_BUTTON_CLOSE, 0},
    {"press", "OPEN", TKDW_UP_BUTTON_OPEN, 1},
    {"release", "OPEN", TKDW_UP_BUTTON_OPEN, 0},
    {"press", "ACK", ACK_BUTTON, 1},
    {"release", "ACK", ACK_BUTTON, 0},
    {"press", "STOP", STOP_EM, 1}, // emergency stop
    {"release", "STOP", STOP_EM, 0},
    {"cover", "open", COVER_SEC, 1},
    {"cover", "closed", COVER_SEC, 0},
    {"upcover", "open", OPTICAL_UP_YARN_SEC, 1},
    {"upcover", "closed", OPTICAL_UP_YARN_SEC, 0},
    {"air", "off", AIR_SEC, 1},
    {"air", "on", AIR_SEC, 0},
    {"general", "off", GENERAL_ON, 0},
    {"general", "on", GENERAL_ON, 1},
    {"machine", "off", MACHINE_ON, 0},
    {"machine", "on", MACHINE_ON, 1},
    {"supply", "fault", ALIM_FAULT, 1},
    {"supply", "warning", ALIM_WARN, 1},
};

// Returns an empty string when a row fitted, otherwise the refusal that goes back to whoever sent
// the command.
static std::string switch_Over(const std::string& verb, const std::string& object) {
    for (const auto& row : SWITCHES)
        if (verb == row.verb && object == row.object) {
            input_Set(row.id, row.level);
            return "";
        }
    // "supply ok" has no row in SWITCHES because it resets two inputs. The rows for fault and
    // warning each set only their own input, so both can be on until this clears them.
    if (verb != "supply" || object != "ok") return "? " + verb + " " + object;
    input_Set(ALIM_FAULT, 0);
    input_Set(ALIM_WARN, 0);
    return "";
}

// Presses all the named buttons at once and returns without waiting; the releases follow by
// sim_After. If a name is refused, the buttons before it stay pressed until their own release, and
// those after it are not touched.
static std::string hold(const Words& words) {
    const double seconds = std::atof(words[1].c_str());
    for (size_t i = 2; i < words.size(); ++i) {
        const std::string refused = switch_Over("press", words[i]);
        if (!refused.empty()) return refused;
        // The button's name is copied into the lambda, since the words are gone by the time it
        // runs. The delay is in microseconds: "1.5" gives 1500000.
        sim_After(static_cast<i64>(seconds * 1e6), [button = words[i]] { switch_Over("release", button); });
    }
    return "";
}

// The automatic operator ("operator on"). Every two seconds: when the carriage stands, not only to turn, and the
// boards watch MAN and AUTO, it holds both; when only MAN is watched, to bring the carriage to its place, it holds
// that.
static u32 operators;
// Each look plans the next one, and `self` is the number of this chain of looks. Once set_Operator
// has raised `operators`, the old chain ends at its next look, so "operator on" given twice still
// leaves a single operator.
static void operate(u32 self) {
    if (self != operators) return;
    static i32 looks; // how often the carriage stood; after 30 times a lit AUTO lamp counts as faulty
    looks = carriage_Speed() == 0 ? looks + 1 : 0;
    // A carriage that stands while the AUTO lamp is on, or blinking (level 3), is left alone at
    // first. The first look at it gives 1 and looks come 2 s apart, so the lamp is ignored from
    // look 31 on, after about 60 s. Any look at a moving carriage starts the count again.
    if (looks > 0 && (!output_Level(AUTO_LMP) || looks > 30) && watch_Armed(MAN_BUTTON, 1)) {
        if (watch_Armed(AUTO_BUTTON, 1))
            hold({"hold", "1.5", "MAN", "AUTO"});
        else if (watch_Armed(CAR_INIT, 1))
            hold({"hold", "1.9", "MAN"});
    }
    // Longer than both holds above (1.5 s and 1.9 s), so the buttons are up again before the next
    // look can press them.
    sim_After(2 * SECOND, [self] { operate(self); });
}
// The count goes up for "off" as well as for "on": that is what ends the running chain. Any word
// but "on" switches the operator off.
static std::string set_Operator(const Words& words) {
    ++operators;
    if (words[1] == "on") operate(operators);
    return "";
}

// ---- Parts by name

static i32 number(const Words& words, size_t i, i32 missing) {
    // A word that is there but is no number gives 0, not `missing`.
    return i < words.size() ? std::atoi(words[i].c_str()) : missing;
}
// Looks up the component for the commands that name one, so that an unknown name gets the same
// refusal everywhere. `use` runs only with a valid number and returns the answer.
template <class Use> static std::string with_Component(const std::string& name, Use use) {
    const i32 id = component_Number(name);
    if (id < 0) return "? no component " + name;
    return use(static_cast<u16>(id));
}

// Serves both "input" rows of the help. With two words it shows the level; a third holds the input
// at that level, and "free" passes -1, which ends the hold, as mend does for all inputs.
static std::string set_Input(const Words& words) {
    return with_Component(words[1], [&](u16 id) {
        if (words.size() < 3) return std::to_string(input_Level(id));
        input_Hold(id, words[2] == "free" ? -1 : number(words, 2, 0));
        return std::string();
    });
}
static std::string show_Output(const Words& words) {
    return with_Component(words[1], [](u16 id) { return std::to_string(output_Level(id)); });
}
static std::string show_Motor(const Words& words) {
    return with_Component(words[1], [](u16 id) { return std::to_string(motor_Position(id)); });
}
static std::string push(const Words& words) {
    return with_Component(words[1], [&](u16 id) {
        motor_Push(id, number(words, 2, 0));
        return std::string();
    });
}
// With a third word it pushes the guide and answers nothing; without, it shows where the guide
// stands. Positions are lengths, so dividing by x_of_Needle(1), the width of one needle, turns
// them into needles.
static std::string show_Guide(const Words& words) {
    Guide* guide = guide_Find(words[1]);
    if (!guide) return "? no guide " + words[1];
    if (words.size() > 2) guide_Push(*guide, x_of_Needle(std::atof(words[2].c_str())));
    std::string text;
    print(text, "%.1f", guide_X(*guide) / x_of_Needle(1));
    return words.size() > 2 ? "" : text;
}
static std::string lose(const Words& words) {
    return with_Component(words[1], [&](u16 id) {
        motor_Lose(id, number(words, 2, 0));
        return std::string();
    });
}

// A feeder that is not a number reads as 0 and is refused with the others out of range.
static std::string feed(const Words& words) {
    const i32 feeder = number(words, 1, 0);
    if (feeder < 1 || feeder > 12) return "? feeders 1 to 12";
    feeder_Delivers(feeder, number(words, 2, 100));
    return "";
}

// ---- Faults

static std::string add_Fault(const std::string& what, Fault fault) {
    // A board's name goes before a component's. With "all" the board stays null and the component
    // keeps the value that a new Fault has. Nothing is replaced: faults for the same part add up
    // in the list until "mend".
    fault.board = board_Find(what);
    if (!fault.board && what != "all") {
        fault.component = component_Number(what);
        if (fault.component < 0) return "? no board or component " + what;
    }
    faults.push_back(fault);
    return "";
}
// Without further words it lasts for good (-1), for any function (-1), and spares no command.
static std::string silence(const Words& words) {
    Fault fault;
    fault.times = number(words, 2, -1);
    fault.function = number(words, 3, -1);
    fault.spared = number(words, 4, 0);
    return add_Fault(words[1], fault);
}
// The same words as for "silent", moved one place on by the error code. "fail RACK_MOT 128 3 -1 2"
// lets two commands through, then refuses three of any function with code 128.
static std::string fail(const Words& words) {
    Fault fault;
    fault.code = number(words, 2, ERROR_MOVE);
    fault.times = number(words, 3, -1);
    fault.function = number(words, 4, -1);
    fault.spared = number(words, 5, 0);
    return add_Fault(words[1], fault);
}
// Unlike "silent" and "fail" this strikes once unless a number is given, and `acts` is set because
// the command is still obeyed.
static std::string spoil_Answer(const Words& words) {
    Fault fault;
    fault.times = number(words, 3, 1);
    fault.acts = true;
    fault.answers = words[2] == "lost" ? 0 : words[2] == "twice" ? 2 : 1;
    // "lost" and "twice" are no numbers and give a delay of 0. "answer CAR_Front 250" gives one
    // answer, 250 ms late.
    fault.late = std::atoi(words[2].c_str()) * MS;
    fault.spared = number(words, 4, 0);
    return add_Fault(words[1], fault);
}
// Ends the faults in the list, those of the bus and the inputs held by "input". It does not touch
// carriage_Overrun, which "overtravel off" resets.
static std::string mend(const Words&) {
    faults.clear();
    bus_faults = {};
    for (u16 id = 0; id < NB_COMPONENT_NAMES; ++id) input_Hold(id, -1);
    return "";
}
// -1 stands for all frames. "none" needs no case of its own: it is not a number and so reads as 0.
static i32 nb_Frames(const Words& words) { return words[1] == "all" ? -1 : number(words, 1, 0); }
static std::string refuse(const Words& words) {
    bus_faults.refuse = nb_Frames(words);
    return "";
}
// Behind the command "twice"; the command "repeat" is repeat_Reports.
static std::string repeat(const Words& words) {
    bus_faults.twice = nb_Frames(words);
    return "";
}
// Takes only a number, as lose_Frames does: "all" would read as 0 here.
static std::string repeat_Reports(const Words& words) {
    bus_faults.repeat = number(words, 1, 1);
    return "";
}
static std::string lose_Frames(const Words& words) {
    bus_faults.lost = number(words, 1, 1);
    return "";
}
static std::string overrun(const Words&) {
    bus_faults.overrun = true;
    return "";
}
static std::string set_Acks(const Words& words) {
    reports_WantAck(words[1] == "on");
    return "";
}
// The identifier and the bytes are hexadecimal, unlike the numbers of the other commands. The
// frame always has an extended identifier (eff).
static std::string raw_Frame(const Words& words) {
    MSG_CAN frame{};
    frame.eff = 1;
    frame.id = static_cast<u32>(std::strtoul(words[1].c_str(), nullptr, 16));
    // A CAN frame holds eight bytes; further words are ignored. `len` counts the bytes as they are
    // stored.
    for (size_t i = 2; i < words.size() && frame.len < 8; ++i)
        frame.data[frame.len++] = static_cast<u8>(std::strtoul(words[i].c_str(), nullptr, 16));
    bus_ToApplication(frame);
    return "";
}

// Needs the name of a board: neither a component nor "all" will do, as it is a board that reports.
static std::string internal_Error(const std::string& board_name, i32 error, const std::vector<i32>& bytes) {
    const Board* board = board_Find(board_name);
    if (!board) return "? no board " + board_name;
    board_Error(*board, error, bytes);
    return "";
}
// The bytes are decimal here, whereas raw_Frame reads hexadecimal.
static std::string report_Error(const Words& words) {
    std::vector<i32> bytes;
    for (size_t i = 3; i < words.size(); ++i) bytes.push_back(number(words, i, 0));
    return internal_Error(words[1], number(words, 2, 0), bytes);
}
// Reports a shock at the needle where the carriage is now, of 50 percent unless told otherwise.
static std::string shock(const Words& words) {
    const i32 needle = static_cast<i32>(std::lround(carriage_X() / x_of_Needle(1)));
    // The needle is passed as its high part and then the whole number, whose low eight bits
    // complete it: needle 300 gives 1 and 300, and 1 * 256 + 44 is 300 again.
    return internal_Error("CAR_Front", 16, {needle >> 8, needle, 0, number(words, 1, 50)});
}

// ---- Carriage, USB key

static std::string place_Carriage(const Words& words) {
    // x grows from right to left. The left end lies SelCnt_Dist needles and then Extend_L beyond
    // the last needle.
    const double x = words[1] == "init"  ? x_of_Init() - 3
                     : words[1] == "end" ? x_of_Needle(size.Needles + size.SelCnt_Dist) + size.Extend_L
                                         : x_of_Needle(number(words, 1, 1));
    carriage_Place(x);
    return "";
}
static std::string overtravel(const Words& words) {
    carriage_Overrun = words[1] == "on";
    return "";
}

// Changes what the room's mount script and the application look at. The key's files lie in /media/sda1.
static std::string usb(const Words& words) {
    // Any word but "in" takes the key out.
    const bool in = words[1] == "in";
    std::ifstream old("/proc/partitions");
    std::string text, line;
    // Lines of an earlier sda are left out in both cases, so "usb in" given twice does not list
    // the key twice.
    while (std::getline(old, line))
        if (line.find(" sda") == std::string::npos) text += line + "\n";
    // The same file is written next, so all of it must have been read by now.
    old.close();
    if (in) text += "   8     0    4000000 sda\n   8     1    3999999 sda1\n";
    std::ofstream("/proc/partitions") << text;
    if (in) {
        mkdir("/media", 0755);
        // The folder is renamed instead of deleted, so the key's files outlast "usb out" and are
        // there again at the next "usb in". Only when no such folder exists, as at the first time,
        // is an empty one made.
        if (rename("/media/unplugged", "/media/sda1") != 0) mkdir("/media/sda1", 0755);
        mkdir("/proc/scsi/usb-storage", 0755);
    } else {
        (void)rename("/media/sda1", "/media/unplugged");
        rmdir("/proc/scsi/usb-storage");
    }
    return "";
}

// ---- Looking at it

static std::string show_State(const Words&) {
    std::string text;
    // From millimetres to needles by the gauge, in needles per inch: at gauge 14, 254 mm is 254 *
    // 14 / 25.4 = needle 140.
    const double needle = carriage_X() * size.Gauge / 25.4;
    print(text, "carriage %d needle %.1f speed %.0f cm/s %s\n", carriage_Count(), needle,
          std::abs(carriage_Speed()) / 10,
          carriage_Speed() > 0   ? "to the left"
          : carriage_Speed() < 0 ? "to the right"
                                 : "standing");
    print(text, "pass %d %s\n", passes.back().number,
          passes.back().direction ? "to the right" : "to the left");
    text += "inputs on:";
    for (u16 id = 0; id < NB_COMPONENT_NAMES; ++id)
        if (input_Level(id) == 1) print(text, " %s", get_Component_Name(id));
    text += "\noutputs on:";
    // Anything but 0 is shown, so blinking lamps (3) and the values of analog outputs appear too.
    for (u16 id = 0; id < NB_COMPONENT_NAMES; ++id)
        if (output_Level(id) != 0) print(text, " %s=%d", get_Component_Name(id), output_Level(id));
    text += "\nmotors:";
    for (const u16 id : motors_Used()) print(text, " %s=%d", get_Component_Name(id), motor_Position(id));
    text += "\nguides:";
    for (const Guide& guide : guides_All())
        print(text, " %s=%.1f", guide.name.c_str(), guide_X(guide) / x_of_Needle(1));
    print(text, "\ncomb: %.0f", comb_Height());
    text += "\nboards:";
    for (const Board& board : boards_All())
        print(text, " %s(%zu components, %zu ramps)", board.name.c_str(), board.components.size(),
              board.ramps.size());
    text += "\n";
    // A fault with neither a board nor a component was set for "all".
    for (const Fault& fault : faults)
        print(text, "fault: %s code %d times %d\n",
              fault.board           ? fault.board->name.c_str()
              : fault.component < 0 ? "all"
                                    : get_Component_Name(static_cast<u16>(fault.component)),
              fault.code, fault.times);
    return text;
}

static std::string show_Passes(const Words& words) {
    std::string text;
    // Never more than there are, or the start of the loop would fall below 0. With 7 passes,
    // "passes 3" shows those at 4 to 6 and "passes 20" all of them. A negative number becomes a
    // huge size_t and also shows all.
    const size_t nb = std::min(passes.size(), static_cast<size_t>(number(words, 1, 1)));
    for (size_t i = passes.size() - nb; i < passes.size(); ++i) {
        const Sim_Pass& pass = passes[i];
        print(text, "pass %d %s from %d\n", pass.number, pass.direction ? "to the right" : "to the left",
              pass.from);
        for (const Sim_Selection& selection : pass.selections) {
            print(text, "  selector %02X %d to %d:", selection.code, selection.first, selection.last);
            for (const u8 byte : selection.bits) print(text, " %02X", byte);
            text += "\n";
        }
        for (const Sim_Switching& output : pass.outputs)
            print(text, "  %d %s=%d\n", output.position, get_Component_Name(output.id), output.level);
        for (const Sim_Trap& trap : pass.trap_Selectors)
            print(text, "  %d trap selector %02X=%d\n", trap.position, trap.code, trap.on);
        for (const Sim_Feed& feed : pass.feeds)
            print(text, "  guide %s fed system %d from needle %d to %d\n", feed.name.c_str(), feed.system,
                  feed.first, feed.last);
    }
    return text;
}

static std::string show_Noticed(const Words&) {
    std::string text;
    for (const std::string& line : noticed_All()) text += line + "\n";
    return text;
}

// Declared ahead because COMMANDS points to it, while its body walks through COMMANDS.
static std::string show_Help(const Words&);

// What "help" shows, in its order. Rows without a function are headings, or belong to SWITCHES.
static constexpr struct {
    // A name may have two rows, as "guide" and "input" do, when the help explains two uses. Only
    // one of them has the function, and its `words` must fit the shorter use: "guide" needs 2,
    // though pushing takes 3. An empty name makes a heading.
    const char *name, *arguments, *meaning;
    size_t words = 0; // needed, with the name
    std::string (*act)(const Words&) = nullptr;
} COMMANDS[] = {
    {"", "", "Buttons, covers, supply"},
    {"press", "BUTTON...",
     "MAN AUTO: start the carriage while both are held; CLOSE OPEN: take-down rollers;"},
    {"release", "BUTTON...", "STOP: emergency stop; ACK: not used"},
    {"hold", "SECONDS BUTTON...", "presses buttons together, and releases them after that time", 3, hold},
    {"operator", "on|off", "an automatic operator holds MAN and AUTO whenever the machine waits for that", 2,
     set_Operator},
    {"cover", "open|closed", "the cover of the carriage's way"},
    {"upcover", "open|closed", "the upper cover"},
    {"air", "on|off", "compressed air"},
    {"general", "on|off", "general switch"},
    {"machine", "on|off", "machine switch"},
    {"supply", "ok|warning|fault", "mains: overloaded; failed, the battery takes over"},
    {"usb", "in|out", "a USB key; its files lie in ROOM/media/sda1", 2, usb},

    {"", "", "Looking at the machine"},
    {"state", "", "carriage, inputs, outputs, motors, yarn guides, boards, faults set here", 1, show_State},
    {"passes", "[N]", "the last N passes: selected needles, outputs that switched, yarn that guides brought",
     1, show_Passes},
    {"noticed", "", "what would have broken a real machine or spoilt its fabric", 1, show_Noticed},
    {"input", "NAME", "level of an input", 2, set_Input},
    {"output", "NAME", "0 off, 1 on, 3 blinking; of an analog output its value", 2, show_Output},
    {"motor", "NAME", "position, as its board counts", 2, show_Motor},
    {"guide", "GUIDE", "needle at which a yarn guide stands; GUIDE as in \"state\"", 2, show_Guide},

    {"", "", "Moving parts by hand"},
    {"carriage", "init|end|NEEDLE", "puts the carriage at its right end, its left end or a needle", 2,
     place_Carriage},
    {"guide", "GUIDE NEEDLE", "pushes a yarn guide to a needle"},
    {"push", "NAME BY", "turns a motor by that many counts of its board", 3, push},

    {"", "", "Breaking parts"},
    {"input", "NAME LEVEL|free", "an input is stuck at a level, until \"free\""},
    {"lose", "NAME STEPS", "a motor has lost steps; its board learns of them at the next homing", 3, lose},
    {"feeder", "NUMBER PERCENT", "yarn feeder 1 to 12 delivers that much of what the needles take", 3, feed},
    {"shock", "[PERCENT]", "the carriage hits something", 1, shock},
    {"overtravel", "on|off", "whether the carriage trips its overrun switches at the ends of the rails", 2,
     overtravel},

    {"", "",
     "Breaking boards. WHO: a board, a component or \"all\"; TIMES: number of commands, -1 = for good, after "
     "SPARED good ones"},
    {"silent", "WHO [TIMES [FUNCTION [SPARED]]]",
     "ignores commands; with a number only those of that function, -1 = any", 2, silence},
    {"fail", "WHO [CODE [TIMES [FUNCTION [SPARED]]]]",
     "refuses commands with an error code (128: the motor does not arrive)", 2, fail},
    {"answer", "WHO lost|twice|MS [TIMES [SPARED]]",
     "obeys, but its answer is lost, comes twice or that many milliseconds late", 3, spoil_Answer},
    {"error", "BOARD NUMBER [BYTES...]", "a board reports an internal error", 3, report_Error},

    {"", "", "Breaking the bus. N: number of frames"},
    {"refuse", "N|all|none", "frames of the application are not taken", 2, refuse},
    {"lost", "N", "frames to the application are lost", 2, lose_Frames},
    {"twice", "N|all|none", "frames to the application come twice", 2, repeat},
    {"repeat", "N", "reports of inputs come twice, the second time 20 ms later", 2, repeat_Reports},
    {"overrun", "", "the next frame to the application comes with an overrun", 1, overrun},
    {"acks", "on|off", "boards repeat their reports of inputs until they are acknowledged", 2, set_Acks},
    {"frame", "ID BYTES...", "sends any frame to the application; hexadecimal", 2, raw_Frame},

    {"", "", ""},
    {"mend", "", "ends all faults of parts stuck, boards and bus", 1, mend},
    {"help", "", "this list", 1, show_Help},
};

// Builds the list from COMMANDS, so a new row appears by itself. Each row goes through print and
// must fit its 199 characters, with name and arguments padded to 42.
static std::string show_Help(const Words&) {
    std::string text =
        "NAME is a component, such as YARN_SEC_H1 or RACK_MOT, and BOARD a board, such as CAR_Front:\n"
        "section Components of the machine's config.txt lists both.\n";
    for (const auto& row : COMMANDS)
        if (*row.name)
            print(text, "  %-42s %s\n", (std::string(row.name) + " " + row.arguments).c_str(), row.meaning);
        else
            print(text, "\n%s%s", row.meaning, *row.meaning ? "\n" : "");
    return text;
}

// Does not take a Sim_Access itself; the callers hold one around it. Words are split at any white
// space, so a blank in front does no harm.
std::string panel_Do(const std::string& command) {
    std::istringstream stream(command);
    const Words words{std::istream_iterator<std::string>(stream), {}};
    if (words.empty()) return "? help lists the commands";
    // Rows without a function are passed over, which lets "press" and its like reach SWITCHES
    // below. With too few words the answer is how to use the command; extra words are left to the
    // function.
    for (const auto& row : COMMANDS)
        if (row.act && words[0] == row.name)
            return words.size() < row.words ? std::string("? ") + row.name + " " + row.arguments
                                            : row.act(words);
    // One verb may serve several objects: "press MAN AUTO" presses MAN, then AUTO. The first
    // refusal ends it, and what came before stays done. An unknown command with words ends here
    // too, so "jump 3" is answered with "? jump 3".
    for (size_t i = 1; i < words.size(); ++i) {
        const std::string refused = switch_Over(words[0], words[i]);
        if (!refused.empty()) return refused;
    }
    return words.size() > 1 ? "" : "? help lists the commands";
}

// ---- The pipe

static constexpr const char* FOLDER = "/var/run/";

// Makes the pipe at the first call and returns the same descriptor from then on. Outside the room,
// or if the pipe could not be made, that is -1, with which the read in panel_Serve fails at once.
int panel_File() {
    static const int file = [] {
        if (!sim_InRoom()) return -1;
        const std::string path = std::string(FOLDER) + "panel";
        // A pipe left by an earlier run would make mkfifo fail.
        unlink(path.c_str());
        if (mkfifo(path.c_str(), 0666) != 0) return -1;
        // Opened for writing too, so that the pipe always has a writer and does not report its end
        // when a client closes it. Without blocking, reading an empty pipe fails instead of
        // waiting, which ends the loop in panel_Serve.
        return open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    }();
    return file;
}

// Each line is the name of the client's reply pipe, a blank and the command: "reply7 press MAN"
// runs "press MAN" and answers through /var/run/reply7.
void panel_Serve() {
    // Kept between calls, since a read may end in the middle of a line; the rest is appended next
    // time.
    static std::string& waiting = *new std::string;
    char block[1000];
    for (ssize_t n; (n = read(panel_File(), block, sizeof block)) > 0;)
        waiting.append(block, static_cast<size_t>(n));
    // The line is erased in the loop's last part, so that `continue` drops it as well.
    for (size_t end; (end = waiting.find('\n')) != std::string::npos; waiting.erase(0, end + 1)) {
        const std::string line = waiting.substr(0, end);
        // A line without a blank is all name: the command is then empty and the answer points to
        // "help".
        const size_t blank = std::min(line.find(' '), line.size());
        std::string answer;
        {
            // Held only while the command runs, not while the answer is written to files.
            const Sim_Access access;
            answer = panel_Do(line.substr(blank));
        }
        if (!answer.empty() && answer.back() != '\n') answer += '\n';
        const std::string name = FOLDER + line.substr(0, blank);
        // Without blocking, this fails at once if nobody has the pipe open for reading. The
        // command has been carried out by then; only its answer is dropped.
        const int reply = open(name.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC);
        if (reply < 0) continue;
        // The text goes to a file beside the pipe, and the temporary stream closes it at the end
        // of this statement. The newline sent afterwards thus tells the client that the whole
        // answer is there to read.
        std::ofstream(name + ".text") << answer; // a pipe holds 64 KiB
        (void)!write(reply, "\n", 1);
        close(reply);
    }
}

// ---- The same for tests

std::string sim_Panel(const std::string& command) {
    const Sim_Access access;
    return panel_Do(command);
}
i32 sim_Carriage() {
    const Sim_Access access;
    return carriage_Count();
}
i32 sim_Carriage_Speed() {
    const Sim_Access access;
    // From mm/s to cm/s, cut towards 0: below 10 mm/s a moving carriage reads as 0. Positive is to
    // the left.
    return static_cast<i32>(carriage_Speed() / 10);
}
i32 sim_Input(u16 ID_St) {
    const Sim_Access access;
    return input_Level(ID_St);
}
i32 sim_Output(u16 ID_St) {
    const Sim_Access access;
    return output_Level(ID_St);
}
i32 sim_Motor(u16 ID_St) {
    const Sim_Access access;
    return motor_Position(ID_St);
}
// Returns a copy made under the access, so a test can go through it while the simulation adds
// passes.
std::vector<Sim_Pass> sim_Passes() {
    const Sim_Access access;
    return {passes.begin(), passes.end()};
}
std::vector<std::string> sim_Noticed() {
    const Sim_Access access;
    // Looks once more, so that what has just happened is included. noticed_Look counts its calls
    // as seconds, so each call here adds one to what lasts.
    noticed_Look();
    return noticed_All();
}
// Asks about every millisecond and returns as soon as the answer is yes. It takes no Sim_Access,
// neither for is_so nor while it sleeps.
bool sim_Wait(const std::function<bool()>& is_so, i64 milliseconds) {
    for (const i64 end = clock_ms() + milliseconds; clock_ms() < end; sleep_ms(1))
        if (is_so()) return true;
    // A last look after the time is up; with 0 milliseconds it is the only one.
    return is_so();
}
