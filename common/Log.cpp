// Every line is built first and written with one call. The lock keeps a thread from closing a log while another
// one writes to it: the descriptor may already belong to another file.
#include "Log.h"
#include "Clock.h"
#include "Files.h"
#include "Process.h"
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <pthread.h>
#include <string>
#include <unistd.h>

static i32 ErrorFile = -1, UserFile = -1, AlarmFile = -1; // descriptors, -1 while closed
Atomic<u8> _assert_enabled = 1, _assert_finished = 0;
i32 (*assert_alarm)() = nullptr;

static Atomic<pthread_t> asserting_thread{};
static char AlarmFilename[141];
static const i32 console = STDERR_FILENO;
static bool error_log_used; // the configuration run never opens the error log: its errors go to the console

constexpr size_t LINE_SIZE = 141, MESSAGE_SIZE = 120, DATE_LENGTH = 20;

i32 ErrorTail(const char* path, i32 max) {
    FILE* source = fopen(path, "r");
    if (!source) return 0;
    fseeko(source, 0, SEEK_END);
    const off_t size = ftello(source);
    if (size <= max) {
        fclose(source);
        return 0;
    }
    const std::string tail_path = std::string(path) + "_TAIL";
    FILE* tail = fseeko(source, size - max, SEEK_SET) == 0 ? fopen(tail_path.c_str(), "w") : nullptr;
    return copy_Rest(source, tail) && rename(tail_path.c_str(), path) == 0 ? 0 : -1;
}

static std::mutex mutex_Log;

// A machine may stay on for months: a log that has grown to a megabyte is cut to its last lines.
static void trim(i32 file) {
    constexpr off_t LIMIT = 1000000;
    static char tail[50000];
    const off_t size = lseek(file, 0, SEEK_CUR);
    if (size < LIMIT || pread(file, tail, sizeof tail, size - off_t{sizeof tail}) != sizeof tail) return;
    const char* line = static_cast<const char*>(memchr(tail, '\n', sizeof tail));
    const char* from = line ? line + 1 : tail;
    if (ftruncate(file, 0) != 0) return;
    [[maybe_unused]] const ssize_t kept = write(file, from, static_cast<size_t>(std::end(tail) - from));
}

static void put(const i32& file, const char* text, size_t length) {
    const std::lock_guard lock(mutex_Log);
    if (file < 0) return;
    [[maybe_unused]] const ssize_t written = write(file, text, length); // what cannot be written is lost
    if (file != console) trim(file);
}

static std::string now_Text() { // "Fri Dec 25 10:12:01 2026\n"
    const std::time_t now = clock_Time();
    char text[32];
    return ctime_r(&now, text) ? text : std::string(24, '?') + "\n";
}

static i32 open_Log(const char* path) {
    const i32 file = open(path, O_RDWR | O_CREAT | O_APPEND | O_NONBLOCK | O_CLOEXEC, 0666);
    if (file < 0) printf("\n\tLe fichier n'existe pas !");
    return file;
}

static i32 close_Log(i32& file, const char* format) {
    char text[LINE_SIZE];
    snprintf(text, sizeof text, format, now_Text().c_str());
    put(file, text, strlen(text));
    const std::lock_guard lock(mutex_Log);
    const i32 status = file >= 0 ? close(file) : -1;
    file = -1;
    return status;
}

static i32 open_TextLog(i32& file, const char* path) {
    file = open_Log(path);
    if (file < 0) return -1;
    char text[LINE_SIZE];
    snprintf(text, sizeof text, "\n\nProjet : %s\n%s", "brolta", now_Text().c_str());
    put(file, text, strlen(text));
    return static_cast<i32>(strlen(text));
}

i32 ErrorInit(const char* path) {
    error_log_used = true;
    return open_TextLog(ErrorFile, path);
}
i32 ErrorClose() { return close_Log(ErrorFile, "Fin - %s\n"); }
i32 UserInit(const char* path) { return open_TextLog(UserFile, path); }
i32 UserClose() { return close_Log(UserFile, "Fin - %s\n"); }

i32 AlarmInit(const char* path) {
    snprintf(AlarmFilename, sizeof AlarmFilename, "%s", path);
    AlarmFile = open_Log(path);
    if (AlarmFile < 0) return -1;
    write_AlarmLog(("Start - " + now_Text()).c_str());
    return 1;
}
i32 AlarmClose() { return close_Log(AlarmFile, "End - %s\n"); }
const char* GetAlarmFilename() { return AlarmFilename; }

static const char* file_Name(const char* path) {
    const char* slash = strrchr(path, '/');
    return slash ? slash + 1 : path;
}

static void write_Line(const i32& file, const char* source, int line, const char* format, va_list arguments) {
    char message[MESSAGE_SIZE];
    vsnprintf(message, sizeof message, format, arguments);
    char place[LINE_SIZE];
    snprintf(place, sizeof place, "../src/%s %hu : ", file_Name(source), static_cast<u16>(line));
    const std::string text = place + now_Text().substr(0, DATE_LENGTH) + message + "\n";
    put(file, text.c_str(), text.size());
}

void write_ErrorLog(const char* file, int line, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    write_Line(error_log_used ? ErrorFile : console, file, line, format, arguments);
    va_end(arguments);
}

void write_UserLog(const char* file, int line, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    write_Line(UserFile, file, line, format, arguments);
    va_end(arguments);
}

void write_ErrorLog_Raw(const char* text) { put(ErrorFile, text, strlen(text)); }
void write_UserLog_Raw(const char* text) { put(UserFile, text, strlen(text)); }
void write_AlarmLog(const char* text) { put(AlarmFile, text, strlen(text)); }

// Only the first failure of the process opens the fatal page. Another thread that fails meanwhile waits until
// the page has cleaned up. When the thread of the page itself fails, the page is called once more: it then leaves
// out the step that failed.
void assert_Failed(const char* file, int line, const char* expression) {
    printf("my_assert : ../src/%s %i %s\n", file_Name(file), line, expression);
    if (!_assert_enabled.compare_exchange(1, 0)) {
        while (!pthread_equal(asserting_thread, pthread_self()) && !_assert_finished) sleep_ms(20);
        static bool again;
        if (!_assert_finished && !again && assert_alarm) {
            again = true;
            assert_alarm();
        }
        end_Process(EXIT_ASSERTION);
    }
    asserting_thread = pthread_self();
    write_ErrorLog(file, line, "%s", expression);
    ErrorClose();
    if (assert_alarm) assert_alarm();
    end_Process(EXIT_ASSERTION);
}

void assert_Abort(const char* file, int line, const char* expression) {
    printf("my_assert_Abort : ../src/%s %i %s\n", file_Name(file), line, expression);
    write_ErrorLog(file, line, "%s", expression);
}
