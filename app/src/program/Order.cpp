/*
 * Stores the counters of the present order as text and restores them when the same program is
 * loaded again. keep_Order builds the whole text from `Work`, `Package` and `Sample` and replaces
 * the file if it differs. take_Order reads the lines in the order they were written, since the
 * first decides whether the others apply.
 */
#include "program/Order.h"
#include "Files.h"
#include "RamFile.h"
#include "hmi/Zones.h"
#include "program/BatchText.h"
#include "program/Package.h"
#include "records/Package.h"
#include "records/Sample.h"
#include "records/Work.h"
#include <cstring>
#include <mutex>

// Held while the text is built, compared and replaced, so that two threads cannot mix their
// versions of the file.
static std::mutex mutex_Order;

// Writing and reading share this table, so the keys cannot drift apart. `Max` matters only when
// reading.
static const struct {
    const char* Key;
    Atomic<i32>* Counter;
    i32 Max;
} COUNTERS[] = {{"done=", &Work.Pieces_Done, 999999},    {"todo=", &Work.Pieces_ToDo, PIECES_MAX},
                {"time=", &Work.Time, INT32_MAX},        {"min=", &Work.Minimum, INT32_MAX},
                {"last=", &Work.Time_Last, INT32_MAX},   {"last_unstop=", &Work.Time_Last_UnStop, INT32_MAX},
                {"begun=", &Work.Time_Begun, INT32_MAX}, {"panel=", &Work.Panel_Begun, INT32_MAX}};

static bool holds(const char* path, const std::string& text) {
    T_RamFile file;
    // A file that cannot be opened counts as different and is therefore written.
    const bool same = open_RamFile(&file, path) == 0 && file.Length == static_cast<i32>(text.size()) &&
                      std::memcmp(file.Data, text.data(), text.size()) == 0;
    close_RamFile(&file);
    return same;
}

// The designed pieces per cycle. When they differ from the file's, the batch has been changed: its cycle begins anew.
static std::string text_of_Panels() {
    std::string text = "panels(";
    for (i32 i = 1; i <= Package.Nb; i++) text += ' ' + std::to_string(Package.Panel[i].Counter);
    return text + " )\n";
}

static i32 write_Order() {
    const std::lock_guard lock(mutex_Order);
    std::string text = "order(";
    for (const auto& [key, counter, max] : COUNTERS) text += key + std::to_string(*counter) + ", ";
    text += "name=\"" + std::string(Sample.Name) + "\")\n";
    if (Package.Batch) text += text_of_Panels() + text_of_Work();
    return holds(ORDER_FILE, text) ? 0 : replace_Text(ORDER_FILE, text);
}

i32 keep_Order() {
    if (!Sample.Name[0] || write_Order() == 0) return 0;
    disp_Comment(TXT_PROGRAM_NOT_SAVED);
    return -1;
}

bool take_Order() {
    bool own = false, same = true;
    read_Batch_Text(ORDER_FILE, [&](const char* line) {
        char name[sizeof Sample.Name];
        if (begins_with(line, "order("))
            own = get_def_str_param(line, "name=", name, sizeof name) && std::strcmp(name, Sample.Name) == 0;
        // The program's name must match before any counter is touched; otherwise reading stops.
        if (!own) return false;
        for (const auto& [key, counter, max] : COUNTERS)
            if (begins_with(line, "order(")) get_def_int_param(line, key, counter, 0, max);
        // The line is compared as text, including its line end. If "1 1 2" has become "1 2 2", the
        // work lines that follow are ignored and the cycle is reset below, while the order's own
        // counters stay as read.
        if (begins_with(line, "panels(")) same = line == text_of_Panels();
        if (Package.Batch && same) read_Work(line);
        return true;
    });
    if (!same) Reset_Batch_Counters();
    return own;
}
