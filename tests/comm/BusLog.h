#pragma once
// What went out over the bus, from the log that the simulated machine keeps.
#include <fstream>
#include <string>
#include <vector>

class BusLog {
  public:
    // Frames of the application since the last call: "03008010 4E 00 05 ..."; only those that hold `With`.
    std::vector<std::string> sent(const std::string& With = "") {
        std::ifstream log("/var/log/bus.log");
        log.seekg(read);
        std::vector<std::string> frames;
        for (std::string line; std::getline(log, line); read += static_cast<long>(line.size()) + 1)
            if (line[0] == '>' && line.find(With) != std::string::npos) frames.push_back(line.substr(2));
        return frames;
    }

  private:
    long read = 0;
};
