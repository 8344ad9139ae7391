/*
 * Provides platform services on a PC. The display check looks at DFBARGS first and then tries the
 * X server that DISPLAY names, with a message on stderr if that fails too. Contrast values are
 * held in memory, zero until the first write, and a thread priority is accepted without effect.
 */
#include "Platform.h"
#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

static u32 contrast[4];

// Whether the X server can be reached. A local one is tried at its socket, a file or an abstract name; others are
// assumed to run.
static bool answers(const std::string& display) {
    if (display.empty() || display[0] != ':') return !display.empty();
    // atoi stops at the dot, so display :1.0 leads to X1.
    const std::string path = "/tmp/.X11-unix/X" + std::to_string(atoi(display.c_str() + 1));
    for (const std::string& name : {path, '\0' + path}) {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        std::copy(name.begin(), name.end(), address.sun_path);
        // The length counts exactly the bytes of the name: an abstract name starts with a zero
        // byte and ends where the length says, not at a zero.
        const socklen_t size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + name.size());
        const int server = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const bool good = connect(server, reinterpret_cast<sockaddr*>(&address), size) == 0;
        close(server);
        if (good) return true;
    }
    return false;
}

bool platform_Has_Display() {
    const char *args = getenv("DFBARGS"), *display = getenv("DISPLAY");
    const std::string system = args ? args : "";
    // A system other than X11 needs no X server, so none is tried.
    if (system.find("system=") != system.npos && system.find("system=x11") == system.npos) return true;
    if (answers(display ? display : "")) return true;
    fprintf(stderr, "No display \"%s\": ./run opens one, or set DISPLAY and DFBARGS as it does\n",
            display ? display : "");
    return false;
}

i32 platform_Thread_Priority(i32) { return 0; } // a PC is fast enough without
i32 platform_Contrast_Read(u32 values[4]) {
    std::copy(contrast, contrast + 4, values);
    return 0;
}
i32 platform_Contrast_Write(const u32 values[4]) {
    std::copy(values, values + 4, contrast);
    return 0;
}
