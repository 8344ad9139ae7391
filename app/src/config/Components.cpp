/*
 * Keeps the component entries of the configuration text and builds the Component table from them.
 * At start the temperature entries are added if absent, the active boards are gathered by name,
 * and one walk through the section gives each component the mask of its board. The other functions
 * insert or remove entries as text, or read and write single parameters of one. They share the
 * cursor Config.CurrentPos, which each search moves, so an attribute access must directly follow
 * the search for its entry.
 */
#include "config/Components.h"
#include "Log.h"
#include "config/Slaves.h"
#include "records/Work.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {
constexpr i32 MASK_ACTIVE = 3, IO_OLD = 707, IO_NEW = 812;
constexpr const char* COMPONENTS_SECTION = "Components";

// Cursor into the entry of a component: 0, -10 when it has none.
i32 find_Component(u32 ID_St) { return find_Path({COMPONENTS_SECTION, COMPONENTS_TABLE_Names[ID_St]}); }

// The result -1 means that a new entry went in: insert_Temp_Component goes on to fill it, and
// insert_Components counts it as a change. The text goes in front of the entry of Anchor.
i32 insert_Entry(u32 Anchor, const char* Text, i32 Length) {
    Config.Modified = 1;
    return insert_Before({COMPONENTS_SECTION, COMPONENTS_TABLE_Names[Anchor]}, Text, Length) ? -1 : 0;
}

// True when no entry can be inserted. *result is what the inserter then returns: 1 = the component has an entry, 0 = a
// run is on, or the configuration has no components.
bool refuse_Insert(u32 ID_St, i32* result) {
    *result = 0;
    if (find_Path({COMPONENTS_SECTION}) || is_Machine_Running()) return true;
    *result = 1;
    // Only a clear "not found" allows the insertion. Any other status, an error included, counts
    // as an existing entry, so a doubtful section gets no duplicate.
    return find_Component(ID_St) != XML_RET_MARKUP_NOT_FOUND;
}
}

// Collects one entry per board name. Boards that share a name are merged: masks 2 and 4 under the
// same BoardMnemo give 6, so a component of that name belongs to both. Slave must be filled
// before, because the masks come from there.
i32 make_BoardMnemoTable(std::vector<T_BoardMnemoEntry>* Table) {
    Table->clear();
    SlaveDefs def;
    while (def.next()) {
        u8 state = 0;
        i32 Status = read_AttributeContent_Byte(&Config, "State", &state);
        my_assert(Status == 0);
        // Both bits must be set; a board with state 1 or 2 is passed over, and components that
        // name only such boards end up with mask 0.
        if ((state & MASK_ACTIVE) != MASK_ACTIVE) continue;
        T_BoardMnemoEntry entry;
        Status = read_AttributeContent_String(&Config, "BoardMnemo", entry.BoardMnemo);
        if (Status == XML_RET_ATTR_NOT_FOUND) continue; // screen and keys carry no components
        my_assert(Status == 0);
        const size_t StrLen = strlen(entry.BoardMnemo);
        my_assert(StrLen > 0);
        i32 index = 0;
        Status = read_AttributeContent_Int(&Config, "Index", &index);
        my_assert(Status == 0);
        const auto slave =
            std::find_if(Slave, Slave + NbSlaves, [=](const T_Slave& s) { return s.Index == index; });
        if (slave != Slave + NbSlaves) entry.Mask = slave->Mask;
        const auto same = std::find_if(Table->begin(), Table->end(), [&](const T_BoardMnemoEntry& e) {
            return strcmp(e.BoardMnemo, entry.BoardMnemo) == 0;
        });
        if (same != Table->end())
            same->Mask |= entry.Mask;
        else
            Table->push_back(entry);
    }
    // The walk must have ended for want of further entries, not because of an error halfway.
    my_assert_Text(def.status == XML_RET_MARKUP_NOT_FOUND, "Status == 0");
    return static_cast<i32>(Table->size());
}

