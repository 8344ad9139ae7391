// Writes the sample programs of the simulated machines:  make_programs FOLDER  (the project's, or another one)
// After a change here or in the program writer, run it on the project and commit what it wrote.
//
// Those in tests/program/refused are what no machine can knit: their names say why.
#include "Knitting.h"
#include "Process.h"
#include "program/Guides.h"
#include "records/Machine.h"
#include "records/YarnGuides.h"
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <optional>

using std::string;
using std::vector;

constexpr i32 WEAVING = 35; // cm/s

// Rib of the two beds, then one tube round, so that the edge does not run.
static void cast_On(i32 guide, i32 first, i32 last) {
    const i32 odd = odd_Needles(first, last), even = even_Needles(first, last), all = needles(first, last);
    knit({{guide, FRONT, odd, BACK, even}}, {STITCH_EDGE});
    knit({{guide, FRONT, all}}, {STITCH_EDGE});
    knit({{guide, BACK, even}}, {STITCH_EDGE});
    knit({{guide, FRONT, all}}, {STITCH_EDGE});
}

static vector<u8> jersey() {
    begin(1, 120, {3});
    cast_On(3, 1, 120);
    const i32 all = needles(1, 120);
    repeat_by_Param(50, [&] {
        knit({{3, FRONT, all}});
        knit({{3, FRONT, all}});
    });
    return finish({{"Plain jersey panel", "120 needles, 100 rows and the edge", "Guide 3"}});
}

// Full needle rib; the back bed racks by one needle and back, which slants the ribs.
static void slanted_Rib(i32 guide, i32 front, i32 back) {
    for (i32 racking : {100, 100, 102, 102, 104, 104, 102, 102})
        knit({{guide, FRONT, front, BACK, back}}, {STITCH_RIB, racking});
}
static vector<u8> rib_with_racking() {
    begin(1, 100, {4});
    cast_On(4, 1, 100);
    const i32 front = needles(1, 100), back = needles(1, 99);
    repeat(12, [&] { slanted_Rib(4, front, back); });
    return finish({{"Racked rib", "100 needles, racking up to two needles", "Guide 4"}});
}

// The carriage transfers on its way back too: no stitch stays behind, and the guide is where the next row begins.
static void transfer(Bed to, i32 moved) {
    const T_Feed needles =
        to == FRONT ? T_Feed{0, BACK, moved, FRONT_TUCK, moved} : T_Feed{0, FRONT, moved, BACK_TUCK, moved};
    for (i32 way = 0; way < 2; way++) knit({needles}, {STITCH_EDGE, 100, CAR_SPEED, to == FRONT ? 2 : 1});
}
// Every second stitch goes to the back bed, knits there for two rows and comes back. The sinkers hold the fabric, on
// the front bed alone as long as only that one knits.
static void moved_Ribs(i32 guide, i32 all, i32 stay, i32 moved) {
    for (i32 row = 0; row < 4; row++) knit({{guide, FRONT, all}}, {STITCH_PLAIN, 100, CAR_SPEED, 0, 1});
    transfer(BACK, moved);
    knit({{guide, FRONT, stay, BACK, moved}}, {STITCH_RIB, 100, CAR_SPEED, 0, 3});
    knit({{guide, FRONT, stay, BACK, moved}}, {STITCH_RIB, 100, CAR_SPEED, 0, 3});
    transfer(FRONT, moved);
}
static vector<u8> ribs_by_transfer() {
    begin(1, 96, {3});
    cast_On(3, 1, 96);
    const i32 all = needles(1, 96), stay = odd_Needles(1, 96), moved = even_Needles(1, 96);
    repeat(6, [&] { moved_Ribs(3, all, stay, moved); });
    return finish({{"Ribs by transfer", "96 needles, every second stitch goes to the back bed and returns",
                    "Guide 3"}});
}

