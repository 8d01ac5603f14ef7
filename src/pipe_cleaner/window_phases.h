#pragma once

// The phases that open windows in this process. Like the desktop's start, they stand above everything in `ui`.
namespace pipe_cleaner {

struct Report;

// The question that every page asks before it deletes leads to the deletion.
void run_phase_b(Report& report);

// Every page of the main window opens and is drawn, on a sandbox.
void run_phase_g(Report& report);

}  // namespace pipe_cleaner