// One walk through the section is much faster than a search per name. The first entry of a name counts.
i32 init_Variables_Components() {
    ConfigLock lock(mutex_Config);
    // Comes before the walk below, which then finds the new temperature entries like the others
    // and gives them their masks.
    create_Components_Temp();
    std::vector<T_BoardMnemoEntry> boards;
    make_BoardMnemoTable(&boards);

    my_assert(Config.Length >= 0);
    // May run only once, since NbComponents is set at the end and must still be 0 here.
    my_assert_Text(NbComponents == 0, "Component == ((void *)0)");
    i32 status = find_Path({COMPONENTS_SECTION});
    my_assert_Text(status == 0 && has_Children(), "Status == 0");
    const ConfigCursor section;

    std::vector<std::pair<const char*, i32>> names;
    for (i32 i = 0; i < NB_COMPONENT_NAMES; ++i) names.emplace_back(COMPONENTS_TABLE_Names[i], i);
    // Sorted for the binary search below; the second member keeps the component's number, which
    // sorting would otherwise lose.
    std::sort(names.begin(), names.end(), [](auto& a, auto& b) { return strcmp(a.first, b.first) < 0; });
    bool seen[NB_COMPONENT_NAMES] = {};
    for (T_Component& component : Component) {
        component.Mask = 0;
        component.Callback = nullptr;
    }
    i32 highest = 0;
    for (char name[80] = ""; (status = get_NextMarkup(&Config, name, sizeof name, COMPONENTS_SECTION)) == 0;
         name[0] = 0) { // a stray "CONFIG" would restart at the top
        // Cuts the name at a slash, tab or line end, so that "X/" from a self-closing tag compares
        // equal to "X".
        name[strcspn(name, "/\t\r\n")] = 0;
        const auto found =
            std::lower_bound(names.begin(), names.end(), name,
                             [](auto& entry, const char* text) { return strcmp(entry.first, text) < 0; });
        // Skips names outside the table, such as those of child markups, and repeated entries.
        if (found == names.end() || strcmp(found->first, name) != 0 || seen[found->second]) continue;
        const i32 id = found->second;
        seen[id] = true;
        highest = std::max(highest, id);
        char board[80];
        read_AttributeContent_String(&Config, "BoardMnemo", board);
        // A board name that is not among the active boards leaves the mask at 0.
        for (const T_BoardMnemoEntry& entry : boards)
            if (strcmp(entry.BoardMnemo, board) == 0) Component[id].Mask = entry.Mask;
    }
    my_assert_Text(highest > 0, "NbComponents > 0");
    // One more than the highest number found, not a count of entries: with only components 3 and 7
    // present it is 8. Numbers without an entry keep mask 0.
    NbComponents = highest + 1;
    return 0;
}

// Fills the entry only when it is new; an existing one keeps its settings.
static i32 insert_Temp_Component(u32 ID_St, const char* BoardMnemo, i32 ID_Si) {
    ConfigLock lock(mutex_Config);
    const i32 result = insert_Component(ID_St, CAR_MOT, BoardMnemo, "ADC", ID_Si);
    if (result != -1) return result;
    // The searches for Const and Conf move the cursor, so its place is kept and restored at the
    // end.
    const i32 entry = Config.CurrentPos;
    i32 _Status = find_or_insert_Path({COMPONENTS_SECTION, COMPONENTS_TABLE_Names[ID_St], "Const"});
    my_assert(_Status == 0);
    write_Attribute("Offset", SET_BYTE, 0);
    _Status = find_or_insert_Path({COMPONENTS_SECTION, COMPONENTS_TABLE_Names[ID_St], "Conf"});
    my_assert(_Status == 0);
    write_Attribute("Invert", SET_BYTE, 0);
    write_Attribute("Num", SET_BYTE, 1);
    write_Attribute("Den", SET_BYTE, 0); // a power of two
    Config.CurrentPos = entry;
    return 0;
}

// The IO board gets a temperature input only with hardware 812; the two carriage boards get theirs
// regardless of hardware number.
i32 create_Components_Temp() {
    if (read_HwPcbNum("IO") == IO_NEW) insert_Temp_Component(TEMP_IO, "IO", 1);
    insert_Temp_Component(TEMP_CAR_F, "CAR_Front", 2);
    insert_Temp_Component(TEMP_CAR_B, "CAR_Back", 2);
    return 0;
}

i32 insert_Component(u32 ID_St, u32 Anchor, const char* BoardMnemo, const char* SubGroup, i32 ID_Si) {
    return insert_Component_Form(ID_St, Anchor, BoardMnemo, SubGroup, ID_Si, 0);
}

// Returns -1 after inserting, 1 if the component already has an entry, and 0 if a run is on, the
// section is absent or the insertion did not take place. With Closed the entry is a self-closing
// tag; otherwise it has an end tag and room for children.
i32 insert_Component_Form(u32 ID_St, u32 Anchor, const char* BoardMnemo, const char* SubGroup, i32 ID_Si,
                          u8 Closed) {
    ConfigLock lock(mutex_Config);
    i32 result;
    if (refuse_Insert(ID_St, &result)) return result;
    const char* name = COMPONENTS_TABLE_Names[ID_St];
    char text[400];
    const i32 length =
        Closed ? snprintf(text, sizeof text, "\n<%s BoardMnemo=\"%s\" ID_SubGroup=\"%s\" ID_Si=\"%i\"/>\n\n",
                          name, BoardMnemo, SubGroup, ID_Si)
               : snprintf(text, sizeof text,
                          "<%s BoardMnemo=\"%s\" ID_SubGroup=\"%s\" ID_Si=\"%i\">\n  </%s>\n  ", name,
                          BoardMnemo, SubGroup, ID_Si, name);
    // snprintf returns the length the whole text needs, even when it had to cut it, so this
    // catches a text that did not fit.
    my_assert(length < static_cast<i32>(sizeof text));
    return insert_Entry(Anchor, text, length);
}

