// Sets the speeds and stitches of a written press-on or press-off from the settings.
#include "exec/StdParams.h"
#include "exec/sequences/Sequences.h"
#include "records/Adapt.h"
#include "records/Fabric.h"
#include "records/Package.h"

// Aliases of the tables in Adapt. The setters below fill the same entries, so the values of one
// kind of program replace those of the one before.
static auto& Speed = Adapt.Std_Params.Speed;
static auto& TkDw = Adapt.Std_Params.TkDw;
static auto& Stitch = Adapt.Std_Params.Stitch;

// Parameters that press-on and press-on with comb share. codes: names of the entries 0 to 4 of each kind.
template <class Record> static void set_Courses(const Record& p, const char* const (&codes)[5]) {
    // One template serves both records because their groups have the same member names. An entry's
    // index matches the number in its code, and each kind counts for itself: "PR0" is a speed, a
    // take-down and a stitch.
    set_StdParams({{Speed[0], codes[0], p.Interlock.Car_Speed, TXT_INTERLOCK_CARRIAGE_SPEED},
                   {Speed[1], codes[1], p.Jersey.Car_Speed, TXT_JERSEY_CARRIAGE_SPEED},
                   {TkDw[0], codes[0], p.Interlock.TkDw_Up_Speed, TXT_INTERLOCK_TAKE_DOWN_SPEED},
                   {TkDw[1], codes[1], p.Jersey.TkDw_Up_Speed, TXT_JERSEY_TAKE_DOWN_SPEED},
                   {Stitch[0], codes[0], p.Interlock.Stitch, "Interlock"},
                   {Stitch[1], codes[1], p.Jersey.Stitch, "Jersey"},
                   {Stitch[2], codes[2], p.Slack.Stitch, "Slack"},
                   {Stitch[3], codes[3], p.Transfert.Stitch_Reception, "Reception"},
                   {Stitch[4], codes[4], p.Transfert.Stitch_Transf, "Transfer"}});
}

void set_FloatParam_PressOn() {
    set_Courses(PressOn, {"PR0", "PR1", "PR2", "PR3", "PR4"});
    // Adds the entries that the settings don't hold: a fixed carriage speed of 35 and the
    // machine's fast take-down.
    set_StdParams({{Speed[3], "PR3", 35, TXT_INTERLOCK_CARRIAGE_SPEED},
                   {TkDw[2], "PR2", TkDw_Up.Fast.Value, TXT_TAKE_DOWN_SPEED}});
}

void set_FloatParam_PressOnWithComb() {
    const T_PressOnWithComb& p = PressOnWithComb;
    // This type has hanging and ravelling courses in place of interlock and jersey, so it returns
    // before set_Courses could overwrite the same entries. The codes change meaning with it:
    // stitch "PC0" is hanging here but interlock below, where hanging is "PC5".
    if (Comb.Type == 1) {
        set_StdParams({{Speed[0], "PC0", p.Hanging.Car_Speed, TXT_HANGING_CARRIAGE_SPEED},
                       {Speed[1], "PC1", p.Ravelling.Car_Speed, TXT_RAVELLING_CARRIAGE_SPEED},
                       {Speed[3], "PC3", 80, TXT_FAST_SPEED},
                       {TkDw[0], "PC0", p.Ravelling.TkDw_Up_Speed, TXT_RAVELLING_TAKE_DOWN_SPEED},
                       {Stitch[0], "PC0", p.Hanging.Stitch, "Hanging"},
                       {Stitch[1], "PC1", p.Hanging.Stitch_Jersey, "Hanging2"},
                       {Stitch[2], "PC2", p.Ravelling.Stitch, "Jersey"}});
        return;
    }
    set_Courses(p, {"PC0", "PC1", "PC2", "PC3", "PC4"});
    // These indexes are ones that set_Courses leaves alone, so nothing set there is lost.
    set_StdParams({{Speed[2], "PC2", p.Hanging.Car_Speed, TXT_HANGING_CARRIAGE_SPEED},
                   {Speed[3], "PC3", 80, TXT_TAKE_DOWN_SPEED},
                   {TkDw[2], "PC2", p.Jersey.TkDw_Up_Speed, TXT_JERSEY_TAKE_DOWN_SPEED},
                   {Stitch[5], "PC5", p.Hanging.Stitch, "Hanging"}});
}

// Speed 0 and take-down 0 come from the interlock settings of press-on, and only stitch 4 from
// those of press-off; the other stitches are fixed. The "PR" codes are the same as in a press-on,
// so code that has to tell the two apart needs more than the prefix.
void set_FloatParam_PressOff() {
    set_StdParams({{Speed[0], "PR0", PressOn.Interlock.Car_Speed, TXT_INTERLOCK_CARRIAGE_SPEED},
                   {Speed[1], "PR1", 25, "Transfert Speed"},
                   {Speed[2], "PR2", 65, "Empty Pass Speed"},
                   {TkDw[0], "PR0", PressOn.Interlock.TkDw_Up_Speed, TXT_INTERLOCK_TAKE_DOWN_SPEED},
                   {TkDw[1], "PR1", TkDw_Up.Speed.Value, "Slow Speed"},
                   {TkDw[2], "PR2", TkDw_Up.Fast.Value, "Fast Speed"},
                   {Stitch[0], "PR0", 100, "Transfert 1.1"},
                   {Stitch[1], "PR1", 200, "Transfert 2.1"},
                   {Stitch[2], "PR2", -350, "Transfert 1.2"},
                   {Stitch[3], "PR3", -300, "Transfert 2.2"},
                   {Stitch[4], "PR4", PressOff.Stitch, "PressOff 1"}});
}