// Four fields of colour, each with a guide of its own, two of them from the left. Two systems knit two fields in a
// pass; the guides of the other two wait at the near side and go the next time. Before each turn every guide goes
// beside its field.
static void four_Fields() {
    const i32 guides[] = {2, 3, 12, 13};
    for (i32 shift : {0, 3, 6, 9, 12, 9, 6, 3}) { // the borders go to and fro
        T_Feed fields[4];
        for (i32 i = 0; i < 4; i++) {
            const i32 first = i == 0 ? 1 : 30 * i - 5 + shift, last = i == 3 ? 120 : 30 * i + 24 + shift;
            fields[i] = {guides[i], FRONT, needles(first, last)};
            guide_Stops(guides[i], first - 3, last + 3);
            guide_Start(guides[i], first - 3);
        }
        const auto& [a, b, c, d] = fields;
        knit({a, b});
        knit({b, a});
        knit({c, d});
        knit({d, c});
    }
}
static vector<u8> intarsia() {
    begin(1, 120, {2, 3, 12, 13});
    cast_On(2, 1, 120);
    repeat(9, four_Fields);
    return finish({{"Intarsia", "Four fields, guides 2, 3, 12 and 13"}});
}

// A sleeve: one needle more on each side every fourth row. At first the take-down draws the cast-on tight.
static vector<u8> shaped() {
    begin(1, 110, {3});
    guide_Stops(3, 22, 89);
    guide_Start(3, 22);
    cast_On(3, 31, 80);
    directive(DIR_TAKEDOWN, 3, 50, 0, 0);
    for (i32 wider = 0; wider < 30; wider++) {
        const i32 first = 30 - wider, last = 81 + wider, all = needles(first, last);
        guide_Stops(3, first - 8, last + 8);
        for (i32 row = 0; row < 4; row++) knit({{3, FRONT, all}});
    }
    return finish({{"Sleeve", "From 50 to 110 needles", "Guide 3"}});
}

// Two fronts side by side, a guide for each.
static vector<u8> two_articles() {
    begin(1, 130, {3, 4});
    article(1, 1, 60);
    article(2, 71, 130);
    const i32 right = needles(1, 60), left = needles(71, 130);
    const i32 right_odd = odd_Needles(1, 60), left_odd = odd_Needles(71, 130);
    const i32 right_even = even_Needles(1, 60), left_even = even_Needles(71, 130);
    guide_Stops(3, -5, 64);
    guide_Stops(4, 67, 136);
    guide_Start(4, 67);
    knit({{3, FRONT, right_odd, BACK, right_even}, {4, FRONT, left_odd, BACK, left_even}}, {STITCH_EDGE});
    knit({{3, FRONT, right}, {4, FRONT, left}}, {STITCH_EDGE});
    repeat(50, [&] {
        knit({{3, FRONT, right}, {4, FRONT, left}});
        knit({{3, FRONT, right}, {4, FRONT, left}});
    });
    return finish({{"Two fronts", "Twice 60 needles side by side", "Guides 3 and 4"}});
}

// The same with room between them: a guide of the right side, and its partner of the left side.
static vector<u8> two_backs(i32 guide, const vector<i32>& beside = {}) {
    const i32 partner = right_Guides() + guide;
    vector<i32> guides = {guide, partner};
    guides.insert(guides.end(), beside.begin(), beside.end());
    begin(1, 260, guides);
    article(1, 1, 60);
    article(2, 201, 260);
    const i32 right = needles(1, 60), left = needles(201, 260);
    guide_Stops(guide, -10, 70);
    guide_Stops(partner, 190, 270);
    guide_Start(partner, 190);
    repeat(50, [&] {
        knit({{partner, FRONT, left}, {guide, FRONT, right}});
        knit({{guide, FRONT, right}, {partner, FRONT, left}});
    });
    return finish({{"Two backs", "Twice 60 needles with room between them", "A guide of both sides"}});
}

