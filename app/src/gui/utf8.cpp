/*
 * Walks through UTF-8 text by whole characters to measure, copy, cut, decode and format it.
 * length_of tells from the first byte how long a character should be, bytes_of how much of it is
 * there; the loops built on bytes_of still move on by one byte where it gives 0. utf8_copy and
 * utf8_Format take a size that includes the closing zero, and step back over continuation bytes
 * when they have to cut. The readers of files share utf8_fgetc_cp, which reports failures as
 * negative codes.
 */
#include "gui/utf8.h"
#include <algorithm>
#include <cstdarg>
#include <cstring>

// Bytes of a character by the high four bits of its first byte; 0 = none begins so. F8 and above begin none either.
static constexpr u8 utf8_lengths[16] = {1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 2, 2, 3, 4};

// F8 to FF share their high four bits with F0, so the table alone would give them 4.
static i32 length_of(u8 first) { return first >= 0xF8 ? 0 : utf8_lengths[first >> 4]; }
static bool is_Continuation(u8 byte) { return (byte & 0xC0) == 0x80; }

// Bytes of the character that are there: the text may end inside it.
static i32 bytes_of(const char* c) {
    const i32 length = length_of(static_cast<u8>(*c));
    // Starts at 1, so the terminator itself also counts as one byte; callers test for the end of
    // the text first. Example: E4 B8 and then the end gives 2, although the length is 3.
    i32 n = 1;
    while (n < length && c[n] != 0) n++;
    return length == 0 ? 0 : n;
}

i32 utf8_char_size(const char* c) { return length_of(static_cast<u8>(*c)); }

i32 utf8_token_size(const char* text, char delimiter) {
    i32 size = 0;
    while (*text != 0 && *text != delimiter) {
        const i32 n = bytes_of(text);
        size += n;
        text += std::max(n, 1);
    }
    return size;
}

i32 utf8_strlen(const char* text) {
    i32 characters = 0;
    while (*text != 0) {
        const i32 n = bytes_of(text);
        if (n == 0)
            std::printf("invalid first byte value 0x%02X in UTF-8 sequence!\n", static_cast<u8>(*text));
        else
            characters++;
        // A byte that begins no character has n = 0; without the minimum of 1 the loop would never
        // end.
        text += std::max(n, 1);
    }
    return characters;
}

// Copies one character; returns its bytes.
static i32 utf8_charcpy(char* to, const char* from) {
    // A byte that begins no character is copied singly, so callers always get ahead.
    const i32 n = std::max(bytes_of(from), 1);
    std::memcpy(to, from, static_cast<std::size_t>(n));
    return n;
}

// n counts characters, not bytes, so `to` needs room for up to 4 * n + 1 bytes.
char* utf8_strncpy(char* to, const char* from, i32 n) {
    char* end = to;
    for (; n > 0 && *from != 0; n--) {
        const i32 bytes = utf8_charcpy(end, from);
        end += bytes;
        from += bytes;
    }
    *end = 0;
    return to;
}

// Returns the bytes copied without the terminator. With size 3, "a" followed by C3 A9 is cut at 2;
// byte 2 is the continuation A9, so the cut moves back to 1 and only "a" is copied.
i32 utf8_copy(char* to, const char* from, std::size_t size) {
    if (size == 0) return 0;
    std::size_t n = std::strlen(from);
    if (n >= size) {
        n = size - 1;
        while (n > 0 && is_Continuation(static_cast<u8>(from[n]))) n--;
    }
    // memmove, because the two texts may overlap.
    std::memmove(to, from, n);
    to[n] = 0;
    return static_cast<i32>(n);
}

static i32 print(char* to, std::size_t size, const char* format, va_list args) {
    // Formatted here first, so an argument may point into the target, which is written only
    // afterwards. A result holds at most 1023 bytes.
    char text[1024];
    std::vsnprintf(text, sizeof text, format, args);
    return utf8_copy(to, text, size);
}

i32 utf8_print(char* to, std::size_t size, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const i32 n = print(to, size, format, args);
    va_end(args);
    return n;
}

// `to` must already hold a terminated text. Returns the length of the whole text, not of the added
// part.
i32 utf8_append(char* to, std::size_t size, const char* format, ...) {
    const std::size_t used = std::strlen(to);
    if (used >= size) return static_cast<i32>(used);
    va_list args;
    va_start(args, format);
    const i32 n = print(to + used, size - used, format, args);
    va_end(args);
    return static_cast<i32>(used) + n;
}

// Returns the code point, -1 at the end of the file or -2 for a malformed character. *count is set
// only on success; `bytes` needs room for 4 and gets no terminator.
static i32 utf8_fgetc_cp(std::FILE* file, char* bytes, i32* count) {
    const i32 first = std::fgetc(file);
    if (first == EOF) return -1;
    *bytes = static_cast<char>(first);
    const i32 length = length_of(static_cast<u8>(first));
    if (length == 0) return -2;
    // The shift leaves the payload bits of the first byte: for length 2, 7F >> 2 = 1F. So C3 A9
    // gives 3, then 3 << 6 | 29 = E9.
    i32 code = length == 1 ? first : first & (0x7F >> length);
    for (i32 i = 1; i < length; i++) {
        const i32 next = std::fgetc(file);
        if (next == EOF) return -1;
        if (!is_Continuation(static_cast<u8>(next))) return -2;
        bytes[i] = static_cast<char>(next);
        code = code << 6 | (next & 0x3F);
    }
    *count = length;
    return code;
}