// The caller gives input number and inversion twice, because the wiring differs between IO boards:
// hardware 707 takes the _707 pair, any other the last two. Results are as for
// insert_Component_Form.
i32 insert_Component_2(u32 ID_St, u32 Anchor, const char* SubGroup, i32 Num, i32 Den, i32 ID_Si_707,
                       i32 Invert_707, i32 ID_Si, i32 Invert) {
    ConfigLock lock(mutex_Config);
    Config.Modified = 1;
    i32 result;
    if (refuse_Insert(ID_St, &result)) return result;
    if (read_HwPcbNum("IO") == IO_OLD) {
        ID_Si = ID_Si_707;
        Invert = Invert_707;
    }

    const char* name = COMPONENTS_TABLE_Names[ID_St];
    char parameters[120];
    // Inputs and outputs need only the inversion; Num and Den matter for a DAC alone. Any other
    // subgroup inserts nothing and gives 0.
    if (strcmp(SubGroup, "IN") == 0 || strcmp(SubGroup, "OUT") == 0)
        snprintf(parameters, sizeof parameters, "<Conf Invert=\"%i\" />\n", Invert);
    else if (strcmp(SubGroup, "DAC") == 0)
        snprintf(parameters, sizeof parameters,
                 "<Conf Invert=\"%i\" Num=\"%i\" Den=\"%i\" />\n    <Const Offset=\"0\" />\n", Invert, Num,
                 Den);
    else
        return 0;
    char text[400];
    const i32 length = snprintf(text, sizeof text,
                                "<%s BoardMnemo=\"IO\" ID_SubGroup=\"%s\" ID_Si=\"%i\">\n    %s  </%s>\n  ",
                                name, SubGroup, ID_Si, parameters, name);
    my_assert(length < static_cast<i32>(sizeof text));
    return insert_Entry(Anchor, text, length);
}

// True when at least one entry was added. An existing entry does not stop the loop, and since each
// new one goes directly before Anchor, the entries end up in table order.
bool insert_Components(u32 Anchor, const T_IO_Component* Table, std::size_t Nb) {
    bool missing = false;
    for (const T_IO_Component* c = Table; c < Table + Nb; ++c)
        missing |= insert_Component_2(c->ID_St, Anchor, c->SubGroup, 1, 0, c->ID_Si_707, c->Invert_707,
                                      c->ID_Si, c->Invert) == -1;
    return missing;
}

// Cuts the entry out of the text, from the start of its line to the line break after its end. The
// result 0 also covers a component without an entry and a refusal during a run.
i32 remove_Component(u32 ID_St) {
    ConfigLock lock(mutex_Config);
    Config.Modified = 1;
    if (find_Component(ID_St) || is_Machine_Running()) return 0;
    const bool closed = !has_Children();
    const i32 tag = Config.CurrentPos;
    i32 first = tag;
    while (first > 0 && Config.Data[first - 1] != '\n') --first;

    // From here last moves forward to the final bracket of the entry. Nothing is changed until
    // both limits have been checked.
    i32 last = find_TagEnd(&Config, tag);
    if (last < 0) return XML_RET_DAMAGED;
    // Stops at the first "</" after the opening tag. That is the entry's own end tag as long as
    // its children are self-closing, the form insert_Component_2 writes.
    if (!closed) {
        while (last + 1 < Config.Length && !(Config.Data[last] == '<' && Config.Data[last + 1] == '/'))
            ++last;
    }
    while (last < Config.Length && Config.Data[last] != '>') ++last;
    ++last;
    if (last < Config.Length && Config.Data[last] == '\n') ++last;
    // Reaching the end of the text means that the closing bracket was not found or nothing follows
    // the entry; the text then stays as it is.
    if (first >= last || last >= Config.Length) return XML_RET_DAMAGED;
    // The ranges overlap, hence memmove. With first 100, last 180 and Length 1000, 820 bytes move
    // down and Length becomes 920.
    memmove(Config.Data + first, Config.Data + last, static_cast<size_t>(Config.Length - last));
    Config.Length -= last - first;
    Config.CurrentPos = first;
    return 0;
}