// The comb comes up to take the first courses, and draws them down. In a series all guides go back to their traps: the
// fabric is pressed off, and the next panel begins by itself. Else the comb holds it until the operator takes it out.
static vector<u8> with_comb(bool series = false) {
    begin(1, 120, {3}, {4});
    with_Comb();
    if (series) release_Yarn(3);
    cast_On(3, 1, 120);
    const i32 all = needles(1, 120);
    directive(DIR_COMB_MOVE, 1, 0, 0, 0);
    directive(DIR_COMB_TORQUE, 4, 300, 0, 0);
    leave_Trap(4); // once the comb is under the needles
    for (i32 i = 0; i < 20; i++) knit({{i < 2 ? 4 : 3, FRONT, all}});
    repeat_by_Param(50, [&] {
        knit({{3, FRONT, all}});
        knit({{3, FRONT, all}});
    });
    if (series) {
        knit({{3, FRONT, all}});
        enter_Trap(3);
        knit({{3, FRONT, all}});
    }
    knit({{4, FRONT, all}});
    enter_Trap(4);
    knit({{4, FRONT, all}});
    return finish({{"Panel with comb", "120 needles", "Guides 3 and 4"}});
}

// Stripes: their guides come out of the traps for them and go back, at the end two at a time, of traps far from each
// other where there are so many. For a guide of the left the carriage first runs there. Of two solenoid guides one is
// cut and the other one held, which takes a way to the traps for each.
static vector<u8> stripes(i32 left) {
    const i32 outer = right_Guides() > 8 ? 10 : 4;
    begin(1, 100, {3}, outer == 4 ? vector<i32>{2, 4, left} : vector<i32>{2, 4, outer, left});
    const i32 all = needles(1, 100);
    const auto stripe = [&](const vector<i32>& guides, bool cut) {
        vector<T_Feed> feeds;
        for (i32 guide : guides) feeds.push_back({guide, FRONT, all});
        for (i32 row = 1; row <= 4; row++) {
            for (i32 guide : guides) {
                if (row == 1) leave_Trap(guide);
                if (row == 4) enter_Trap(guide, cut && (YG_All.With_Motor || guide == guides[0]));
            }
            knit(feeds);
        }
    };
    release_Yarn(3);
    cast_On(3, 1, 100);
    knit({{3, FRONT, all}});
    enter_Trap(3);
    knit({{3, FRONT, all}});
    stripe({2}, true);
    stripe({4}, false);
    empty_Pass();
    stripe({left}, true);
    empty_Pass();
    stripe({3}, true);
    stripe({2, outer}, true);
    return finish({{"Stripes", "100 needles, some guides of the right and one of the left"}});
}

// Solenoid guides 6R and 2L share a track: each comes out of its trap soon after the other one was sent to its own,
// together with one that is cut and goes first.
static vector<u8> shared_track() {
    begin(1, 100, {3}, {4, 6, 7, 8});
    const i32 all = needles(1, 100);
    const auto pair = [&](i32 cut, i32 held) {
        for (i32 guide : {cut, held}) leave_Trap(guide);
        knit({{cut, FRONT, all}, {held, FRONT, all}});
        enter_Trap(cut);
        enter_Trap(held, false);
        knit({{cut, FRONT, all}, {held, FRONT, all}});
    };
    cast_On(3, 1, 100);
    repeat(2, [&] {
        pair(4, 6);
        knit({{3, FRONT, all}});
        pair(7, 8);
        knit({{3, FRONT, all}});
    });
    pair(4, 6);
    knit({{3, FRONT, all}});
    enter_Trap(3);
    knit({{3, FRONT, all}});
    return finish({{"Shared track", "100 needles, guides 6R and 2L in turn"}});
}

// Guide 5 knits one row when the fabric has got wider, and stays at the left.
static vector<u8> left_behind() {
    begin(1, 100, {3, 5});
    cast_On(3, 11, 90);
    for (i32 wider = 1; wider <= 10; wider++) {
        const i32 row = needles(11 - wider, 90 + wider);
        knit({{3, FRONT, row}});
        knit({{3, FRONT, row}});
    }
    const i32 all = needles(1, 100);
    knit({{3, FRONT, all}, {5, FRONT, all}});
    knit({{3, FRONT, all}});
    return finish({{"Left behind", "From 80 to 100 needles, guide 5 stays at the left"}});
}

