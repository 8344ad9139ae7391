#pragma once
// Small helpers for tests that work on the room's files.
#include "Files.h"
#include "Machine.h"
#include "Process.h"
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <sys/resource.h>

inline void write_File(const std::string& path, const std::string& text) { std::ofstream(path) << text; }
inline std::string read_File(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}
// A sound archive; its name tells the kind.
inline void write_Archive(const std::string& path) {
    const std::string content = path.substr(0, path.rfind('.'));
    const bool bzip = path.back() == '2';
    write_File(content, "x");
    run_Program({bzip ? "bzip2" : "gzip", "-f", content});
    if (!bzip) std::rename((content + ".gz").c_str(), path.c_str()); // .GZ
}

// From now on tar is that of a small system: it knows no long options, and each failure has the status 1.
inline void use_SmallTar() {
    remove_Tree("/bin/tar");
    write_File("/bin/tar",
               "#!/bin/sh\ncase \"$*\" in *--[a-z]*) exit 1 ;; esac\n/usr/bin/tar \"$@\" || exit 1\n");
    std::filesystem::permissions("/bin/tar", std::filesystem::perms::all);
}

// Programs that no machine can knit, in the folder "refused" of its storage.
inline void bring_Refused() { std::filesystem::copy("/project/tests/program/refused", WORK_DIR "refused"); }

// A USB key goes in; its files lie in /media/sda1.
inline void insert_Key() {
    Check_USBMount();
    sim_Panel("usb in");
}

// While it exists, no file can grow beyond this size in bytes.
class FullDisk {
  public:
    explicit FullDisk(rlim_t room) {
        std::signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &before);
        const rlimit full{room, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    ~FullDisk() { setrlimit(RLIMIT_FSIZE, &before); }

  private:
    rlimit before;
};
