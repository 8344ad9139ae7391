#pragma once
// UTF-8 texts: counting, copying, reading from a file, and filling translated texts with values. No state; any thread.
// The last character of a text may be incomplete: no function reads beyond the end of the text.
#include "Types.h"
#include <cstdio>

i32 utf8_char_size(const char* c);                     // 1 to 4, 0 for a byte that begins no character
i32 utf8_token_size(const char* text, char delimiter); // bytes before the delimiter, or before the end
i32 utf8_strlen(const char* text);                     // characters
char* utf8_strncpy(char* to, const char* from, i32 n); // n characters at most; `to` holds 4 n + 1 bytes

// Copies a text; what does not fit `size` bytes is cut between two characters. Length in bytes.
i32 utf8_copy(char* to, const char* from, std::size_t size);
// The same for a formatted text (plain printf directives).
i32 utf8_print(char* to, std::size_t size, const char* format, ...) __attribute__((format(printf, 3, 4)));
// The same, behind what stands there. Length of the whole.
i32 utf8_append(char* to, std::size_t size, const char* format, ...) __attribute__((format(printf, 3, 4)));

i32 utf8_fgetc(std::FILE* file);           // code point; -1 end of file, -2 no UTF-8
u16 utf8_getwc(const char* c, u8* length); // code point; 65535 or 0 (length unchanged) when it is none
// A line, its newline kept, or its first n characters. Null at the end of the file and on a bad byte.
char* utf8_fgets(char* buffer, i32 n, std::FILE* file); // 4 n + 1 bytes

// A value for a directive of a text: a number of 32 bits, or a text.
struct T_Utf8_Arg {
    T_Utf8_Arg(i32 v) : Number(static_cast<u32>(v)) {}
    T_Utf8_Arg(u32 v) : Number(v) {}
    T_Utf8_Arg(const char* v) : Text(v ? v : "") {}
    u32 Number = 0;
    const char* Text = nullptr;
};
i32 utf8_Format(char* out, std::size_t size, const char* format, const T_Utf8_Arg* args, i32 nb_args);

// Fills a format with values: %d %u %x %c %s %%, with '-', '0' and a width of two digits. The format may come
// from a translation: a directive that does not fit its value, or has none, writes nothing, and the text is
// cut (between characters) to the buffer. Always 0.
template <class... Args>
i32 utf8_snprintf(char* out, std::size_t size, const char* format, const Args&... args) {
    const T_Utf8_Arg list[] = {T_Utf8_Arg(args)..., T_Utf8_Arg(0)};
    return utf8_Format(out, size, format, list, sizeof...(args));
}
template <std::size_t N, class... Args>
i32 utf8_sprintf(char (&out)[N], const char* format, const Args&... args) {
    return utf8_snprintf(out, N, format, args...);
}