// Rib, and between the beds the yarn of a weaving guide.
static vector<u8> woven(i32 weaver) {
    begin(1, 100, {2, weaver});
    cast_On(2, 1, 100);
    const i32 front = needles(1, 100), back = needles(1, 99);
    repeat_by_Param(20, [&] {
        weave(weaver, {{2, FRONT, front, BACK, back}});
        weave(weaver, {{2, FRONT, front, BACK, back}});
    });
    return finish({{"Woven rib", "100 needles", "Guide 2 knits, guide 3 weaves"}, true, true, {50}, WEAVING});
}

// An entry more in section 33, which stands behind the header: length at 36, count at 38.
static vector<u8> with_Model_Param(const vector<u8>& entry, vector<u8> file) {
    file[37] = u8(file[37] + entry.size());
    file[39]++;
    file.insert(file.begin() + 40 + file[42] + 3, entry.begin(), entry.end());
    return file;
}

// What the guides of a program have to be, for those that have a cam guide.
static vector<u8> with_Types(const vector<i32>& guides, const vector<u8>& file) {
    vector<u8> entry = {u8(YG[guides[0]].Type == GUIDE_WEAVING ? 22 : 27), 3, u8(guides.size())};
    for (i32 guide : guides) entry.push_back(u8(get_motor_to_yg_model(guide)));
    return with_Model_Param(entry, file);
}

// Guides with a cam guide, one of either side, come out of their traps for a few rows and go back. They weave, or
// knit in place of the other one.
static vector<u8> carried_Stripes(const vector<i32>& carried) {
    begin(1, 100, {2}, carried);
    const bool weaves = YG[carried[0]].Type == GUIDE_WEAVING;
    release_Yarn(2);
    cast_On(2, 1, 100);
    const i32 front = needles(1, 100), back = needles(1, 99);
    for (i32 guide : carried) {
        knit({{2, FRONT, front, BACK, back}});
        knit({{2, FRONT, front, BACK, back}});
        const bool right = YG[guide].Right; // it sets out away from its trap
        if (!right) knit({{2, FRONT, front, BACK, back}});
        for (i32 row = 1; row <= 6; row++) {
            if (row == 1) leave_Trap(guide);
            if (row == 6) enter_Trap(guide);
            if (weaves)
                weave(guide, {{2, FRONT, front, BACK, back}});
            else
                knit({{guide, FRONT, front, BACK, back}});
        }
        if (!right) knit({{2, FRONT, front, BACK, back}});
    }
    knit({{2, FRONT, front, BACK, back}});
    enter_Trap(2);
    knit({{2, FRONT, front, BACK, back}});
    return finish(
        {{"Stripes", "100 needles", weaves ? "Guide 2 knits, guides 3 weave" : "Guides 2 and 3 knit"},
         true,
         true,
         {50},
         WEAVING});
}

// Every second row has the yarn of a guide that pops up for it.
static vector<u8> popup(i32 guide) {
    begin(1, 100, {2, guide});
    cast_On(2, 1, 100);
    const i32 all = needles(1, 100);
    repeat_by_Param(20, [&] {
        for (const i32 next : {2, guide}) {
            knit({{next, FRONT, all}});
            knit({{next, FRONT, all}});
        }
    });
    return finish({{"Two colours", "100 needles", "Guide 2, and guide 3 that pops up"}});
}

// A little of everything: slanted rib, a stripe whose guide comes out of its trap, ribs by transfer, fields of colour.
static vector<u8> sampler() {
    begin(1, 120, {2, 3, 12, 13}, {6});
    release_Yarn(3);
    cast_On(3, 1, 120);
    const i32 all = needles(1, 120), back = needles(1, 119);
    slanted_Rib(3, all, back);
    transfer(FRONT, back);
    const auto plain = [&](i32 rows) {
        for (i32 row = 0; row < rows; row++) knit({{3, FRONT, all}});
    };
    plain(4);
    for (i32 row = 1; row <= 4; row++) {
        if (row == 1) leave_Trap(6);
        if (row == 4) enter_Trap(6);
        knit({{6, FRONT, all}});
    }
    const i32 stay = odd_Needles(1, 120), moved = even_Needles(1, 120);
    for (i32 i = 0; i < 2; i++) moved_Ribs(3, all, stay, moved);
    four_Fields();
    guide_Stops(3, -5, 126);
    guide_Start(3, -5);
    plain(6);
    return finish({{"Sampler", "Slanted rib, a stripe, ribs by transfer, four fields of colour",
                    "Guides 2, 3, 6, 12 and 13"}});
}

