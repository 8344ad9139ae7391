#pragma once
// Reads and writes the two text files of a batch. A line is a statement, keyword( key=value, ... ); "/" begins a
// comment.
//
//   def.txt   file( file=1, counter=2, modname="Sleeve", info="" )    a panel, how often it is knitted in a cycle
//             defparams( file=1 )  defparam( ident=35530, idx_common=8 )  its number of a shared parameter
//             adaptation( adaptygs=[1,2], stitch=230 )  title( ... )  params( ... )  End
//   work.txt  work(file=1, current=0, cycle=2, done=14, ...)            what the machine has done
#include "Types.h"
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>

// Calls `each` for every statement until it returns false; a longer line comes in pieces of 199 characters. False when
// the file is missing.
bool read_Batch_Text(const char* path, const std::function<bool(const char* line)>& each);

// Read the value of a key, for example "counter=". 1, or 0 and *value stays: the key is missing, or the number is
// outside the limits.
const char* find_def_Value(const char* line, const char* key); // the text behind the key, or null
template <class T>
u8 get_def_int_param(const char* line, const char* key, T* value, i64 min = LLONG_MIN, i64 max = LLONG_MAX) {
    const char* text = find_def_Value(line, key);
    char* end = nullptr;
    const long long number = text ? std::strtoll(text, &end, 10) : 0;
    if (end == text || number < min || number > max) return 0;
    *value = static_cast<T>(number);
    return 1;
}
u8 get_def_bool_param(const char* line, const char* key, u8* value); // TRUE or FALSE
// "text" or [text] of less than `limit` characters; when there is none, `text` becomes empty.
u8 get_def_str_param(const char* line, const char* key, char* text, size_t limit);

// The batch in PACK_DIR, to and from `Package`.
i32 read_DEF_File();              // reads both files. 0, or -1 when def.txt is missing or describes no panel
void read_Transition_Guides();    // from def.txt; slot 0 must know how many right guides the program has
i32 save_DEF_File();              // writes both files. 0, or -1 when one failed; its old content then stays
std::string write_adapt_params(); // the settings of the transitions as five lines
std::string text_of_Work();       // content of work.txt
void read_Work(const char* line); // reads one line of work.txt

i32 replace_Text(const char* path, const std::string& text); // 0, or -1 and the old file stays