i32 utf8_fgetc(std::FILE* file) {
    char bytes[4];
    i32 count;
    return utf8_fgetc_cp(file, bytes, &count);
}

// Gives 65535 when the first byte begins no character and 0 when a continuation byte is missing;
// *length is left alone in both cases.
u16 utf8_getwc(const char* c, u8* length) {
    const u8 first = static_cast<u8>(*c);
    const i32 n = length_of(first);
    if (n == 0) return 65535;
    u32 code = n == 1 ? first : first & (0x7Fu >> n);
    for (i32 i = 1; i < n; i++) { // the end of the text is no continuation byte
        if (!is_Continuation(static_cast<u8>(c[i]))) return 0;
        code = code << 6 | (static_cast<u8>(c[i]) & 0x3F);
    }
    *length = static_cast<u8>(n);
    return static_cast<u16>(code);
}

// n counts characters, so the buffer needs up to 4 * n + 1 bytes. A line feed is kept as the last
// character.
char* utf8_fgets(char* buffer, i32 n, std::FILE* file) {
    char* end = buffer;
    while (n-- > 0) {
        i32 count = 0;
        const i32 code = utf8_fgetc_cp(file, end, &count);
        if (code < 0) return nullptr;
        end += count;
        if (code == '\n') break;
    }
    *end = 0;
    return buffer;
}

namespace {
struct T_Out {
    char* End;
    // Bytes still free, not counting the one kept for the terminator.
    std::size_t Room;

    void put(const char* bytes, std::size_t n) {
        if (n > Room) { // cut between characters; nothing may follow
            n = Room;
            while (n > 0 && is_Continuation(static_cast<u8>(bytes[n]))) n--;
            // Makes Room 0 after the copy, so a shorter piece that would still fit can't follow
            // the cut. With Room 2, a three-byte character is dropped whole.
            Room = n;
        }
        std::memcpy(End, bytes, n);
        End += n;
        Room -= n;
    }
    void fill(char c, std::size_t n) {
        for (; n > 0; n--) put(&c, 1);
    }
};
} // namespace

// width counts bytes and is a minimum: a longer value is written in full. `left` wins over
// `zeros`.
static void put_Field(T_Out* out, const char* value, std::size_t width, bool left, bool zeros) {
    const std::size_t n = std::strlen(value), pad = width > n ? width - n : 0;
    if (left) {
        out->put(value, n);
        out->fill(' ', pad);
    } else if (zeros) {
        // The sign goes before the zeros: "-5" in width 4 becomes "-005".
        const std::size_t sign = *value == '-' ? 1 : 0;
        out->put(value, sign);
        out->fill('0', pad);
        out->put(value + sign, n - sign);
    } else {
        out->fill(' ', pad);
        out->put(value, n);
    }
}

// Understands %c, %d, %u, %x, %s and %%, with "-", then "0", then a width of at most two digits.
// Directives without an argument left print nothing.
i32 utf8_Format(char* out, std::size_t size, const char* format, const T_Utf8_Arg* args, i32 nb_args) {
    if (size == 0) return 0;
    T_Out to{out, size - 1};
    i32 used = 0;
    while (*format != 0) {
        if (*format != '%') {
            const i32 n = std::max(bytes_of(format), 1);
            to.put(format, static_cast<std::size_t>(n));
            format += n;
            continue;
        }
        if (*++format == '%') {
            to.put(format++, 1);
            continue;
        }
        const bool left = *format == '-';
        if (left) format++;
        const bool zeros = *format == '0';
        if (zeros) format++;
        std::size_t width = 0;
        if (*format >= '1' && *format <= '9') width = static_cast<std::size_t>(*format++ - '0');
        if (width > 0 && *format >= '0' && *format <= '9')
            width = width * 10 + static_cast<std::size_t>(*format++ - '0');
        // Must come before strchr, which would find a 0 as the terminator of its list.
        if (*format == 0) break;
        const char directive = *format;
        format += std::max(bytes_of(format), 1);
        // An unknown directive is skipped without using up an argument.
        if (std::strchr("cduxs", directive) == nullptr || used >= nb_args) continue;
        const T_Utf8_Arg& arg = args[used++];
        // An argument of the wrong kind prints nothing but is used up, so the following ones keep
        // their places.
        if ((directive == 's') != (arg.Text != nullptr)) continue;
        // Just enough for the longest number, "-2147483648", with its terminator.
        char number[12];
        switch (directive) {
        case 'c':
            number[0] = static_cast<char>(arg.Number);
            to.put(number, 1);
            break;
        case 's': put_Field(&to, arg.Text, width, left, false); break;
        case 'd':
            std::snprintf(number, sizeof number, "%d", static_cast<i32>(arg.Number));
            put_Field(&to, number, width, left, zeros);
            break;
        default:
            std::snprintf(number, sizeof number, directive == 'u' ? "%u" : "%x", arg.Number);
            put_Field(&to, number, width, left, zeros);
        }
    }
    *to.End = 0;
    return 0;
}