// 2506 passes: cycles in cycles, with a pass now and then in which the carriage only runs back.
static vector<u8> long_cycles() {
    begin(1, 120, {3, 5});
    cast_On(3, 1, 120);
    const i32 all = needles(1, 120), odd = odd_Needles(1, 120), even = even_Needles(1, 120);
    repeat(5, [&] {
        repeat(10, [&] {
            repeat(20, [&] {
                knit({{3, FRONT, all}});
                knit({{3, FRONT, all}});
            });
            repeat(2, [&] {
                knit({{5, FRONT, odd, BACK, even}});
                knit({{5, FRONT, even, BACK, odd}});
            });
            knit({{5, FRONT, odd, BACK, even}}); // and back to where the other guide waits
            empty_Pass();
            knit({{3, FRONT, all}});
            knit({{5, FRONT, even, BACK, odd}});
            empty_Pass();
            knit({{3, FRONT, all}});
        });
    });
    knit({{3, FRONT, all}});
    knit({{3, FRONT, all}});
    return finish({{"Long program", "2506 passes in nested cycles", "Guides 3 and 5"}});
}

// ---- Batches: the parts of a garment, each with its own length. They share the rest of the parameters.

struct T_Part {
    string Name;
    i32 Needles, Guide, Rows, Pieces;
    i32 Needles_2 = 0;              // of another one beside it
    i32 Weaver = 0;                 // a weaving guide that goes along
    i32 Stripe = 0;                 // a guide of the left that comes out of its trap for a few rows
    i32 Guide_2 = 0;                // of the other one, 0 = the partner of the guide
    std::optional<Bed> Jersey = {}; // all its loops hang on this bed; otherwise on both
};

static vector<u8> part(const T_Part& part) {
    const i32 last = part.Needles, second = last + 141;
    const i32 width = part.Needles_2 ? second + part.Needles_2 - 1 : last;
    const i32 guide = part.Guide, next = part.Guide_2 ? part.Guide_2 : right_Guides() + guide;
    vector<i32> guides = {guide};
    if (part.Needles_2) guides.push_back(next);
    if (part.Weaver) guides.push_back(part.Weaver);
    begin(1, width, guides, part.Stripe ? vector<i32>{part.Stripe} : vector<i32>{});
    const Bed bed = part.Jersey.value_or(FRONT);
    const i32 all = needles(1, last);
    vector<T_Feed> row = {{guide, bed, all}};
    if (part.Jersey) ends_in_Jersey(bed);
    if (part.Weaver) row = {{guide, FRONT, needles(1, last), BACK, needles(1, last - 1)}};
    const bool taken = !YG_All.With_Motor && !YG[guide].Right; // by the carriage, from the left
    if (!YG[guide].Right && !taken) guide_Start(guide, -8);    // the first row goes to the left
    for (const i32 one : guides) release_Yarn(one);
    if (taken) empty_Pass();
    if (part.Needles_2) {
        article(1, 1, last);
        article(2, second, width);
        row.push_back({next, FRONT, needles(second, width)});
        guide_Stops(guide, -5, last + 4);
        guide_Stops(next, second - 4, width + 6);
        guide_Start(next, second - 4);
        knit({{next, FRONT, odd_Needles(second, width), BACK, even_Needles(second, width)},
              {guide, FRONT, odd_Needles(1, last), BACK, even_Needles(1, last)}},
             {STITCH_EDGE});
        knit(row, {STITCH_EDGE});
    } else {
        cast_On(guide, 1, last);
    }
    if (part.Jersey) transfer(bed, all);
    if (part.Stripe) {
        knit(row);
        leave_Trap(part.Stripe);
        for (i32 i = 1; i <= 4; i++) {
            if (i == 4) enter_Trap(part.Stripe);
            knit({{part.Stripe, FRONT, needles(1, last)}});
        }
        knit(row);
    }
    const bool from_Left = part.Weaver && !YG[part.Weaver].Right; // it sets out with a row to the right
    if (from_Left) knit(row);
    const auto knit_Row = [&] { part.Weaver ? weave(part.Weaver, row) : knit(row); };
    const vector<T_Feed> to_Left(row.rbegin(), row.rend()); // the leading system has the guide that is ahead
    repeat_by_Param(part.Rows / 2, [&] {
        part.Needles_2 ? knit(to_Left) : knit_Row();
        knit_Row();
    });
    if (from_Left) knit(row);
    if (taken) empty_Pass();
    return finish({{part.Name}, true, true, {part.Rows / 2}});
}

