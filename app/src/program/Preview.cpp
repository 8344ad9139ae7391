/*
 * Decodes a PNG once from end to end and keeps nothing but the verdict. is_Picture_Sound() checks
 * the header, walks the blocks with their check sums and joins the compressed data. From the
 * header it then works out how many bytes the rows must have, and unpack() has to deliver exactly
 * that number. Below it, read_Codes() and read_Block() share one T_Bits, whose position runs on
 * from block to block. A failure at any level ends in false.
 */
#include "program/Preview.h"
#include <cstring>
#include <vector>

// Bounds memory and time: 2048 x 2048 with four channels of 16 bits unpacks to about 33.5 million
// bytes, and the size calculations below stay far within u32.
constexpr u32 SIZE_MAX_PIXELS = 2048;

namespace {
// The picture's chunks laid end to end, read bit by bit, lowest bit first.
struct T_Bits {
    // Only a reference: the vector must outlive the reader and must not change meanwhile.
    const std::vector<u8>& Data;
    size_t Pos = 0;        // in bits
    size_t Window = 32768; // how far back a repeat may reach
    // Once false it stays false. take() then gives 0, so callers may read several values and test
    // Ok afterwards.
    bool Ok = true;

    u32 take(u32 nb) {
        u32 value = 0;
        for (u32 i = 0; i < nb; i++, Pos++) {
            if (Pos / 8 >= Data.size()) {
                Ok = false;
                return 0;
            }
            // The first bit read becomes the lowest: the bits 1, 0, 1 give 5.
            value |= (Data[Pos / 8] >> Pos % 8 & 1u) << i;
        }
        return value;
    }
};

// Canonical prefix code: how many codes there are of each length, and their symbols in order.
struct T_Code {
    u16 Count[16] = {}, Symbol[288] = {};

    // False for more codes than fit, or fewer: only a single code may leave room.
    bool build(const u8* lengths, i32 nb, bool may_Be_Single = true) {
        std::memset(Count, 0, sizeof Count);
        for (i32 i = 0; i < nb; i++) Count[lengths[i]]++;
        // Length 0 means that the symbol doesn't occur, so it must not take up room among the
        // codes.
        Count[0] = 0;
        i32 left = 1;
        u16 offset[16] = {};
        for (i32 i = 1; i < 16; i++) {
            // Free codes at this length: each one left over from the shorter length splits into
            // two. Two codes of length 1 give 1 * 2 - 2 = 0, a full set.
            left = left * 2 - Count[i];
            if (left < 0) return false; // more codes than fit
            if (i < 15) offset[i + 1] = static_cast<u16>(offset[i] + Count[i]);
        }
        for (i32 i = 0; i < nb; i++)
            if (lengths[i]) Symbol[offset[lengths[i]]++] = static_cast<u16>(i);
        const i32 used = offset[15] + Count[15];
        return left == 0 || (may_Be_Single && used <= 1);
    }
    // Lengths 1, 2, 2 for A, B, C give the codes 0, 10, 11. Reading 1, 1: at length 1 the code 1
    // is not below 0 + 1, so index becomes 1, first 2 and code 2. At length 2 the code is 3,
    // within 2 to 3, and Symbol[1 + 3 - 2] is C. -1 when no code matches or the data end.
    i32 read(T_Bits& bits) const {
        i32 code = 0, first = 0, index = 0;
        for (i32 i = 1; i < 16 && bits.Ok; i++) {
            // Unlike numbers, codes arrive with their highest bit first, so they are built up here
            // and not by one longer take().
            code |= static_cast<i32>(bits.take(1));
            if (code - Count[i] < first) return Symbol[index + code - first];
            index += Count[i];
            first = (first + Count[i]) << 1;
            code <<= 1;
        }
        return -1;
    }
};

// Symbols from 257 stand for a repeat length: base plus extra bits. Symbol 266 has base 13 and one
// extra bit, thus 13 or 14.
constexpr u16 LENGTH_BASE[29] = {3,  4,  5,  6,  7,  8,  9,  10, 11,  13,  15,  17,  19,  23, 27,
                                 31, 35, 43, 51, 59, 67, 83, 99, 115, 131, 163, 195, 227, 258};
constexpr u8 LENGTH_BITS[29] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2,
                                2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0};
// The number of extra bits follows from the symbol: symbol 10 has base 33 and 10 / 2 - 1 = 4 bits,
// thus 33 to 48.
constexpr u16 DISTANCE_BASE[30] = {1,    2,    3,    4,    5,    7,    9,    13,    17,    25,
                                   33,   49,   65,   97,   129,  193,  257,  385,   513,   769,
                                   1025, 1537, 2049, 3073, 4097, 6145, 8193, 12289, 16385, 24577};

