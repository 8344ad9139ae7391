#pragma once
// The commands of simulator/panel: lines in the pipe /var/run/panel, each "REPLY COMMAND...", where REPLY
// names the pipe beside it that tells when the answer stands in REPLY.text. Also behind sim_Panel of Machine.h.
#include <string>

int panel_File(); // to wait on; -1 = none
void panel_Serve();
std::string panel_Do(const std::string& command); // lock held; an answer that begins with "?" is a refusal
