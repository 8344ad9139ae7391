#pragma once
// Programs that the machine writes itself name speeds and stitches by number: 30001 is the first of its kind, and so
// on (names: program/PassCoding.h). set_StdParams gives them their values. They are read while the program is knitted,
// so a new value holds from the next pass on.
//
//     const auto& std = Adapt.Std_Params;
//     set_StdParams({{std.Speed[0], "PR0", PressOn.Interlock.Car_Speed, 145},  // described by a comment text
//                    {std.Stitch[0], "PR0", PressOn.Interlock.Stitch, "Interlock"}});
#include "Types.h"
#include "hmi/TextNames.h"
#include "records/Params.h"
#include <initializer_list>

struct T_StdParam {
    T_ModDefParam& Param;
    const char* Code;
    i32 Value;
    i32 Comment = 0;
    const char* Text = nullptr;

    T_StdParam(T_ModDefParam& param, const char* code, i32 value) // its description stays
        : Param(param), Code(code), Value(value) {}
    T_StdParam(T_ModDefParam& param, const char* code, i32 value, i32 comment)
        : Param(param), Code(code), Value(value), Comment(comment) {}
    T_StdParam(T_ModDefParam& param, const char* code, i32 value, const char* text)
        : Param(param), Code(code), Value(value), Text(text) {}
};
void set_StdParams(std::initializer_list<T_StdParam> params);
