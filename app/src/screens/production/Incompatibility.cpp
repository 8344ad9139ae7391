// The table that shows where a program does not fit the machine: item, machine's value, program's value.
#include "hmi/DFB_Modal.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Package.h"
#include "records/Screen.h"
#include "records/YarnGuides.h"
#include "screens/production/Production.h"
#include <string>

// Puts every pair back to its initial value, so that the table can't show differences left by an
// earlier check.
void init_Incompatibility_Check() { DEZ_Header_Verify = T_DEZ_Header_Verify(); }

// Several types share one text, for example 4 and 5 both give weaving. Numbers outside 1 to 8
// count as standard.
static i32 text_of_GuideType(u32 type) {
    switch (type) {
    case 1: return TXT_PLATING;
    case 2:
    case 4:
    case 5:
    case 8: return TXT_WEAVING;
    case 3:
    case 6:
    case 7: return TXT_POP_UP;
    default: return TXT_STANDARD;
    }
}

namespace {
struct T_Table {
    const T_ZonePos* Pos = Screen.Menu.Pos;
    i32 X = Pos[0].X, Width = Pos[0].Width;
    i32 Rows = 0;

    void put(i32 line, const std::string& item, const std::string& machine,
             const std::string& program) const {
        const std::string* cells[] = {&item, &machine, &program};
        for (i32 c = 0; c < 3; c++) {
            // The values are indented by a ninth of the width behind their separator. With a width
            // of 360 the separators stand at 120 and 240, the texts at 0, 160 and 280.
            const i32 x = X + c * Width / 3 + (c > 0 ? Width / 9 : 0);
            SGR_PutStr(static_cast<u16>(x), static_cast<u16>(Pos[line].Y + 1), cells[c]->c_str(), 1);
        }
    }
    void row(const std::string& item, const std::string& machine, const std::string& program) {
        const i32 line = Rows + 2;
        // Rows that no longer fit are dropped and not counted: 10 menu lines hold 8 rows.
        if (line >= Screen.Menu.Lines) return;
        put(line, item, machine, program);
        Rows++;
    }
    void frame() const {
        put(0, comment_Text(TXT_ITEM), comment_Text(TXT_MACHINE), comment_Text(TXT_PROGRAM));
        const T_ZonePos& last = Pos[Screen.Menu.Lines - 1];
        for (i32 c = 1; c < 3; c++) {
            const u16 x = static_cast<u16>(X + c * Width / 3);
            SGR_Line(x, Pos[0].Y, x, last.Y_End, 1);
        }
        SGR_HLine(static_cast<u16>(X), static_cast<u16>(X + Width - 1),
                  static_cast<u16>((Pos[1].Y + Pos[2].Y) / 2 + 1), 1);
    }

    void add_Header() {
        const T_DEZ_Header_Verify& verify = DEZ_Header_Verify;
        const struct {
            const T_Header_Pair& Pair;
            i32 Text;
        } items[] = {{verify.Gauge, TXT_GAUGE},
                     {verify.NbNeedles, TXT_NEEDLES},
                     {verify.NbSystems, TXT_KNITTING_SYSTEMS},
                     {verify.NbHeads, TXT_HEADS},
                     {verify.DEZ_Type, TXT_PROGRAM_TYPE}};
        // Only the pairs that differ get a row, so a mismatch in one item gives a table of one
        // row.
        for (const auto& item : items)
            if (item.Pair.Machine != item.Pair.Program)
                row(comment_Text(item.Text), " " + std::to_string(item.Pair.Machine),
                    " " + std::to_string(item.Pair.Program));
    }
    // Adds its row without comparing, as the load result has already named the sinkers as the
    // reason. Any value other than 0 reads as yes.
    void add_Sinker() {
        const T_Header_Pair& sinker = DEZ_Header_Verify.Sinker;
        row(comment_Text(TXT_SINKERS), comment_Text(sinker.Machine ? TXT_YES : TXT_NO),
            comment_Text(sinker.Program ? TXT_YES : TXT_NO));
    }
    // Serves both the comb and the guide result, so differences of either kind appear together,
    // the comb first.
    void add_Comb_and_Guides() {
        const T_Header_Pair& comb = DEZ_Header_Verify.Comb;
        if (comb.Machine != comb.Program)
            row(comment_Text(TXT_COMB_TYPE),
                comb.Machine ? comment_Text(TXT_TYPE) + " " + std::to_string(comb.Machine)
                             : comment_Text(TXT_NONE),
                comment_Text(TXT_TYPE) + " " + std::to_string(comb.Program));
        // Guides are numbered from 1, and the last number is included.
        for (i32 g = 1; g <= YG_All.Nb; g++) {
            const T_Header_Pair& type = DEZ_Header_Verify.YG_Type[g];
            if (type.Machine != type.Program)
                row(comment_Text(TXT_YARN_GUIDE) + " " + YG[g].Name,
                    comment_Text(text_of_GuideType(type.Machine)),
                    comment_Text(text_of_GuideType(type.Program)));
        }
    }
};
} // namespace

// Draws the frame first and then the rows that belong to the load result. Returns the number of
// rows drawn; 0 means that no table is left on the screen.
i32 Aff_Incompatibility_Config_DEZ(i32 load_result) {
    clear_Menu();
    T_Table table;
    {
        DisplayFrame frame;
        table.frame();
        switch (load_result) {
        case LOAD_MISMATCH: table.add_Header(); break;
        case LOAD_SINKER: table.add_Sinker(); break;
        case LOAD_COMB:
        case LOAD_GUIDES: table.add_Comb_and_Guides(); break;
        default: break;
        }
    }
    // Without a row the titles and lines would stand there alone, so they are cleared again. This
    // happens after the block, when the display frame has ended.
    if (table.Rows == 0) clear_Menu();
    dfb_set_modal_position(0, 0, 207);
    return table.Rows;
}
