/*
 * Fills `System` with the positions of up to three knitting systems and writes them back. Loading
 * lays the file's values over defaults, both in half needles, moves attributes with older names to
 * the present ones on the way, and converts to counts as the last step. Mc.Gauge and
 * Cnt.Half_Needle must therefore be set before, and saving divides by the same factor.
 */
#include "config/Systems.h"
#include "Log.h"
#include "config/Settings.h"
#include <array>

namespace {
constexpr i32 MAX_SYSTEMS = 3;
const char* const CENTRE[] = {"Centre_S1", "Centre_S2", "Centre_S3"};
const char* const ALIGN[] = {"Align_S1_L", "Align_S1_R", "Align_S2_L",
                             "Align_S2_R", "Align_S3_L", "Align_S3_R"};

// Older files have another name: takes the value and renames the attribute.
void take_Old(const char* old_name, i32 align) {
    // Renames only after the old attribute was read, so a file with the present names isn't
    // touched.
    if (read_Attribute(old_name, SET_WORD, &System.Align[align]) == 0)
        replace_Attribute(&Config, old_name, ALIGN[align]);
}

void read_Word(const char* name, T_Field field) {
    const T_Setting table[] = {{name, SET_WORD, field}};
    read_Attributes(table);
}

// The product must fit an i16: 343 half needles of 8 counts give 2744, and the limit is 32767.
i16 to_Counts(i32 half_needles) { return static_cast<i16>(half_needles * Cnt.Half_Needle); }
}

i32 init_Variables_System() {
    System.Nb = 2;
    const std::array<i16, 3> centre = {151, 343, 0};
    // Left and right of each system in turn, at 2 * s and 2 * s + 1. The right of system 1 and the
    // left of system 2 are both 247.
    const std::array<i16, 6> align = {0, 247, 247, 494, 0, 0};
    std::copy(centre.begin(), centre.end(), System.Centre);
    std::copy(align.begin(), align.end(), System.Align);
    // Multiplied before dividing, to lose less than one half needle: gauge 12 gives 6720 / 127,
    // cut to 52.
    System.Offset_0_Stitch = static_cast<u16>(Mc.Gauge * 560 / 127);

    ConfigCursor cursor;
    my_assert(Config.Length >= 0);
    const i32 status = find_Path({"Systems", "Conf"});
    if (status == 0) {
        // Read into a local variable first, because System.Nb bounds the loops over CENTRE and
        // ALIGN; a number outside 1 to 3 leaves the default 2.
        i32 nb = System.Nb;
        const T_Setting table[] = {{"Nb", SET_BYTE, &nb}};
        read_Attributes(table);
        if (nb >= 1 && nb <= MAX_SYSTEMS)
            System.Nb = nb;
        else
            LOG_ERROR("Error : %i knitting systems, %i taken", nb, System.Nb);

        for (i32 s = 0; s < System.Nb; ++s) read_Word(CENTRE[s], &System.Centre[s]);
        take_Old("Align_Left", 0);
        i16 between = 0; // one value for the right of system 1 and the left of system 2
        // Must be read before take_Old renames the attribute. "250" then becomes the right of
        // system 1, and also the left of system 2 unless the file has that one already.
        if (System.Nb > 1 && read_Attribute("Align_S1_S2", SET_WORD, &between) == 0) {
            take_Old("Align_S1_S2", 1);
            u16 present = 0;
            if (read_AttributeContent_Word(&Config, ALIGN[2], &present) == XML_RET_ATTR_NOT_FOUND)
                write_Attribute(ALIGN[2], SET_WORD, between);
        }
        // The last right side depends on the number of systems: index 3 with two of them, 1 with a
        // single one.
        take_Old("Align_Right", 2 * System.Nb - 1);
        for (i32 i = 0; i < 2 * System.Nb; ++i) read_Word(ALIGN[i], &System.Align[i]);
        read_Word("Offset_0_Stitch", &System.Offset_0_Stitch);
    }
    // Runs without the section too, so that the defaults also end up in counts.
    for (i32 s = 0; s < System.Nb; ++s) {
        System.Centre[s] = to_Counts(System.Centre[s]);
        System.Align[2 * s] = to_Counts(System.Align[2 * s]);
        System.Align[2 * s + 1] = to_Counts(System.Align[2 * s + 1]);
    }
    System.Offset_0_Stitch = static_cast<u16>(to_Counts(System.Offset_0_Stitch));
    return status;
}

i32 update_Variables_System() {
    ConfigCursor cursor;
    const i32 Status = find_Path({"Systems", "Conf"});
    my_assert(Status == 0);
    const i32 half = Cnt.Half_Needle;
    if (half == 0) return 0; // a counter without half needles: nothing can be converted back
    for (i32 s = 0; s < System.Nb; ++s) {
        // Exact for values that init_Variables_System converted; a value that is no multiple of
        // `half` loses its remainder.
        write_Attribute(CENTRE[s], SET_WORD, System.Centre[s] / half);
        write_Attribute(ALIGN[2 * s], SET_WORD, System.Align[2 * s] / half);
        write_Attribute(ALIGN[2 * s + 1], SET_WORD, System.Align[2 * s + 1] / half);
    }
    write_Attribute("Offset_0_Stitch", SET_WORD, System.Offset_0_Stitch / half);
    return 0;
}
