/*
 * Turns a bus message into readable text, built in the rows of the shared buffer MC_Line.
 * Str_Can_Decode clears the buffer, writes the boards, header and raw bytes into rows 0 to 3 and
 * picks a decoder by message type. The decoder has rows 4 and 5 filled by decode from its
 * T_Decoder table and adds details as far as row 8. As text is appended, the clearing must come
 * first, and the next call replaces the result. error_Can_Decode sends the same rows to the log.
 */
#include "comm/CanDecode.h"
#include "Log.h"
#include "comm/Messages.h"
#include "comm/MsgPools.h"
#include "config/Components.h"
#include "gui/utf8.h"
#include "records/Machine.h"
#include <cstdio>
#include <cstring>

// ---- Reading a record; bytes beyond its end count as 0

static i32 byte(const T_MsgRecord* pMsg, i32 i) { return pMsg->pP && i < pMsg->NbP ? pMsg->pP[i] : 0; }
// The high byte comes first: 0x01 0x2C gives 300. If the record ends after the high byte, the low
// one counts as 0.
static i32 word(const T_MsgRecord* pMsg, i32 i) { return byte(pMsg, i) << 8 | byte(pMsg, i + 1); }
// The same two bytes with a sign, for positions and speeds: 0xFF 0xFE gives -2.
static i16 value(const T_MsgRecord* pMsg, i32 i) { return static_cast<i16>(word(pMsg, i)); }

// Adds to what the row already holds, so one row can be written in several steps. It needs MC_Line
// itself, because sizeof must see the array and not a pointer.
#define ROW(n, ...) utf8_append(MC_Line[n], sizeof MC_Line[n], __VA_ARGS__)

// Bit 0x4000 marks a position counted from the reversal: 0x4005 is shown as 5. Other positions
// also appear as a needle: with Offset 100 and Per_Needle 8, position 180 is needle 10. Per_Needle
// 0 would divide by zero, so needle 0 is shown instead. pLine must be a row of MC_Line, since its
// size is assumed.
static void ActPosStr(char* pLine, i16 Pos) {
    if (Pos & 0x4000)
        utf8_append(pLine, sizeof MC_Line[0], " %i relatif à l'inversion", Pos - 0x4000);
    else
        utf8_append(pLine, sizeof MC_Line[0], "%6i (%3i aig.)  ", Pos,
                    static_cast<i16>(Cnt.Per_Needle ? (Pos - Cnt.Offset) / Cnt.Per_Needle : 0));
}

// ---- What the message types have in common: title, function, component

struct T_Decoder {
    const char* Title;
    i32 Blanks; // before the component; -1 = no such row
    i32 Width;  // of the function names
    // The function number is the index. Entries that are nullptr or not listed get no name in row
    // 4.
    const char* Names[21];
};
static constexpr T_Decoder ERRORS = {"ERRORS",
                                     9,
                                     19,
                                     {"setConf_NbGravity", "setConf_Gravity", "getConf_Gravity",
                                      "EnableErr_In", "Err_In", "EnableErr_Analog", "Err_Analog",
                                      "DisableErr", "DisableErr_All", "Err_Internal", "ResetErr_Internal"}};
static constexpr T_Decoder GENERIC_IN = {"GENERIC IN",
                                         13,
                                         16,
                                         {"GetIn", "GetIn_Analog", "GetTime_In", "StopTime_In",
                                          "GetTime_Analog", "StopTime_Analog", "SetIn_Analog"}};
static constexpr T_Decoder GENERIC_EVENT = {
    "GENERIC EVENT",
    16,
    20,
    {"SetEvent_In", "Event_In", "SetEvent_In_Analog", "Event_In_Analog", "setEvent_Count", "Event_Count",
     "getEvent_Count", "DisableEvent", "DisableEvent_Count", "DisableEvent_All"}};
// This table uses all 21 places, so a function 21 needs a larger Names array and a new limit in
// decode. The nullptr entries keep the later names at their numbers.
static constexpr T_Decoder GENERIC_OUT = {
    "GENERIC OUT",
    14,
    18,
    {"SetOut",          "GetOut",          "SetOutAnalog", "GetOutAnalog",      nullptr,
     nullptr,           nullptr,           nullptr,        "setMot_EnableTork", "init_Mot",
     "getMot_Position", "setMot_Position", "MoveMot",      "Init_Mot_Shifted",  "StopMot",
     "setMot_Vel/Tork", nullptr,           nullptr,        "Mot_Autophasing",   "MoveMot_Sync",
     "SaveMot_State"}};
// Blanks is -1 because these messages name no component; row 5 stays free for the details.
static constexpr T_Decoder GENERIC_MANAGE = {
    "GENERIC MANAGE", -1, 16, {"SET DIR", "GET DIR", "CancelCmdBuffer"}};
