// Start and end sequences of two articles are not built yet: neutral answers, so that the rest can run.
#include "exec/sequences/Sequences.h"

i32 AutoStart_GF_2_Edge_and_Cover_MultiArticle(i32, i32, i32, i32, i32, i32*, u8, i16*, i32, i32, u8, u8) {
    return 0;
}
