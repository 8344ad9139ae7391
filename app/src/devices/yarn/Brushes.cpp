/*
 * Switches the front and back brushes, either by appending output commands to a pass or directly
 * during initialisation. The settings decide first: unless brushes are both fitted and enabled,
 * the pass functions append nothing. The direct path checks only that each output exists.
 */
#include "devices/yarn/Brushes.h"
#include "comm/StaticExchange.h"
#include "config/Components.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "devices/Device.h"
#include "records/Machine.h"

// Indexed by system from 0, front output first; the three rows limit System.Nb to 3.
static constexpr u16 OUTPUTS[3][2] = {
    {BRUSH_CMD_S1_F, BRUSH_CMD_S1_B}, {BRUSH_CMD_S2_F, BRUSH_CMD_S2_B}, {BRUSH_CMD_S3_F, BRUSH_CMD_S3_B}};

static const T_Setting BRUSHES_CONF[] = {{"With", SET_BOOL, &Brushes.With, 0}};
static const T_Setting BRUSHES_CONST[] = {{"Enable", SET_BOOL, &Brushes.Enable}};

i32 init_Variables_Brushes() {
    set_Defaults(BRUSHES_CONF);
    read_Settings({"Brushes", "Conf"}, BRUSHES_CONF);
    // BRUSHES_CONST carries no default, so Enable takes the value of With before the Const section
    // is read. Brushes that are not fitted stay disabled whatever that section holds.
    Brushes.Enable = Brushes.With;
    if (Brushes.With) read_Settings({"Brushes", "Const"}, BRUSHES_CONST);
    return 0;
}

// Writes both sections only while the configuration has no Brushes entry; an existing one is left
// as it is.
i32 update_Variables_Brushes() {
    {
        ConfigCursor cursor;
        if (find_Path({"Brushes"})) return 0;
    }
    write_Settings({"Brushes", "Conf"}, BRUSHES_CONF);
    write_Settings({"Brushes", "Const"}, BRUSHES_CONST);
    return 0;
}

u8 brushes_active() { return Brushes.With && Brushes.Enable; }
u8 machine_with_brushes() { return Brushes.With; }
void activate_brushes(u8 value) { Brushes.With = Brushes.Enable = value; }

void cmd_brush_mvt(T_CmdEntry** tail, i32 system) {
    if (!brushes_active()) return;
    const T_CmdSystem& s = calc_Pass().S[system];
    append_Out(tail, OUTPUTS[system][0], POS_REVERSAL, s.Brush_F);
    append_Out(tail, OUTPUTS[system][1], POS_REVERSAL, s.Brush_B);
}

// Each system switches at its own position, place plus its Centre. POS_NOW is a marker, so it must
// not be shifted.
static void switch_All(T_CmdEntry** tail, u8 state,
                       i32 place) { // place of the first system's zero, or POS_NOW
    if (!brushes_active()) return;
    for (i32 s = 0; s < System.Nb; s++)
        for (const u16 output : OUTPUTS[s])
            append_Out(tail, output, place == POS_NOW ? POS_NOW : static_cast<u16>(place + System.Centre[s]),
                       state);
}

void enable_cmd_brushes(T_CmdEntry** tail) {
    const T_CmdStruct& pass = calc_Pass();
    // The direction picks the fabric edge: right needle less the offset if DirIndexMask is set,
    // otherwise left needle plus the offset.
    switch_All(tail, 1,
               pass.DirIndexMask ? needle_Pos(pass.Needle_R) - System.Offset_0_Stitch
                                 : needle_Pos(pass.Needle_L) + System.Offset_0_Stitch);
}

void disable_cmd_brushes(T_CmdEntry** tail) { switch_All(tail, 0, POS_NOW); }

static i32 cmd_Brushes_Out_All(u8 state) {
    for (i32 s = 0; s < System.Nb; s++)
        for (const u16 output : OUTPUTS[s]) {
            if (!component_exists(output)) continue;
            const i32 status = set_Out_Checked(output, state);
            // Only a timeout ends the round; other failures are passed over and the result is
            // still 0.
            if (status == ANS_ERR_TIMEOUT) return status;
        }
    return 0;
}

static i32 init_Brushes_Out_All() {
    const i32 status = cmd_Brushes_Out_All(1);
    return status != 0 ? status : cmd_Brushes_Out_All(0);
}

u16 hmi_Init_Brushes_All() { return hmi_Init_Device(MENU_BRUSHES, init_Brushes_Out_All); }
