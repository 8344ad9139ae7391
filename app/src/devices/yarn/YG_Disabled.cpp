// Yarn guides out of service.
#include "config/Machine.h"
#include "devices/yarn/YarnGuides.h"
#include "hmi/Questions.h"
#include "records/Adapt.h"
#include "records/Machine.h"
#include "records/Package.h"
#include "records/Sample.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

// Answers which yarn guides are out of service, writes them as text, sets them from text and drops
// them from the press-on list. The shared state is the Enabled flag in YG, indexed from 1 to
// YG_All.Nb: Disable_YG writes it, the queries and list writers read it. update_adapt_presson_ygs
// reads it too when it looks for a replacement, so the flags must be up to date before that call.
template <class Test> static bool any_Guide(Test test) {
    for (i32 i = 1; i <= YG_All.Nb; i++)
        if (test(i)) return true;
    return false;
}
static T_SampleYG* program() { return Sample.Data[Sample.Current].YG; }

static bool is_Disabled(i32 guide) { return !YG[guide].Enabled; }
u8 has_Disabled_YG() { return any_Guide(is_Disabled); }

u8 has_Disabled_YG_in_context(i32 context) {
    const auto sample = [] { return any_Guide([](i32 i) { return program()[i].Used && is_Disabled(i); }); };
    const auto listed = [](const auto* list, i32 nb) {
        // Entry 0 means no guide and is skipped, so unfilled places don't count as disabled.
        return std::any_of(list, list + nb, [](i32 guide) { return guide && is_Disabled(guide); });
    };
    const auto press_on = [&] { return listed(PressOn.YG_List, 3); };
    const i32 comb[] = {PressOnWithComb.Hanging.YG, PressOnWithComb.Ravelling.YG};
    switch (context) {
    case 0:
    case 5:
    case 6:
    case 9: return sample();
    case 1:
    case 11: return press_on();
    case 2: return press_on() || listed(comb, 2);
    case 7: return sample() || press_on();
    // Reads at most three entries, even when Nb_Systems is larger.
    case 8: return sample() || listed(Adapt.Param.YGs, std::min<i32>(Adapt.Param.Nb_Systems, 3));
    default: return 0;
    }
}

template <class Put> static void list_Disabled(char* text, i32 size, Put put) {
    if (size > 0) text[0] = 0;
    // snprintf returns the length the whole entry needs, so a cut entry brings length to size or
    // beyond and ends the loop before the remaining room could go negative.
    for (i32 i = 1, length = 0; i <= YG_All.Nb && length < size; i++)
        if (is_Disabled(i))
            length += put(text + length, static_cast<size_t>(size - length), length ? " " : "", i);
}
void Disabled_YG_List(char* text, i32 size) {
    list_Disabled(text, size, [](char* end, size_t room, const char* blank, i32 i) {
        return snprintf(end, room, "%s%i", blank, i);
    });
}
void Disabled_YG_Name_List(char* text, i32 size) {
    list_Disabled(text, size, [](char* end, size_t room, const char* blank, i32 i) {
        return snprintf(end, room, "%s%s", blank, YG[i].Name);
    });
}

void Disable_YG(char* text) {
    // The text is the complete new set: guides it doesn't name come back into service. strtok_r
    // overwrites the blanks in the caller's buffer.
    for (i32 i = 1; i <= YG_All.Nb; i++) YG[i].Enabled = 1;
    char* rest = nullptr;
    for (char* name = strtok_r(text, " ", &rest); name; name = strtok_r(nullptr, " ", &rest)) {
        const i32 guide = get_YG_Index(name);
        if (guide >= 1 && guide <= YG_All.Nb) YG[guide].Enabled = 0;
    }
}

// Cuts at a blank so that no entry is left half: "3 5 7 9" with n = 4 steps back to index 3 and
// becomes "3 5 ...". Without a blank only the dots remain.
u8 add_etc_at_string(char* text, i32 n, i32 size) {
    if (static_cast<i32>(strlen(text)) <= n) return 0;
    while (n > 0 && text[n] != ' ') n--;
    snprintf(text + n, static_cast<size_t>(size - n), " ...");
    return 1;
}

// Removes the guides of a set from a list of three and closes the gaps. Returns how many were removed.
static i32 remove_from_List(i32 (&list)[3], const u8* set) {
    const auto end = std::remove_if(list, list + 3, [=](i32 guide) { return guide > 0 && set[guide]; });
    const i32 removed = static_cast<i32>(list + 3 - end);
    std::fill(end, list + 3, 0);
    // Zeros that stood before a guide are still there: {4, 0, 7} without 4 is {0, 7, 0} here and
    // becomes {7, 0, 0}.
    std::stable_partition(list, list + 3, [](i32 guide) { return guide != 0; });
    return removed;
}

void update_adapt_presson_ygs(const u8* set, bool adapt) {
    const i32 press_on = remove_from_List(PressOn.YG_List, set);
    PressOn.YG_Nb -= press_on;
    i32 other = 1; // first usable guide: replaces the entries of the list when it is empty now
    while (other <= YG_All.Nb && (is_Disabled(other) || !is_YG_able_to_knit(other))) other++;
    if (other > YG_All.Nb) other = 0;
    if (PressOn.YG_Nb < 1) { // without any usable guide the list stays empty, and a press-on is refused
        PressOn.YG_List[0] = other;
        PressOn.YG_Nb = other != 0;
    }
    if (adapt && press_on)
        get_Alarm_Confirmation(ALARM_GUIDES_UNUSABLE, TXT_CHECK_BOTH_GUIDES, ASK_OK);
    else if (adapt)
        get_Alarm_Confirmation(ALARM_GUIDE_UNUSABLE, TXT_CHECK_TRANSITION_GUIDES, ASK_OK);
    else if (press_on)
        get_Alarm_Confirmation(ALARM_PRESS_ON_GUIDE_UNUSABLE, TXT_CHECK_PRESS_ON_GUIDES, ASK_OK);
}
