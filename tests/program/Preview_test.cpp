/*
 * Checks that a PNG picture is judged by decoding it and not by its checksums alone: intact
 * pictures pass, while shortened ones and those with a wrong byte under a matching checksum are
 * refused.
 */
#include "program/Preview.h"
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <vector>

using Bytes = std::vector<u8>;

TEST(Preview, pictures_that_cannot_be_decoded_are_refused_whatever_their_sums_say) {
    i32 pictures = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator("/project/simulator/room")) {
        if (entry.path().extension() != ".png" || entry.file_size() > 60000) continue;
        std::ifstream file(entry.path(), std::ios::binary);
        Bytes data{std::istreambuf_iterator<char>(file), {}};
        const i32 length = static_cast<i32>(data.size());
        EXPECT_TRUE(is_Picture_Sound(data.data(), length)) << entry.path();
        // The closing block of a PNG takes 12 bytes, so 13 fewer also cost the block before it its
        // last byte.
        EXPECT_FALSE(is_Picture_Sound(data.data(), length - 13)) << entry.path();
        if (++pictures > 12) break;
        // Blocks follow the 8 bytes of signature: four bytes of length, four of type, the data and
        // four of checksum, hence 12 besides the data.
        for (size_t pos = 8; pos + 12 < data.size();) { // one wrong byte in each block of picture data
            const size_t chunk =
                size_t{data[pos]} << 24 | data[pos + 1] << 16 | data[pos + 2] << 8 | data[pos + 3];
            if (data[pos + 4] == 'I' && data[pos + 5] == 'D') {
                Bytes bad = data;
                bad[pos + 8 + chunk / 2] ^= 0x10;
                // The checksum covers type and data and is stored with its highest byte first.
                // Renewing it leaves the decoder as the one who can notice the flipped bit.
                const u32 sum = check_Sum(&bad[pos + 4], static_cast<u32>(chunk + 4));
                for (u32 i = 0; i < 4; i++) bad[pos + 8 + chunk + i] = static_cast<u8>(sum >> (24 - 8 * i));
                EXPECT_FALSE(is_Picture_Sound(bad.data(), length)) << entry.path() << " at " << pos;
            }
            pos += chunk + 12;
        }
    }
    EXPECT_GT(pictures, 0);
}