// Panels that end on one bed. The next one is as wide, wider or narrower.
static vector<T_Part> swatches() {
    vector<T_Part> parts;
    for (const auto& [width, bed] : {std::pair(120, FRONT), std::pair(120, BACK), std::pair(160, BACK),
                                     std::pair(160, FRONT), std::pair(100, FRONT), std::pair(140, BACK)}) {
        parts.push_back({std::to_string(width), width, 3, 6, 1});
        parts.back().Jersey = bed;
    }
    return parts;
}

static vector<u8> common(const vector<T_Part>& parts) {
    begin(1, 2, {});
    empty_Pass();
    empty_Pass();
    T_Finish what = {{"What the panels share"}, true, false, {}};
    for (const T_Part& part : parts) {
        what.Repeats.push_back(part.Rows / 2);
        if (part.Weaver) what.Speed = WEAVING;
    }
    return finish(what);
}

static string describe(const string& name, const vector<T_Part>& parts) {
    bool woven = false; // weaving guides come in only where no jersey follows
    for (const T_Part& part : parts) woven |= part.Weaver != 0;
    string text = "/ A batch of panels\n"
                  "title( filename=\"" +
                  name +
                  "\", config=\"sample\", info=\"\", date=\"\" )\n"
                  "adaptation( adapttype=0, adaptygs=[1], jersey_with=" +
                  (woven ? "FALSE" : "TRUE") + ", jersey_front=TRUE )\n";
    for (size_t i = 0; i < parts.size(); i++) {
        const string number = std::to_string(i + 1);
        text += "file( file=" + number + ", counter=" + std::to_string(parts[i].Pieces) + ", modname=\"" +
                parts[i].Name + "\", info=\"Guide " + std::to_string(parts[i].Guide) + "\" )\n";
        text += "defparams( file=" + number + " )\n";
        for (i32 entry = CAR_SPEED; entry <= REPEATS; entry++)
            text += "defparam( ident=" + std::to_string(param(Param(entry))) +
                    ", idx_common=" + std::to_string(entry == REPEATS ? REPEATS + i32(i) : entry) + " )\n";
    }
    return text + "End\n";
}

// ---- Programs that a machine refuses: a small one, changed in one place.

static vector<u8> small(const T_Finish& what = {}) {
    begin(1, 40, {3});
    cast_On(3, 1, 40);
    return finish(what);
}

static vector<u8> with_Header(i32 offset, i32 value) {
    vector<u8> file = small();
    file[size_t(offset)] = u8(value >> 8);
    file[size_t(offset) + 1] = u8(value);
    return file;
}

// The section's length word, or the length of its first record or step, says more than there is.
static vector<u8> with_Damaged_Section(u8 tag) {
    vector<u8> file = small({{"Damaged"}});
    size_t pos = 34; // 33, 2, 14, 34, 36, 50
    auto word = [&](size_t at) { return size_t(file[at] << 8 | file[at + 1]); };
    while (word(pos) != tag) {
        if (word(pos) == 2 || word(pos) == 14) { // no length: look for the tag behind the end words
            const u8 next[] = {0xFF, 0xFF, 0, u8(word(pos) == 2 ? 14 : 34)};
            while (std::memcmp(&file[pos], next, 4)) pos++;
            pos += 2;
        } else {
            pos += 4 + word(pos + 2);
        }
    }
    pos += tag == 2 ? 4 : tag == 14 ? 6 : 2;
    file[pos] = 0xFF;
    return file;
}

