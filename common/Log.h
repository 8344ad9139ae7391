#pragma once
// The three logs (errors, operator events, alarms) and the end of the program on a broken invariant.
// Any thread may write; the lines of two threads never mix. A closed log drops its lines; errors of a run
// that never opened the error log go to the console.
//
//   LOG_ERROR("Connexion au cana");       ->  ../src/CanLink.cpp 57 : Fri Dec 25 10:12:01 Connexion au cana
//   my_assert(Config.Length >= 0);        ->  log line, alarm 21, fatal page, exit status 156 (-100)
#include "Atomic.h"
#include "Types.h"

extern Atomic<u8> _assert_enabled;  // 1 until the first broken invariant of the process
extern Atomic<u8> _assert_finished; // 1 once the fatal page has cleaned up: the process may end

// Cuts a file to its last `max` bytes. 0, or -1 when cutting failed (the file stays whole).
i32 ErrorTail(const char* path, i32 max);
i32 ErrorInit(const char* path); // opens the log and writes its banner: its bytes, or -1
i32 ErrorClose();                // end banner; 0 or -1
i32 UserInit(const char* path);
i32 UserClose();
i32 AlarmInit(const char* path); // 1 or -1
i32 AlarmClose();
const char* GetAlarmFilename();

// One line: place in the source, date, message (at most 119 characters of it).
void write_ErrorLog(const char* file, int line, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
void write_UserLog(const char* file, int line, const char* format, ...) __attribute__((format(printf, 3, 4)));
// Without place, date and line end.
void write_ErrorLog_Raw(const char* text);
void write_UserLog_Raw(const char* text);
void write_AlarmLog(const char* text);

#define LOG_ERROR(...) write_ErrorLog(__FILE__, __LINE__, __VA_ARGS__)
#define LOG_USER(...) write_UserLog(__FILE__, __LINE__, __VA_ARGS__)

// Called by the first broken invariant after its log line. The application sets it to the fatal page. When it
// returns, the process ends.
extern i32 (*assert_alarm)();
constexpr i32 EXIT_ASSERTION = -100;

[[noreturn]] void assert_Failed(const char* file, int line, const char* expression);
// Logs and returns: for invariants of a single pass. The caller stops the run.
void assert_Abort(const char* file, int line, const char* expression);

#define my_assert(condition) my_assert_Text(condition, #condition)
#define my_assert_Text(condition, text)                                                                      \
    do {                                                                                                     \
        if (!(condition)) assert_Failed(__FILE__, __LINE__, text);                                           \
    } while (0)
