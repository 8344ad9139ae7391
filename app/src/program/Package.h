#pragma once
// Batches: several programs, the panels of a garment, that are knitted one after the other. A batch is one archive,
// delivered as NAME.bmo. The machine works in its unpacked folder and keeps NAME.bma, its working copy, up to date.
//
//   common.dez, .pms   what the panels share: slot 0 of `Sample`
//   1.dez, 1.pms ...   the panels: slots 1 to Package.Nb. ".dez" as delivered, ".pms" once the machine has read it
//   def.txt, work.txt  description and progress: program/BatchText.h
//
// Main thread, except where a function says otherwise.
#include "Files.h"
#include "Types.h"

#define PACK_DIR WORK_DIR ".PACK"         // the loaded batch
#define PACK_TEST_DIR WORK_DIR ".TMPPACK" // one that is being tested
constexpr i32 PANELS_MAX = 10;

u8 has_gzip_header(const char* path);
i32 ctrl_PACK_File(const char* path);     // 2 = a usable batch, now unpacked for the test; 0 not
i32 open_PACK_Files();                    // opens the one in PACK_DIR. 0, or -1: the caller closes it
i32 Compress_PACK_File(const char* name); // packs it into its working copy. 0, or -1 and the old one stays
void ctrl_Clear_BatchDir(u8 force);       // without force only when none is loaded

// Each panel has its own numbers for the parameters that the batch shares. The delivered panel gets the common ones;
// of a single program it is noted which it uses. Works on the current slot and the image in `DEZ`.
void update_CommonParams();
void clear_CommonParams(i32 panel);                  // none of them is used, as far as known
void correction_ModDefIdx_Value(u16 value, i32 pos); // one reference, whose word stands at pos

// ---- Whose turn it is. A cycle knits every panel as often as its `Cycle` says, in order; then the next one begins.
// Calculation thread in a run, else the main thread.
i32 get_Next_Panel(u8 reset); // from Package.Current on: the next one due, -1 when the cycle is complete
bool choose_Next_Panel();     // makes it the current one. true = with it a new cycle begins
void choose_Panel_Left(); // the same outside a run: who takes the last one out has ended a cycle, which counts
void choose_First_Panel();                 // of a batch that was loaded, by its counters
i32 find_Panel_To_Execute(i32 start_kind); // of this cycle, from its beginning. 0, or -1 when none is due
void Reset_Batch_Counters();               // begins the cycle anew
u8 Reload_Panel(i32 slot);                 // the slot becomes current, its image is loaded again. 1 done

u8 is_Sample_MultiArticle(i32 slot);
