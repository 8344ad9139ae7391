#pragma once
// The texts of a batch. A line is a statement, keyword( key=value, ... ); "/" begins a comment.
//
//   def.txt   file( file=1, counter=2, modname="Sleeve", info="" )    a panel, how often it is knitted
//             defparams( file=1 )  defparam( ident=35530, idx_common=8 )  its number of a shared parameter
//             adaptation( adaptygs=[1,2], stitch=230 )  title( ... )  params( ... )  End
//   work.txt  work(file=1, current=0, cycle=2, done=14, ...)            what the machine has done
#include "Types.h"
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>

// Calls `each` for the statements, in pieces of 199 characters, until it gives false. False when the file is missing.
bool read_Batch_Text(const char* path, const std::function<bool(const char* line)>& each);

// The value of a key, "counter=". 1 found, else the destination stays as it was; so it does when a number lies outside
// the limits.
const char* find_def_Value(const char* line, const char* key); // what stands behind the key, or null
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
// "text" or [text] of less than `limit` characters; without one it is empty.
u8 get_def_str_param(const char* line, const char* key, char* text, size_t limit);

// Both work on PACK_DIR and `Package`.
i32 read_DEF_File(); // with work.txt. 0, or -1 when it is missing or describes no panel
i32 save_DEF_File(); // writes both back. 0, or -1: what could not be written whole stays as it was
std::string write_adapt_params(); // the settings of the transitions as five lines
std::string text_of_Work();       // work.txt
void read_Work(const char* line); // one of its lines

i32 replace_Text(const char* path, const std::string& text); // 0, or -1 and the old file stays