// Reads the two codes of a block that brings its own. Their lengths are themselves coded, with a
// small code that comes first.
bool read_Codes(T_Bits& bits, T_Code* letters, T_Code* distances) {
    // The sequence in which the format sends these lengths. Those not sent stay 0.
    constexpr u8 ORDER[19] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
    const u32 nb_letters = bits.take(5) + 257, nb_distances = bits.take(5) + 1, nb_lengths = bits.take(4) + 4;
    u8 lengths[320] = {};
    for (u32 i = 0; i < nb_lengths; i++) lengths[ORDER[i]] = static_cast<u8>(bits.take(3));
    T_Code code;
    if (nb_letters > 286 || nb_distances > 30 || !code.build(lengths, 19, false)) return false;
    std::memset(lengths, 0, sizeof lengths);
    // Letters and distances form one list, since a repeat may run across the border between them.
    for (u32 i = 0; i < nb_letters + nb_distances;) {
        const i32 symbol = code.read(bits);
        if (symbol < 0) return false;
        u32 repeat = 1;
        u8 value = static_cast<u8>(symbol);
        if (symbol >= 16) {
            // 16 repeats the length before it, and at the start there is none.
            if (symbol == 16 && i == 0) return false;
            value = symbol == 16 ? lengths[i - 1] : u8{0};
            repeat = symbol == 16 ? 3 + bits.take(2) : symbol == 17 ? 3 + bits.take(3) : 11 + bits.take(7);
        }
        // Keeps the writing within the array: at most 286 + 30 = 316 of its 320 places are used.
        if (i + repeat > nb_letters + nb_distances) return false;
        while (repeat--) lengths[i++] = value;
    }
    // Without a code for 256, the end mark, the block could never end.
    return lengths[256] && letters->build(lengths, static_cast<i32>(nb_letters)) &&
           distances->build(lengths + nb_letters, static_cast<i32>(nb_distances));
}

bool read_Block(T_Bits& bits, const T_Code& letters, const T_Code& distances, std::vector<u8>& out,
                size_t size) {
    for (;;) {
        i32 symbol = letters.read(bits);
        if (symbol == 256) return bits.Ok;
        if (symbol < 0 || symbol > 285) return false;
        if (symbol < 256) {
            if (out.size() >= size) return false;
            out.push_back(static_cast<u8>(symbol));
            continue;
        }
        const u32 length = LENGTH_BASE[symbol - 257] + bits.take(LENGTH_BITS[symbol - 257]);
        symbol = distances.read(bits);
        if (symbol < 0 || symbol > 29) return false;
        const u32 distance =
            DISTANCE_BASE[symbol] + bits.take(symbol < 4 ? 0 : static_cast<u32>(symbol / 2 - 1));
        // A repeat must not reach back before the first byte or beyond the window, nor make the
        // output longer than expected.
        if (distance > out.size() || distance > bits.Window || out.size() + length > size) return false;
        // Byte by byte, because a repeat may read what it has just written: distance 1 and length
        // 5 append the last byte five times.
        for (u32 i = 0; i < length; i++) out.push_back(out[out.size() - distance]);
    }
}

// Unpacks exactly `size` bytes.
bool unpack(const std::vector<u8>& packed, std::vector<u8>& out, size_t size) {
    // Two bytes of zlib header and four of check sum are the least. The method must be 8, the
    // header as a number divisible by 31, and no preset dictionary is accepted.
    if (packed.size() < 6 || (packed[0] & 15) != 8 || (packed[0] << 8 | packed[1]) % 31 || packed[1] & 32)
        return false;
    out.reserve(size);
    if (packed[0] >> 4 > 7) return false;
    // Starts behind the header. A first byte of 0x78 gives 256 << 7 = 32768 bytes of window.
    T_Bits bits{packed, 16, size_t{256} << (packed[0] >> 4)};
    for (bool last = false; !last;) {
        last = bits.take(1);
        const u32 kind = bits.take(2);
        if (!bits.Ok || kind == 3) return false;
        if (kind == 0) {
            // A stored block begins on a whole byte: position 19 becomes 24.
            bits.Pos = (bits.Pos + 7) / 8 * 8;
            const u32 length = bits.take(16);
            // The length is followed by its complement. At the end of the data both read as 0,
            // which fails here too.
            if (bits.take(16) != (length ^ 0xFFFF) || out.size() + length > size) return false;
            for (u32 i = 0; i < length; i++) out.push_back(static_cast<u8>(bits.take(8)));
            if (!bits.Ok) return false;
            continue;
        }
        T_Code letters, distances;
        if (kind == 1) {
            u8 lengths[288];
            for (i32 i = 0; i < 288; i++) lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : 8;
            letters.build(lengths, 288);
            std::memset(lengths, 5, 30);
            // 30 codes of 5 bits leave two of the 32 free, so build() returns false, but the
            // tables are filled by then. The two free codes make read() return -1.
            distances.build(lengths, 30);
        } else if (!read_Codes(bits, &letters, &distances)) {
            return false;
        }
        if (!read_Block(bits, letters, distances, out, size)) return false;
    }
    // Adler-32 over the unpacked bytes, compared with the sum behind the last block.
    u32 a = 1, b = 0;
    for (const u8 byte : out) {
        a = (a + byte) % 65521;
        b = (b + a) % 65521;
    }
    bits.Pos = (bits.Pos + 7) / 8 * 8;
    u32 sum = 0;
    // This sum is stored with its highest byte first, so take(32) would give the wrong order.
    for (i32 i = 0; i < 4; i++) sum = sum << 8 | bits.take(8);
    return bits.Ok && out.size() == size && sum == (b << 16 | a);
}

