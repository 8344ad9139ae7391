/*
 * Loads the carriage settings from the configuration, derives values in counts from them and
 * writes changes back. The tables CONF and CONST tie attribute names to fields and serve defaults,
 * reading and writing alike. Derived values do not follow by themselves: whoever changes a setting
 * must run the update, which also lowers speeds that exceed the new maximum.
 */
#include "config/Carriage.h"
#include "Log.h"
#include "config/Settings.h"
#include "records/Adapt.h"
#include "records/YarnGuides.h"
#include <algorithm>

namespace {
constexpr i16 VEL_MIN = 20, VEL_STANDARD = 80;

// Each row holds the attribute name, the field and its default.
const T_Setting CONF[] = {
    {"Vel_Max", &Car_Speed.Vel_Max, 130},
    {"Vel_Init", &Car_Speed.Vel_Init, 25},
    {"Vel_Init_Cpt", &Car_Speed.Vel_Init_Cpt, 40},
    {"Vel_Adjust_Cpt", &Car_Speed.Vel_Adjust_Cpt, 20},
    {"CarDecel_Vel", &Car_Speed.CarDecel_Vel, 25},
    {"CarDecel_RampLimit", &Car_Speed.CarDecel_RampLimit, 80},
    {"CarDecel_Pos_R", &Car_Speed.CarDecel_Pos_R, 1},
    {"CarDecel_Pos_L", &Car_Speed.CarDecel_Pos_L, 32767},
};
const T_Setting CONST[] = {
    {"Vel_Man", &Car_Speed.Vel_Man, 25},
    {"Lengthening", &Car_Extend.Lengthening, 0},
    {"Anticipate", SET_BOOL, &Car_Speed.Anticipate, 1},
    {"RampType", &Car_Speed.RampType, -1},
};

// Needs Cnt.Per_Needle, so the needle bed must be set up first. The cast cuts off any fraction.
void set_Lengthening() {
    Car_Extend.Lengthening_Cnt = static_cast<i16>(Car_Extend.Lengthening * Cnt.Per_Needle);
}
}

static void init_Variables_Car_Speed() {
    for (T_ModDefParam* param : {&Car_Speed.Service, &Car_Speed.Standard}) {
        *param = T_ModDefParam();
        param->Min = Car_Speed.Vel_Min;
        param->Value = VEL_STANDARD;
        param->Max = Car_Speed.Vel_Max;
    }
}

i32 init_Variables_Carriage() {
    Car_Speed.Vel_Min = VEL_MIN;
    // Defaults come before reading, or they would overwrite what was read. The derived length and
    // the speed ranges come last because they copy settings.
    set_Defaults(CONF);
    set_Defaults(CONST);
    Car_Speed.Current = 0;
    Car_Speed.Anticipate_Vel = 25;
    Car_Speed.Decel_Coef = 70;
    Car_Extend.Off = 0;

    my_assert(Config.Length >= 0);
    read_Settings({"Carriage", "Conf"}, CONF);
    const i32 status = read_Settings({"Carriage", "Const"}, CONST);
    set_Lengthening();
    init_Variables_Car_Speed();
    return status;
}

i32 update_Variables_Carriage() {
    ConfigCursor cursor;
    i32 Status = find_Path({"Carriage", "Conf"});
    my_assert(Status == 0);
    write_Attributes(CONF);
    Status = find_Path({"Carriage", "Const"});
    my_assert(Status == 0);
    write_Attributes(CONST);

    Car_Speed.CarDecel_Cnt_R = needle_Pos(Car_Speed.CarDecel_Pos_R);
    Car_Speed.CarDecel_Cnt_L = needle_Pos(Car_Speed.CarDecel_Pos_L);
    set_Lengthening();

    // Lowers a speed but never raises it: with Vel_Max 70 a value of 80 becomes 70, with Vel_Max
    // 100 it stays 80.
    const auto limit = [](T_ModDefParam& speed) {
        speed.Max = Car_Speed.Vel_Max;
        speed.Value = std::min(speed.Value.load(), speed.Max);
    };
    for (T_ModDefParam* speed : {&Car_Speed.Service, &Car_Speed.Standard, &Car_Speed.Trap}) limit(*speed);
    for (T_ModDefParam& speed : Adapt.Std_Params.Speed) limit(speed); // of generated programs
    return 0;
}

i16 get_CarPos_Min() { return static_cast<i16>(Cnt.Pos_First - YG_All.Extend_R_Cnt); }
i16 get_CarPos_Max() { return static_cast<i16>(Cnt.Pos_Sel_End + YG_All.Extend_L_Cnt); }
