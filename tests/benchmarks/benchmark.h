#pragma once

#include <functional>
#include <string>

#include "support/screen.h"

// The large practice, on which the program's speed is measured. Each area of the program has a file here, which adds
// its tables and its long jobs.
namespace benchmark {

// Patients have the ids 1 to 5,000. Their services, 8 a month each, end with the month before this one.
constexpr int number_of_patients = 5000, number_of_months = 25;

struct Area {
  std::string name;
  int order = 50;  // lower ones are filled first
  // Runs once for a folder, in a transaction.
  std::function<void(SQLite::Database&)> fill = {};
  // With an administrator's main window on the screen.
  std::function<void(support::Screen&)> measure = {};
};

// const bool added = benchmark::add({.name = "billing", .fill = …, .measure = …});
bool add(Area area);

// Prints how long a job without a window takes.
void time(const std::string& what, const std::function<void()>& job);

// Does something in the window, waits for its workers and its picture, and prints the longest that the main thread was
// held at a stretch, and when the next picture was painted. Nobody notices a tenth of a second.
void held(const std::string& what, const std::function<void()>& work);
// The same for the button with that text. Finding it is not what is measured.
void press(const std::string& where, const std::string& text);

// "WITH RECURSIVE numbers(n) AS (…) ", for an INSERT … SELECT … FROM numbers, with n from 0 to count - 1.
std::string numbers(int count);

}  // namespace benchmark