u32 long_At(const u8* data) {
    return static_cast<u32>(data[0]) << 24 | static_cast<u32>(data[1] << 16 | data[2] << 8 | data[3]);
}
}

u32 check_Sum(const u8* data, u32 length) {
    u32 sum = ~0u;
    for (u32 i = 0; i < length; i++) {
        sum ^= data[i];
        for (i32 bit = 0; bit < 8; bit++) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320u : 0);
    }
    return ~sum;
}

bool is_Picture_Sound(const u8* data, i32 length) {
    constexpr u8 SIGNATURE[8] = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    // 57 bytes are the signature, the header block of 25 and two empty blocks of 12. The fixed
    // offsets below rely on this test.
    if (length < 57 || std::memcmp(data, SIGNATURE, 8) || std::memcmp(data + 12, "IHDR", 4)) return false;
    const u32 width = long_At(data + 16), height = long_At(data + 20);
    const u8 depth = data[24], colour = data[25], laced = data[28];
    // Indexed by colour type, 0 channels meaning that there is no such type. DEPTHS adds up the
    // permitted depths: 24 permits 8 and 16.
    constexpr u8 CHANNELS[7] = {1, 0, 3, 1, 2, 0, 4}, DEPTHS[7] = {31, 0, 24, 15, 24, 0, 24};
    if (!width || !height || width > SIZE_MAX_PIXELS || height > SIZE_MAX_PIXELS || colour > 6 ||
        !CHANNELS[colour] || !(depth == 1 || depth == 2 || depth == 4 || depth == 8 || depth == 16) ||
        !(DEPTHS[colour] & depth) || data[26] || data[27] || laced > 1)
        return false;

    std::vector<u8> packed;
    u32 palette = 0;
    bool end = false;
    for (u32 pos = 8, size = static_cast<u32>(length); !end;) {
        // Each block has 12 bytes besides its content: length, name and check sum. pos never
        // passes size, so the subtraction can't wrap.
        if (size - pos < 12) return false;
        const u32 chunk = long_At(data + pos);
        const u8* name = data + pos + 4;
        // The length is tested first, otherwise the check sum would be read beyond the data.
        if (chunk > size - pos - 12 || check_Sum(name, chunk + 4) != long_At(name + 4 + chunk)) return false;
        if (!std::memcmp(name, "PLTE", 4)) {
            // One palette at most, before the picture data, in entries of three bytes and no more
            // than 256 of them.
            if (!packed.empty() || palette || chunk % 3 || chunk > 768) return false;
            palette = chunk / 3;
        } else if (name[0] < 'a' && std::memcmp(name, "IDAT", 4) && std::memcmp(name, "IEND", 4) &&
                   pos != 8) {
            // A capital first letter marks a block that no reader may skip. At position 8 stands
            // the header, checked above.
            return false; // must be understood, and is not
        }
        if (!std::memcmp(name, "IDAT", 4)) packed.insert(packed.end(), name + 4, name + 4 + chunk);
        end = !std::memcmp(name, "IEND", 4);
        pos += chunk + 12;
    }
    if (colour == 3 && !palette) return false;

    // Rows, each led by its filter; an interlaced picture has seven smaller ones one after the other.
    struct T_Grid {
        u32 X, Y, Step_X, Step_Y;
    };
    constexpr T_Grid WHOLE[] = {{0, 0, 1, 1}},
                     LACED[] = {{0, 0, 8, 8}, {4, 0, 8, 8}, {0, 4, 4, 8}, {2, 0, 4, 4},
                                {0, 2, 2, 4}, {1, 0, 2, 2}, {0, 1, 1, 2}};
    std::vector<u32> rows;
    size_t total = 0;
    for (i32 i = 0; i < (laced ? 7 : 1); i++) {
        const T_Grid& grid = laced ? LACED[i] : WHOLE[i];
        // A small picture lacks some passes: with a width of 4 the second one, from column 4, has
        // no pixels and no rows.
        if (width <= grid.X || height <= grid.Y) continue;
        // Rounded up: width 13 in the second pass gives (13 - 4 + 7) / 8 = 2, columns 4 and 12.
        const u32 columns = (width - grid.X + grid.Step_X - 1) / grid.Step_X;
        // One byte for the filter, then the pixels filled up to whole bytes: 10 pixels of one bit
        // take 1 + 2 = 3.
        const u32 bytes = 1 + (columns * depth * CHANNELS[colour] + 7) / 8;
        for (u32 y = grid.Y; y < height; y += grid.Step_Y) {
            rows.push_back(bytes);
            total += bytes;
        }
    }
    std::vector<u8> pixels;
    // On success pixels has exactly total bytes, so the loop below stays inside it.
    if (!unpack(packed, pixels, total)) return false;
    size_t pos = 0;
    for (const u32 bytes : rows) {
        // Only the filters 0 to 4 exist.
        if (pixels[pos] > 4) return false;
        pos += bytes;
    }
    return true;
}