static void write_File(const std::filesystem::path& path, const void* data, size_t size) {
    std::filesystem::create_directories(path.parent_path());
    FILE* out = std::fopen(path.c_str(), "wb");
    if (!out || std::fwrite(data, size, 1, out) != 1) std::perror(path.c_str());
    if (out) std::fclose(out);
}
static void write(const std::filesystem::path& folder, const string& name, const vector<u8>& file) {
    write_File(folder / (name + ".dez"), file.data(), file.size());
}

static void write_Batch(const std::filesystem::path& folder, const string& name,
                        const vector<T_Part>& parts) {
    const std::filesystem::path members = folder / ".members";
    vector<string> tar = {"tar",        "-cf",       "../" + name + ".bmo", "--format=ustar", "--mtime=@0",
                          "--mode=644", "--owner=0", "--group=0",           "common.dez",     "def.txt"};
    write(members, "common", common(parts));
    const string text = describe(name, parts);
    write_File(members / "def.txt", text.data(), text.size());
    for (size_t i = 0; i < parts.size(); i++) {
        const vector<u8> file = part(parts[i]);
        write(members, std::to_string(i + 1), parts[i].Weaver ? with_Types({parts[i].Weaver}, file) : file);
        tar.push_back(std::to_string(i + 1) + ".dez");
    }
    if (run_Program(tar, members.c_str()) != 0) std::fprintf(stderr, "%s: no archive\n", name.c_str());
    std::filesystem::remove_all(members);
}

