#include "hmi/Prompt.h"
#include "gui/utf8.h"
#include "hmi/HMI_Texts.h"
#include "hmi/Zones.h"
#include "records/Screen.h"
#include <algorithm>

//   "Menu > "   level 0; each further level replaces the ">" by its own text: "Menu Settings >"
//
// Prompt.Len[level] = bytes of the line while that level is the last.

constexpr i32 PROMPT_LEVELS = 13;
static auto& Prompt = Screen.Prompt;

void init_Prompt() {
    Prompt.Level = 0;
    std::fill(Prompt.Len, Prompt.Len + PROMPT_LEVELS, 0);
    *Prompt.Text = 0;
}

void root_Prompt() {
    init_Prompt();
    get_TextMenu(MENU_CONTROLS, Prompt.Text, TEXT_SIZE);
    Prompt.Len[0] = utf8_append(Prompt.Text, TEXT_SIZE, " >");
    disp_Prompt();
}

void cat_Prompt(i32 menu_text) {
    if (!Theme.PromptPath || Prompt.Level + 1 >= PROMPT_LEVELS) return;
    const i32 before = Prompt.Len[Prompt.Level], cut = std::max(before - 1, 0);
    Prompt.Text[cut] = 0;
    Prompt.Level++;
    if (utf8_append(Prompt.Text, TEXT_SIZE, "%s", menu_Text(menu_text).c_str()) > cut) {
        Prompt.Len[Prompt.Level] = utf8_append(Prompt.Text, TEXT_SIZE, " >");
    } else { // a level without a text
        if (before > 0) utf8_append(Prompt.Text, TEXT_SIZE, ">");
        Prompt.Len[Prompt.Level] = before;
    }
    disp_Prompt();
}

void prev_Prompt() {
    if (!Theme.PromptPath || Prompt.Level <= 0) return;
    Prompt.Level--;
    const i32 length = Prompt.Len[Prompt.Level];
    Prompt.Text[length] = 0;
    if (length > 0) Prompt.Text[length - 1] = '>';
    if (Prompt.Level > 0) disp_Prompt();
}
