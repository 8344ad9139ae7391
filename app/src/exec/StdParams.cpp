/*
 * Writes code, clamped value and, if one is given, description into each parameter that the list
 * refers to.
 */
#include "exec/StdParams.h"
#include "hmi/HMI_Texts.h"
#include "records/Screen.h"
#include <algorithm>
#include <cstdio>

void set_StdParams(std::initializer_list<T_StdParam> params) {
    for (const T_StdParam& p : params) {
        snprintf(p.Param.Code, sizeof p.Param.Code, "%s", p.Code);
        p.Param.Value =
            static_cast<i16>(std::clamp<i32>(p.Value, p.Param.Min, p.Param.Max)); // a file may say anything
        if (!p.Text && !p.Comment) continue;
        // The buffer is kept and reused by later calls; a Text takes precedence over a Comment.
        if (!p.Param.Descr) p.Param.Descr = new char[TEXT_SIZE];
        if (p.Text)
            snprintf(p.Param.Descr, TEXT_SIZE, "%s", p.Text);
        else if (p.Comment)
            get_TextComment(p.Comment, p.Param.Descr, TEXT_SIZE);
    }
}
