/*
 * Hands the arguments to run_Application and returns its result as exit code.
 */
#include "start/Application.h"

int main(int argc, char** argv) { return run_Application(argc, argv); }
