#include "program/Cut.h"
#include "program/Package.h"
#include "records/Fabric.h"
#include "records/Package.h"
#include "records/Work.h"
#include <algorithm>
#include <cstring>

// Writes only when there is something to clear: the calculation thread checks the bounds in every pass, while other
// threads read these fields.
static void clear_Zone(i16& start, i16& length) {
    if (start != 0) start = 0;
    if (length != 0) length = 0;
}

// In a batch all panels count: the zones hold for the whole garment, or not at all.
static bool has_Articles() {
    if (!Package.Batch) return is_Sample_MultiArticle(0);
    const T_SampleData* panels = Sample.Data + 1;
    return std::any_of(panels, panels + Package.Nb,
                       [](const T_SampleData& data) { return data.MultiArticle; });
}

i32 check_cut_bounds() {
    T_Sample& s = Sample;
    if (s.Cut_Start_1 < 1 || s.Cut_Length_1 < 1) clear_Zone(s.Cut_Start_1, s.Cut_Length_1);
    if (s.Cut_Start_2 < 1 || s.Cut_Length_2 < 1) clear_Zone(s.Cut_Start_2, s.Cut_Length_2);
    const bool allowed = !has_Articles() && !(Comb.With && Comb.Type == 1);
    if (!allowed) clear_Zone(s.Cut_Start_1, s.Cut_Length_1);
    if (!allowed || s.Cut_Start_2 <= s.Cut_Start_1 + s.Cut_Length_1)
        clear_Zone(s.Cut_Start_2, s.Cut_Length_2);
    return is_Sample_MultiArticle(Sample.Current);
}

i32 is_cut_enabled() {
    check_cut_bounds();
    return Sample.Cut_Start_1 || Sample.Cut_Start_2;
}

// Generated programs are made for the narrower panel.
i32 is_cut_enabled_knitting() { return is_cut_enabled() && Work.Sample && !Package.Synth_Panel; }

i32 without_Cut(i32 needle) {
    if (!is_cut_enabled()) return needle;
    const auto leave_Out = [&](i32 start, i32 length) {
        if (start && needle > start) needle = std::max(needle - length, start);
    };
    leave_Out(Sample.Cut_Start_2, Sample.Cut_Length_2); // the needles of the lower zone keep their numbers
    leave_Out(Sample.Cut_Start_1, Sample.Cut_Length_1);
    return needle;
}
void cut_Range(i32* first, i32* last) {
    *first = without_Cut(*first);
    *last = without_Cut(*last + 1) - 1;
}

i32 is_needle_2B_cut(i32 needle) { return without_Cut(needle) == without_Cut(needle + 1); }

i32 convert_sel_cut(const T_SelSet* from, T_SelSet* to, u8* buffer, i32 size, u8 mode) {
    i32 changed = 0;
    *to = *from;
    std::memset(buffer, 0, size_t(size));
    const i32 bytes = std::min<i32>(i32(from->NbBytes), size);
    auto is_Cut = [&](i32 i) { return is_needle_2B_cut(from->First + i + 1); };
    if (mode) { // the fabric hangs in the comb: needles keep their places, the last ones stay out
        std::memcpy(buffer, from->pData, size_t(bytes));
        i32 last = std::min<i32>(from->NbNeedles, 8 * bytes);
        for (i32 i = 0; i < from->NbNeedles; i++) {
            if (!is_Cut(i) || last <= 0) continue;
            last--;
            buffer[last / 8] = u8(buffer[last / 8] & ~(1 << last % 8));
            changed = 1;
        }
        to->NbNeedles = u16(last);
        to->NbBytes = u32(std::min(last / 8 + 1 + (last / 8 + 1) % 2, size & ~1));
    } else {
        i32 kept = 0;
        for (i32 i = 0; i < 8 * bytes; i++) {
            if (is_Cut(i)) {
                changed = 1;
                continue;
            }
            if (from->pData[i / 8] >> i % 8 & 1) buffer[kept / 8] = u8(buffer[kept / 8] | 1 << kept % 8);
            kept++;
        }
        const i32 used = (kept + 7) / 8;
        to->NbNeedles = u16(kept);
        to->NbBytes = u32(std::min(used + used % 2, size));
    }
    to->pData = buffer;
    to->First = u16(without_Cut(from->First + 1) - 1);
    return changed || to->First != from->First;
}
