#pragma once
// Reads and writes the settings of a module in "config.txt" by a table: one line per attribute, in the order in which
// they are written.
//
//   <Clean>                                      static const T_Setting CLEAN_CONST[] = {
//     <Const Enable="1" Nb="40"/>                    {"Enable", SET_BOOL, &Clean.Enable, 1},
//   </Clean>                                         {"Nb", &Clean.Nb, 40},
//                                                };
//   i32 init_Variables_Clean() {
//       set_Defaults(CLEAN_CONST);
//       return read_Settings({"Clean", "Const"}, CLEAN_CONST);
//   }
//   i32 update_Variables_Clean() { return write_Settings({"Clean", "Const"}, CLEAN_CONST, "Sample"); }
//
// - A field is any integer, Atomic<integer> or char array. Its type gives the kind of the value in the file; the
//   table names a kind only where the file differs, and for flags (SET_BOOL).
// - A default that depends on other settings: write NO_DEFAULT in the table and set the field between
//   set_Defaults and read_Settings.
// - Records in arrays, or units that differ from the file's: make the table inside the function, with the
//   addresses of that record or of local variables: const T_Setting table[] = {{"Pos", SET_SHORT,
//   &Mot[i].Pos}};
// - Attributes that are written under a condition stand in a table of their own.
// - Values derived from settings (counts of millimetres, addresses) are computed by one function of the module,
//   called after reading and after writing, so that the pages need not do it.
// - Parameters of a component: read_Components_ConfigFile and its sister in config/Components.h.
//
// All functions take the lock of the configuration and put the cursor back, unless they say otherwise.
#include "Atomic.h"
#include "Types.h"
#include "config/ConfigFile.h"
#include "config/Markup.h"
#include "config/MarkupEdit.h"
#include <type_traits>

// Kind of a value in the file. Numbers are decimal; SET_INT also reads 0x10 and 010.
enum SettingKind : u8 {
    SET_BYTE,  // 0..255; anything else is a broken invariant
    SET_BOOL,  // as SET_BYTE, stored as 0 or 1
    SET_WORD,  // unsigned, 16 bits
    SET_SHORT, // signed, 16 bits
    SET_DWORD, // unsigned, 32 bits
    SET_INT,   // signed, 32 bits
    SET_TEXT
};

enum : u8 {
    SET_READ_ONLY = 1,  // never written: set when the machine is made
    SET_WRITE_ONLY = 2, // never read
    SET_DIRECT = 4      // a text that is no number gives 0; without this flag the field keeps its value
};

constexpr i64 NO_DEFAULT = INT64_MIN;

template <class T> constexpr SettingKind kind_of_Field() {
    if (std::is_same_v<T, bool>) return SET_BOOL;
    if (std::is_unsigned_v<T>) return sizeof(T) == 1 ? SET_BYTE : sizeof(T) == 2 ? SET_WORD : SET_DWORD;
    return sizeof(T) <= 2 ? SET_SHORT : SET_INT;
}

// Address and type of a field. Made from a pointer wherever a function takes a T_Field.
struct T_Field {
    void* Address = nullptr;
    SettingKind Kind = SET_TEXT;
    i32 Size = 0; // of a text, with its end; 0 = number
    i64 (*Load)(const void*) = nullptr;
    void (*Store)(void*, i64) = nullptr;

    template <class T, class = std::enable_if_t<std::is_integral_v<T> || std::is_enum_v<T>>>
    constexpr T_Field(T* field)
        : Address(field), Kind(kind_of_Field<T>()),
          Load([](const void* p) { return static_cast<i64>(*static_cast<const T*>(p)); }),
          Store([](void* p, i64 value) { *static_cast<T*>(p) = static_cast<T>(value); }) {}
    template <class T>
    constexpr T_Field(Atomic<T>* field)
        : Address(field), Kind(kind_of_Field<T>()),
          Load([](const void* p) { return static_cast<i64>(static_cast<const Atomic<T>*>(p)->load()); }),
          Store([](void* p, i64 value) { static_cast<Atomic<T>*>(p)->store(static_cast<T>(value)); }) {}
    template <std::size_t N> constexpr T_Field(char (*text)[N]) : Address(text), Size(static_cast<i32>(N)) {}

    i64 get() const { return Load(Address); }
    void set(i64 value) const { Store(Address, value); }
    char* text() const { return static_cast<char*>(Address); }
};

struct T_Setting {
    const char* Name;
    SettingKind Kind;
    T_Field Field;
    i64 Default;
    u8 How;
    const char* Text = nullptr;

    constexpr T_Setting(const char* name, T_Field field, i64 def = NO_DEFAULT, u8 how = 0)
        : T_Setting(name, field.Kind, field, def, how) {}
    constexpr T_Setting(const char* name, SettingKind kind, T_Field field, i64 def = NO_DEFAULT, u8 how = 0)
        : Name(name), Kind(kind), Field(field), Default(def), How(how) {}
    // {"Name", &Mc.User.Name, "KELVARN"}
    template <std::size_t N>
    constexpr T_Setting(const char* name, char (*text)[N], const char* def, u8 how = 0)
        : Name(name), Kind(SET_TEXT), Field(text), Default(NO_DEFAULT), How(how), Text(def) {}
};

struct T_Settings { // made from any array of T_Setting
    const T_Setting* First;
    std::size_t Nb;
    template <std::size_t N> constexpr T_Settings(const T_Setting (&table)[N]) : First(table), Nb(N) {}
    const T_Setting* begin() const { return First; }
    const T_Setting* end() const { return First + Nb; }
};

// Names from the section down: {"Clean", "Const"}, {"Adaptation", "Const", "Speed"}, {"Sample"}.
struct T_MarkupPath {
    const char* Name[4];
};

void set_Defaults(T_Settings Table);

// 0 when the markup was found, else the status of the search; the fields keep their values where the file
// gives none. Unreadable values are passed over.
i32 read_Settings(T_MarkupPath Path, T_Settings Table);

// Writes every setting; missing markups below the section and missing attributes are inserted. A missing
// section is made in front of the section Anchor, or the status -10 returned when there is none. A failed
// insertion or write is a broken invariant.
i32 write_Settings(T_MarkupPath Path, T_Settings Table, const char* Anchor = nullptr);

// ---- The steps of these functions, for settings that no table covers. Hold the lock (ConfigCursor) from the first
// call until the cursor isn't needed any more.

// Searches from the top and leaves the cursor after the name of the last markup. Unlike find_Markup it doesn't search
// beyond a markup that has no children, but gives -10.
i32 find_Path(T_MarkupPath Path);
bool has_Children(); // the markup at the cursor has an end tag, so it can have children
i32 find_Child(const char* Name, const char* Parent); // Parent: the markup at the cursor; as find_Path
// Puts a text in front of a markup's start tag; the cursor then stands on its first character. false when the
// markup is missing.
bool insert_Before(T_MarkupPath Path, const char* Text, i32 Length);
i32 find_or_insert_Path(T_MarkupPath Path, const char* Anchor = nullptr); // Anchor as in write_Settings
// All attributes of a table, at the markup where the cursor is. The cursor stays there.
void read_Attributes(T_Settings Table);
void write_Attributes(T_Settings Table);
// One attribute of the markup at the cursor. Reading: status and effect on the field as for the typed readers of
// config/Markup.h. Writing inserts it when missing.
i32 read_Attribute(const char* Name, SettingKind Kind, T_Field Field);
void write_Attribute(const char* Name, SettingKind Kind, i64 Value);
void write_Attribute(const char* Name, const char* Text);