static constexpr T_Decoder CARRIAGE = {"Specific Carriage",
                                       20,
                                       20,
                                       {"getActCnt_OnSelCnt", "getTimes_SelCnt", "setOut_Sel",
                                        "setOut_AllSel", "Reset_SelCnt", "SetConf_Shock", "EnableShock"}};

// Writes title, kind, function and component. Returns the function number.
static i32 decode(const T_Decoder& decoder, const T_MsgRecord* pMsg, bool with_component = true) {
    static constexpr const char* KINDS[] = {"demande sans réponse  ", "demande avec réponse  ",
                                            "reponse OK            ", "reponse avec erreur   "};
    const i32 function = pMsg->FunctionNb();
    // The two bits above the lower six select the kind: 0x4C >> 6 is 1, a request with an answer,
    // and 0xFF >> 6 is 3, the last of the four texts.
    ROW(4, "%s : %s", decoder.Title, KINDS[pMsg->Function >> 6]);
    // The number comes from the message, so it is checked before it is used as an index.
    if (function < 21 && decoder.Names[function]) ROW(4, "%-*s", decoder.Width, decoder.Names[function]);
    if (decoder.Blanks < 0) return function;
    if (with_component)
        ROW(5, "%*sIdSt %2i (%s) ", decoder.Blanks, "", word(pMsg, 2), get_Component_Name(word(pMsg, 2)));
    else
        ROW(5, "%*sIdSt : - ", decoder.Blanks, "");
    return function;
}

// ---- Details of each message type

static void position(i32 row, const char* text, i16 Pos) {
    ROW(row, "%s", text);
    ActPosStr(MC_Line[row], Pos);
}

static void Decode_Errors(const T_MsgRecord* pMsg) { decode(ERRORS, pMsg); }
static void Decode_Generic_In(const T_MsgRecord* pMsg) { decode(GENERIC_IN, pMsg); }

static void Decode_Generic_Event(const T_MsgRecord* pMsg) {
    const i32 fn = pMsg->FunctionNb();
    const i16 at = value(pMsg, 4);
    // Functions 4, 5, 6 and 8 deal with counts instead of a component, so row 5 shows a dash for
    // them. decode runs before the case is chosen and has then already filled rows 4 and 5.
    switch (decode(GENERIC_EVENT, pMsg, fn != 4 && fn != 5 && fn != 6 && fn != 8)) {
    case 0:
        position(6, "Exécuté en position ", at);
        ROW(7, "Renvoie Idx %i lorsque le composant passe à %i", word(pMsg, 6), byte(pMsg, 8));
        break;
    case 1:
        ROW(6, "Index transmis : %ui , Position absolue de l'evt : ", word(pMsg, 0));
        ActPosStr(MC_Line[6], at);
        ROW(7, "Etat de l'entrée au moment de l'evenement : %i .", byte(pMsg, 6));
        break;
    case 4:
    case 6:
        position(6, "Position du chariot pour recevoir un message : ", at);
        // The index for the answer lies in bytes 6 and 7 for function 4, but at the start of the
        // message for function 6.
        ROW(7, "Index utilisé pour la réponse : %ui .", word(pMsg, fn == 4 ? 6 : 0));
        break;
    case 5:
        ROW(6, "Index transmis : %ui , Pos. absolue de l'évènement : ", word(pMsg, 0));
        ActPosStr(MC_Line[6], at);
        break;
    case 7:
        position(6, "Désactivation du contrôle sur la position : ", at);
        ROW(7, "Index de la commande : %ui .", word(pMsg, 0));
        break;
    default: break;
    }
}

static void Decode_Generic_Out(const T_MsgRecord* pMsg) {
    static constexpr const char* STATES[] = {"mis à l'état OFF", "mis à l'état ON ", "mis à l'état Inverse",
                                             "mis à l'état Intermitent"};
    const i32 fn = decode(GENERIC_OUT, pMsg);
    const i32 b6 = byte(pMsg, 6);
    // Bytes 4 and 5 are a carriage position for most functions. For function 11 they hold the
    // motor position, which its own case writes into row 6.
    if (fn == 12)
        ActPosStr(MC_Line[6], value(pMsg, 4));
    else if (fn != 11)
        position(6, "Position : ", value(pMsg, 4));
    switch (fn) {
    case 0:
        // A state above 3 has no text, and row 7 then stays empty.
        if (b6 < 4) ROW(7, "%s", STATES[b6]);
        if (byte(pMsg, 7))
            ROW(8, "Anticipation selon vitesse : %i", byte(pMsg, 7));
        else
            ROW(8, "Aucune anticipation selon vitesse");
        break;
    case 2: ROW(7, "mis à la valeur %i", value(pMsg, 6)); break;
    case 8: ROW(7, b6 ? "active le couple" : "désactive le couple"); break;
    case 9:
        ROW(7, b6 ? "direction négative vers capteur init." : "direction positive vers capteur init.");
        break;
    case 11: ROW(6, "position du moteur : %i", value(pMsg, 4)); break;
    // Row 7 is written in two steps: first the kind of movement with speed and ramp, then the
    // target from bytes 6 and 7.
    case 12:
        ROW(7, "Mouvement %s avec vitesse %i et rampe %i", byte(pMsg, 11) ? "relatif" : "absolu",
            value(pMsg, 8), byte(pMsg, 10));
        ActPosStr(MC_Line[7], value(pMsg, 6));
        break;
    case 13:
        ROW(7, "Déplacement vers init, dir %s vers position %i", b6 ? "négative" : "positive",
            value(pMsg, 7));
        break;
    case 14: ROW(7, "Arrêt du moteur avec rampe %i", b6); break;
    case 15:
        // The value begins at the odd byte 7, right after the direction in byte 6, and the ramp
        // follows in byte 9.
        ROW(7, "assigne vitesse/couple à %i, direction %i avec rampe %i", value(pMsg, 7), b6 != 0,
            byte(pMsg, 9));
        break;
    case 19:
        ROW(7, "déplacement synchronisé avec un décallage %i et rampe %i", value(pMsg, 12), byte(pMsg, 14));
        ROW(8, "départ mvt %i synchrone depuis %i, fin %i puis stockage en %i", value(pMsg, 4),
            value(pMsg, 6), value(pMsg, 8), value(pMsg, 10));
        break;
    case 20:
        ROW(7, b6 ? "Sauve la position courante du moteur" : "Restaure la position sauvée du moteur");
        break;
    default: break;
    }
}