int main(int argc, char** argv) {
    if (argc != 2) return std::fprintf(stderr, "make_programs FOLDER\n"), 2;
    const T_Machine machines[] = {{"machines/one_system", 42, 1, 8, 8, {}, 2, 3},
                                  {"machines/solenoid_guides", 32, 2, 6, 2},
                                  {"machines/three_systems", 40, 3, 12, 12},
                                  {"machines/weaving_guides", 48, 3, 6, 6, {3, 9}},
                                  {"machines/older_weaving", 41, 3, 6, 6, {3, 9}},
                                  {"machines/popup_guides", 48, 3, 6, 6, {3, 9}, 6},
                                  {"machines/own_tracks", 46, 2, 4, 4},
                                  {"room", 40, 2, 8, 8}};
    std::filesystem::path folder;
    for (const T_Machine& machine : machines) {
        set_Machine(machine);
        folder = std::filesystem::path(argv[1]) / "simulator" / machine.Folder / "home/user/save/work";
        if (!machine.Carried.empty()) { // guide 3 is no plain one there
            write(folder, "stripes", with_Types(machine.Carried, carried_Stripes(machine.Carried)));
            if (machine.Type == 6) {
                write(folder, "popup", with_Types({machine.Carried[0]}, popup(machine.Carried[0])));
                write(folder, "two_backs", with_Types(machine.Carried, two_backs(2, machine.Carried)));
                continue;
            }
            write(folder, "woven", with_Types({machine.Carried[0]}, woven(machine.Carried[0])));
            if (machine.Model == MODEL_MIRSA_WEAVING) // they come in with the others and wait
                write(folder, "two_backs", with_Types(machine.Carried, two_backs(2, machine.Carried)));
            write_Batch(folder, "blanket",
                        {{"Front", 200, 1, 20, 1},
                         {"Woven", 160, 2, 20, 1, 0, 3},
                         {"Woven from the left", 180, 2, 20, 1, 0, 9}});
            continue;
        }
        write(folder, "jersey", jersey());
        write_Batch(folder, "swatches", swatches());
        if (machine.Systems == 1) {
            write(folder, "comb", with_comb());
            write(folder, "comb_series", with_comb(true));
            continue;
        }
        if (machine.Guides_R > 4) write(folder, "long", long_cycles()); // guide 5 comes from the right
        write(folder, "transfer", ribs_by_transfer());
        write(folder, "rib", rib_with_racking());
        if (machine.Systems == 3) write(folder, "two_backs", two_backs(3));
        write(folder, "stripes", stripes(machine.Guides_R + 1));
        if (machine.Model == MODEL_BASIC) { // its guides go only with the carriage
            write(folder, "shared_track", shared_track());
            write(folder, "left_behind", left_behind());
            write_Batch(folder, "waistcoat", {{"Front", 200, 5, 20, 1}, {"Back", 160, 3, 20, 1}});
            write_Batch(folder, "tunic", {{"Front", 160, 5, 20, 1}, {"Back", 200, 7, 20, 1}});
            write_Batch(folder, "vest", {{"Front", 200, 7, 20, 1}, {"Back", 160, 7, 20, 1}});
        }
        if (machine.Model == MODEL_QUILMO)
            write_Batch(folder, "waistcoat", {{"Front", 200, 3, 20, 1}, {"Back", 160, 6, 20, 1}});
        if (machine.Systems == 3) {
            write_Batch(folder, "waistcoat", {{"Front", 200, 5, 20, 1}, {"Back", 160, 16, 20, 1}});
            // Others cannot cast on two pieces after one.
            write_Batch(folder, "cardigan", {{"Back", 120, 4, 50, 1}, {"Fronts", 60, 3, 50, 1, 60}});
            write_Batch(
                folder, "wrap",
                {{"Wide left", 60, 3, 20, 1, 90}, {"Wide right", 80, 3, 20, 1, 40}, {"Back", 120, 4, 20, 1}});
            write_Batch(folder, "jacket", // two pieces with guides of one side
                        {{"Fronts", 60, 3, 10, 1, 60, 0, 0, 4},
                         {"Sleeves", 50, 15, 10, 1, 50, 0, 0, 16},
                         {"Back", 120, 5, 10, 1}});
        }
    }
    write(folder, "intarsia", intarsia());
    write(folder, "sampler", sampler());
    write(folder, "sleeve", shaped());
    write(folder, "two_fronts", two_articles());
    write(folder, "comb", with_comb());
    write(folder, "comb_series", with_comb(true));
    write_Batch(folder, "pullover",
                {{"Front", 100, 3, 40, 1}, {"Back", 120, 4, 50, 1}, {"Sleeve", 70, 3, 30, 2}});
    write_Batch(folder, "waistcoat", {{"Front", 200, 5, 20, 1}, {"Back", 160, 12, 20, 1}});
    write_Batch(folder, "vest", {{"Front", 200, 12, 20, 1}, {"Back", 160, 12, 20, 1}});
    write_Batch(folder, "poncho",
                {{"Body", 300, 12, 10, 1}, {"Collar", 100, 4, 10, 1}}); // guides of one track
    write_Batch(folder, "dress",                                        // a guide waits beside a wide panel
                {{"Belt", 60, 12, 10, 1}, {"Skirt", 300, 4, 10, 1}, {"Top", 100, 3, 10, 1, 0, 0, 12}});

    folder = std::filesystem::path(argv[1]) / "tests/program/refused";
    write(folder, "model_32", with_Header(26, 32));
    write(folder, "gauge_14", with_Header(8, 14));
    write(folder, "systems_3", with_Header(12, 3));
    write(folder, "heads_2", with_Header(14, 2));
    write(folder, "old_format", with_Header(28, 706));
    vector<u8> newer = with_Header(30, 9900);
    newer[28] = 801 >> 8;
    newer[29] = u8(801);
    write(folder, "newer_application", newer);
    write(folder, "no_program", vector<u8>(200, ' '));
    write(folder, "no_parameters", small({{}, false}));
    write(folder, "missing_guide", with_Model_Param({3, 3, 1, 40}, small()));
    write(folder, "guide_type", with_Model_Param({27, 3, 1, 3}, small()));
    write(folder, "sinkers", with_Model_Param({26, 1, 1}, small()));
    write(folder, "comb_3", with_Model_Param({21, 1, 3}, small()));
    for (u8 tag : {2, 14, 33, 34, 36, 50})
        write(folder, "damaged_section_" + std::to_string(tag), with_Damaged_Section(tag));
}
