#pragma once
// Questions to the operator: confirmations, choices, values. Every function returns when the operator has answered or
// the application stops. Any thread may call them: the main thread asks, the caller waits (`ask_Operator`).
//
// Texts: hmi/TextNames.h. Comment texts, unless a parameter says otherwise; in choices also FROM_MENU + a menu text.
#include "Types.h"
#include "hmi/TextNames.h"
#include "records/Params.h"
#include <functional>
#include <vector>

// Has the main thread run `question` at its next key poll, waits, and returns the result. Called on the main thread it
// runs `question` itself. `stopped`: the result when the application stops before the question was asked.
i32 ask_Operator(const std::function<i32()>& question, i32 stopped = 0);
void serve_Questions(); // called by the key poll of the main thread

// ---- Confirmations. Result 1 = confirmed, 0 = not. mode, buttons: ASK_...; ASK_CHOICE has OK and ESC.
constexpr u32 ASK_OK = 1, ASK_ESC = 2, ASK_CHOICE = 3, ASK_ALARM = 4, ASK_YES_NO = 8, ASK_LIST = 16;

i32 get_UserConfirmationFn_v0(i32 comment, u32 mode);
i32 get_UserConfirmationFn_v1(i32 comment, u32 mode);
inline i32 (*get_UserConfirmationFn)(i32 comment, u32 mode) = get_UserConfirmationFn_v0;

// These show a pending alarm, menu message or comment above the question.
i32 get_UserConfirmation(i32 comment = TXT_PRESS_OK); // OK only
void confirm_Alarm();                        // the same for the alarm shown last, which is then cleared
i32 get_UserCancel(i32 comment);             // ESC only; 1 = the operator cancelled
i32 get_UserConfirmationChoice(i32 comment); // OK or ESC

// A question with a second line (0 = none).
i32 get_Confirmation(i32 comment, u32 buttons);
i32 get_Msg_Confirmation(i32 comment, i32 second, u32 buttons);
i32 get_Alarm_Confirmation(i32 alarm, i32 second, u32 buttons);
i32 get_Str_Confirmation(const char* text, i32 second, u32 buttons);
u16 get_UserConfirmation_String(); // shows `Screen.Comment.Text`; returns the key
u16 get_UserConfirmation_Modal(i32 text, i32 second, u32 buttons, u8 is_alarm); // returns the key

u8 NoComponents();      // 1 after telling the operator that no component is configured
u16 wait_Key_Pressed(); // any key; KEY_NONE when the application stops

// Ends a text of more than n bytes at a blank and copies what follows to `rest`. Returns `rest`, or null when the text
// was short enough.
char* split_txt_if_necessary(char* text, char* rest, i32 n);

// ---- Values. Result 1 = accepted. get_Short_... and get_WORD_... give 1 only when the value has changed.
i32 get_Int_Value_FromHMI_v1(i32 comment, i32* value, i32 min, i32 max);
i32 get_YesNo_Value_FromHMI_v1(i32 comment, u8* value); // 1 when it changed
i32 get_Choice_Value_FromHMI_v1(i32 comment, i32* index, const i32* texts, i32 count);
i32 get_String_Value_FromHMI_v1(i32 comment, char* text, i32 max_length, u8 shown, u8 option);

inline i32 (*get_Int_Value_FromHMI)(i32 comment, i32* value, i32 min, i32 max) = get_Int_Value_FromHMI_v1;
inline i32 (*get_YesNo_Value_FromHMI)(i32 comment, u8* value) = get_YesNo_Value_FromHMI_v1;
inline i32 (*get_Choice_Value_FromHMI)(i32 comment, i32* index, const i32* texts,
                                       i32 count) =
    get_Choice_Value_FromHMI_v1; // at most five texts, 0 = none
// shown 0: typed characters are masked (access codes). max_length in bytes; the buffer has one more.
inline i32 (*get_String_Value_FromHMI)(i32 comment, char* text, i32 max_length, u8 shown,
                                       u8 option) = get_String_Value_FromHMI_v1;
i32 get_IP(u16* address, i32 comment); // four parts

i32 get_Short_Value_FromHMI(i32 comment, i16* value, i32 min, i32 max);
i32 get_WORD_Value_FromHMI(i32 comment, u16* value, i32 min, i32 max);

// Choices from a list: up to 22 texts of the caller's, up to 8 yarn guides. title 0 = none.
i32 get_Choice_Enum_Str_FromHMI_v1(i32 title, i32* index, const char* const* texts, i32 count);
i32 get_Choice_Enum_YGs_FromHMI_v1(i32 title, i32 item, i32* index, const i32* guides, i32 count);

// The yarn-guide window: one guide (0 = none), or a set of flags with YG_All.Nb + 1 entries. sides: 2 right
// guides, 1 left guides. 1 when chosen (the set: when it changed), 0 on ESC.
i32 get_Yarn_Guide_FromHMI(i32 comment, i32* guide, u8 able_to_knit, u8 enabled, u8 no_weaving_partner,
                           u8 sides, u8 required);
i32 get_Yarn_Guides_FromHMI(i32 comment, i32* flags, u8 able_to_knit, u8 enabled, u8 no_weaving_partner,
                            u8 sides, u8 required);
// The same for a list of guides in ascending order (config/GuideLists.h). knitting: only guides that are able to knit,
// and at least one. True when the list has changed.
bool choose_Guides(i32 comment, std::vector<i32>& guides, bool knitting, u8 sides = 3);
