#pragma once
// Batches: several programs, the panels of a garment, that are knitted one after the other. A batch is one archive,
// delivered as NAME.bmo. The machine works in the unpacked folder and keeps a working copy, the archive NAME.bma.
//
//   common.dez, .pms   parameters and settings that the panels share: slot 0 of `Sample`
//   1.dez, 1.pms ...   the panels: slots 1 to Package.Nb. ".dez" as delivered, ".pms" after the machine has read it
//   def.txt, work.txt  description and progress: program/BatchText.h
//
// Main thread, except where a function says otherwise.
#include "Files.h"
#include "Types.h"

#define PACK_DIR WORK_DIR ".PACK"         // the loaded batch
#define PACK_TEST_DIR WORK_DIR ".TMPPACK" // a batch that is being tested
constexpr i32 PANELS_MAX = 10;

// 2: a usable batch, now unpacked in PACK_TEST_DIR. 0: none. -500: no room to unpack it.
i32 ctrl_PACK_File(const char* path);
// Opens the batch in PACK_DIR. 0, or -1 (damaged) or -500 (not stored): the caller closes it.
i32 open_PACK_Files();
i32 Compress_PACK_File(const char* name); // packs the working copy. 0, or -1 and the old one stays
void ctrl_Clear_BatchDir(u8 force);       // empties PACK_DIR; with force 0 only when no batch is loaded

// A delivered panel has its own numbers for the parameters that the batch shares: replaces them by the common numbers.
// For a single program, notes which parameters it uses. Works on the current slot and the image in `DEZ`.
void update_CommonParams();
void clear_CommonParams(i32 panel); // notes that the panel uses none of the parameters

// ---- The next panel. In a cycle every panel is knitted as often as its `Cycle` says, in order; then a new cycle
// begins. Calculation thread in a run, else the main thread.
bool choose_Next_Panel(); // makes it the current panel. true = a new cycle begins with it
// The same outside runs, after the operator has changed the counters. When no panel is left, the cycle counts as done.
void choose_Panel_Left();
void choose_First_Panel();                 // after loading a batch: the current panel by its counters
i32 find_Panel_To_Execute(i32 start_kind); // chooses the first panel due in the cycle. 0, or -1 = none
bool is_Cycle_Begun();                     // a panel of the batch was knitted in it
void Reset_Batch_Counters();               // begins the cycle anew
u8 Reload_Panel(i32 slot);                 // makes the slot current and loads its image again. 1 = done

u8 is_Sample_MultiArticle(i32 slot);
