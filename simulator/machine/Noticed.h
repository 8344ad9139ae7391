#pragma once
// Notices what would break a real machine or spoil its fabric: each writes a line to ROOM/var/log/machine.log, which
// the panel command "noticed" shows. Whole runs in tests/machine fail when there is a line that the test does not
// allow.
//
// A new rule is a call of notice() where the simulation sees it happen; one about a whole pass is a function in
// the table PASS_RULES (Noticed.cpp), about what lasts or what a run leaves behind a line in those of Noticed_Run.cpp.
#include "Machine.h"

void notice(const char* format, ...) __attribute__((format(printf, 1, 2))); // each line once per pass
const std::vector<std::string>& noticed_All();
void noticed_Pass(const Sim_Pass& pass); // after each pass
void noticed_Watch();                    // calls noticed_Look each second from now on
void noticed_Look();                     // checks what lasts too long, and what a run leaves behind
void noticed_Power(bool on);
void noticed_Hand(u16 input); // an input was set by hand
void noticed_Start(u16 id);   // a motor sets off
bool is_Passed(const Sim_Pass& pass, i32 system, i32 needle);
bool is_Fed(const Sim_Pass& pass, i32 system, i32 needle);
void noticed_Switching(u16 id);        // a cam, a sinker or a stitch motor moves: not over working needles
void noticed_Order(u16 id, i32 value); // a command to an output or a motor, obeyed or not
void noticed_Needles();                // begins to check what the needles meet
