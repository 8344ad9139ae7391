#pragma once
// The components fitted to this machine: section Components of "config.txt", and the table `Component` that
// gives every component its boards (`Mask`) and the handler of its events. Built at the start by the main
// thread; entries that are inserted or removed later take effect at the next start.
//
//   <COVER_SEC BoardMnemo="IO" ID_SubGroup="IN" ID_Si="3">      the board, the kind, its number there
//     <Conf Invert="0"/>                                        parameters: config/Vocabulary.h
//   </COVER_SEC>
//
// While the machine runs nothing is inserted or removed.
#include "Types.h"
#include "config/Settings.h"
#include "config/Vocabulary.h"
#include "records/Bus.h"
#include <vector>

// Highest configured component + 1; 0 before the table is built. `Component` has room for all names: an id
// from the bus at or above NbComponents has no handler.
inline i32 NbComponents = 0;
inline u8 component_exists(i32 ID_St) { return ID_St >= 0 && ID_St < NbComponents && boards_of(ID_St) != 0; }

struct T_BoardMnemoEntry {
    char BoardMnemo[80] = "";
    u64 Mask = 0; // all active boards of that name
};

i32 init_Variables_Components();
i32 make_BoardMnemoTable(std::vector<T_BoardMnemoEntry>* Table); // returns the number of names
i32 create_Components_Temp(); // inserts the temperature inputs, which older files lack

// Inserts the entry of a component in front of that of the component Anchor. -1 inserted (it takes effect after a
// restart), 1 present already, 0 nothing inserted.
i32 insert_Component(u32 ID_St, u32 Anchor, const char* BoardMnemo, const char* SubGroup, i32 ID_Si);
i32 insert_Component_Form(u32 ID_St, u32 Anchor, const char* BoardMnemo, const char* SubGroup, i32 ID_Si,
                          u8 Closed); // Closed 1: <.../> without children
// The same for a component on the board "IO", with its parameters. The values ending in _707 are taken when that
// board has circuit 707.
i32 insert_Component_2(u32 ID_St, u32 Anchor, const char* SubGroup, i32 Num, i32 Den, i32 ID_Si_707,
                       i32 Invert_707, i32 ID_Si, i32 Invert);
// Entries that a device on the board "IO" needs once it is fitted, in front of that of the component Anchor:
//   static constexpr T_IO_Component BUTTONS[] = {{TKDW_UP_BUTTON_CLOSE, "IN", 30, 0, 0, 0}, ...
//   return insert_Components(TKDW_UP_MOT, BUTTONS) ? -1 : 0;
// True when one was missing: the application must start again to tell the boards.
struct T_IO_Component {
    u16 ID_St;
    const char* SubGroup;              // IN, OUT or DAC
    i32 ID_Si, Invert;                 // number on the board
    i32 ID_Si_707 = 0, Invert_707 = 0; // on a board of circuit 707
};
bool insert_Components(u32 Anchor, const T_IO_Component* Table, std::size_t Nb);
template <std::size_t N> bool insert_Components(u32 Anchor, const T_IO_Component (&Table)[N]) {
    return insert_Components(Anchor, Table, N);
}
i32 remove_Component(u32 ID_St); // 0, -499 when the entry has no end

// A section of the root, made in front of the section Anchor when missing. 0, or -1 when it is still missing.
i32 insert_Main_Markup(const char* Name, const char* Anchor);

// One parameter of a component, e.g. (RACK_MOT, "Conf", IDP::Vel, &Racking.Vel). Results: 0; -9 the attribute is
// missing, Value stays; -499 not a number, Value becomes 0; when the entry or its child is missing, the status of
// that search. Names of ramps and components give their id, as Value and as result.
i32 read_Components_ConfigFile(u32 ID_St, const char* Child, u32 ID_P, T_Field Value);
i32 update_Components_ConfigFile(u32 ID_St, const char* Child, u32 ID_P, T_Field Value); // numbers only

// The first fitted component of a group from Start on, in steps of Increment. Beyond the top: NbComponents +
// 1; below the bottom: negative. SubGroup may be null.
i32 get_ID_St_in_Group(i32 Start, u8 Group, i32 Increment, u8* SubGroup);
