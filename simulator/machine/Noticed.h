#pragma once
// What would break a real machine or spoil its fabric is noticed: a line in ROOM/var/log/machine.log, and on the
// panel ("noticed"). Whole runs in tests/machine end by asking that there is none but what the test names.
//
// A new rule is a call of notice() where the simulation sees it happen; one about a whole pass is a function in
// the table PASS_RULES (Noticed.cpp), about what lasts or what a run leaves behind a line in those of Noticed_Run.cpp.
#include "Machine.h"

void notice(const char* format, ...) __attribute__((format(printf, 1, 2))); // once a pass
const std::vector<std::string>& noticed_All();
void noticed_Pass(const Sim_Pass& pass); // it is over
void noticed_Watch();                    // from now on, each second
void noticed_Look();                     // now
void noticed_Power(bool on);
void noticed_Hand(u16 input); // may be one at a button
void noticed_Start(u16 id);   // a motor sets off
bool is_Passed(const Sim_Pass& pass, i32 system, i32 needle);
bool is_Fed(const Sim_Pass& pass, i32 system, i32 needle);
void noticed_Switching(u16 id);        // of a cam, a sinker or a stitch motor: not over working needles
void noticed_Order(u16 id, i32 value); // to an output or a motor, whether its board obeys or not
void noticed_Needles();                // from now on: what they meet