i32 insert_Main_Markup(const char* Name, const char* Anchor) {
    ConfigLock lock(mutex_Config);
    if (find_Path({Name}) == 0) return 0;
    char text[200];
    const i32 length = snprintf(text, sizeof text, "<%s>\n</%s>\n\n", Name, Name);
    my_assert(length < static_cast<i32>(sizeof text));
    insert_Before({Anchor}, text, length);
    // Success is judged by searching again, which also leaves the cursor at the section, as in the
    // case where it already existed.
    return find_Path({Name}) == 0 ? 0 : -1;
}

namespace {
// Type and Model have no field in the application: only the download to the boards reads them (comm/Download.cpp).
ParamKind kind_Parameter(u32 ID_P) {
    return ID_P == IDP::Type || ID_P == IDP::Model ? PARAM_NONE : PARAM_COMP_Kinds[ID_P];
}
bool is_Number(ParamKind kind) { return kind == PARAM_BYTE || kind == PARAM_WORD || kind == PARAM_SHORT; }
// Meant for kinds that passed is_Number; whatever is neither byte nor short comes out as a word.
SettingKind number_Kind(ParamKind kind) {
    return kind == PARAM_BYTE ? SET_BYTE : kind == PARAM_SHORT ? SET_SHORT : SET_WORD;
}

i32 find_ComponentChild(u32 ID_St, const char* Child) {
    my_assert(Config.Length >= 0);
    return find_Path({COMPONENTS_SECTION, COMPONENTS_TABLE_Names[ID_St], Child});
}
}

// For a number the result is the status of the read. Ramps and components stand in the file as
// names: their number goes into Value and is also the result, so ramp 5 returns 5 and a positive
// result is no error. If the child or the attribute is missing, that status comes back and Value
// is not set.
i32 read_Components_ConfigFile(u32 ID_St, const char* Child, u32 ID_P, T_Field Value) {
    ConfigCursor cursor;
    if (const i32 Missing = find_ComponentChild(ID_St, Child)) return Missing;
    const char* name = PARAM_COMP_TABLE_Names[ID_P];
    const ParamKind kind = kind_Parameter(ID_P);
    if (kind == PARAM_NONE) {
        LOG_ERROR("Erreur : ID_Param %i inconnu", static_cast<i32>(ID_P));
        return 0;
    }
    if (is_Number(kind)) return read_Attribute(name, number_Kind(kind), Value);

    char text[200];
    i32 Status = read_AttributeContent_String(&Config, name, text);
    if (Status) return Status;
    if (kind == PARAM_RAMP) {
        Status = get_Mot_Ramp_ID(text);
        my_assert((Status >= 0) && (Status < 256));
    } else {
        Status = get_Component_ID(text);
        my_assert(Status >= 0);
    }
    Value.set(Status);
    return Status;
}

// Does not create a missing child: the status of the search comes back and nothing is written.
i32 update_Components_ConfigFile(u32 ID_St, const char* Child, u32 ID_P, T_Field Value) {
    ConfigCursor cursor;
    if (const i32 Missing = find_ComponentChild(ID_St, Child)) return Missing;
    const ParamKind kind = kind_Parameter(ID_P);
    if (is_Number(kind)) {
        write_Attribute(PARAM_COMP_TABLE_Names[ID_P], number_Kind(kind), Value.get());
    } else {
        LOG_ERROR("Erreur : ID_Param %i inconnu", static_cast<i32>(ID_P));
        write_Attribute(PARAM_COMP_TABLE_Names[ID_P], "");
    }
    return 0;
}

// Searches from Start, itself included, in steps of Increment for a component of the group. To
// continue after a hit, pass that number plus Increment. Running off the top gives NbComponents +
// 1, running off the bottom a negative number: from 5 in steps of -2 without a hit, the search
// tries 5, 3 and 1 and returns -1.
i32 get_ID_St_in_Group(i32 Start, u8 Group, i32 Increment, u8* SubGroup) {
    my_assert(Group < NB_COMP_GROUPS_DEF);
    my_assert(Increment != 0);
    if (Start >= NbComponents || (Start < 0 && Increment < 0)) return NbComponents + 1;
    ConfigCursor cursor;
    my_assert(Config.Length >= 0);
    i32 id = Start;
    for (; id >= 0; id += Increment) {
        if (id >= NbComponents) return NbComponents + 1;
        char name[80];
        // The order matters: find_Component sets the cursor to the entry whose ID_SubGroup is read
        // next. That one attribute yields both group and subgroup; an entry without it is passed
        // over.
        if (!component_exists(id) || find_Component(static_cast<u32>(id)) ||
            read_AttributeContent_String(&Config, "ID_SubGroup", name) || get_CompGroup_ID(name) != Group)
            continue;
        // Written only on a hit; callers that need just the number pass null.
        if (SubGroup) *SubGroup = static_cast<u8>(get_CompSubGroup_ID(name));
        return id;
    }
    return id;
}