static void Decode_Generic_Manage(const T_MsgRecord* pMsg) {
    // Only function 0 carries a position and a direction. The others are described as carried out
    // on reception, so no position is read from them.
    if (decode(GENERIC_MANAGE, pMsg) != 0) {
        ROW(5, "Exécuté immédiatement dès réception sur la carte");
        return;
    }
    position(5, "Exécuté en position : ", value(pMsg, 4));
    ROW(6, "Nouvelle direction du chariot : %s",
        byte(pMsg, 6) ? "de gauche à droite <---" : "de droite à gauche --->");
}

static void Decode_Specific_Carriage(const T_MsgRecord* pMsg) {
    // Only function 0 has details; for the others, name and component are all that is shown.
    if (decode(CARRIAGE, pMsg) != 0) return;
    position(6, "Demande d'évènement à partir de la position ", value(pMsg, 4));
    ROW(7, "activé lors du passage sur l'aiguille %i", value(pMsg, 6));
}

// ---- The whole message

i32 Str_Can_Decode(u32 Slaves, const T_MsgRecord* pMsg) {
    std::memset(MC_Line, 0, sizeof MC_Line);
    ROW(0, "Slaves = %i", static_cast<i32>(Slaves));
    static constexpr const char* BOARDS[] = {" ( IO )", " ( CAR_F )", " ( CAR_B )"};
    for (i32 bit = 0; bit < 19; ++bit) {
        // Only a message for exactly one board gets a board name. Slaves = 0x10 matches bit 4 and
        // gives GF_2; with two bits set, only the number is shown. Bits 3 to 18 stand for GF_1 to
        // GF_16.
        if (Slaves != 1u << bit) continue;
        if (bit < 3)
            ROW(0, "%s", BOARDS[bit]);
        else
            ROW(0, " ( GF_%i )", bit - 2);
    }
    ROW(1, "Message Type = %i        Function = %i        Index = 0x%04x", pMsg->MT, pMsg->Function,
        word(pMsg, 0));
    ROW(2, "ID_St = %i       Component : %s", word(pMsg, 2), get_Component_Name(word(pMsg, 2)));
    ROW(3, "CAN Packet (len = %i) :", pMsg->NbP);
    // At most 15 bytes are printed, so that a long record doesn't fill the row. They are read
    // through byte, which gives 0 if the record has no data.
    for (i32 i = 0; i < pMsg->NbP && i < 15; ++i) ROW(3, " 0x%02x", byte(pMsg, i));
    if (pMsg->NbP >= 15) ROW(3, " ...");

    switch (pMsg->MT) {
    case MT_ERRORS: Decode_Errors(pMsg); break;
    case MT_GENERIC_IN: Decode_Generic_In(pMsg); break;
    case MT_GENERIC_EVENT: Decode_Generic_Event(pMsg); break;
    case MT_GENERIC_OUT: Decode_Generic_Out(pMsg); break;
    case MT_GENERIC_MANAGE: Decode_Generic_Manage(pMsg); break;
    case MT_CARRIAGE: Decode_Specific_Carriage(pMsg); break;
    default: break;
    }
    return 0;
}

i32 error_Can_Decode(u32 Slaves, const T_MsgRecord* pMsg) {
    Str_Can_Decode(Slaves, pMsg);
    // Rows that this message type didn't use are still empty from the clearing and are left out of
    // the log.
    for (const char* line : MC_Line)
        if (*line) LOG_ERROR("%s", line);
    return 0;
}
