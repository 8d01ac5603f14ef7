#pragma once

#include <string>

// The present moment in UTC, as documents and their ids carry it.
namespace base::stamp {

// "2026-03-12T14:30:15+00:00"
std::string now(const char* zone = "+00:00");

// "20260312143015123". No two calls get the same: the second one in a millisecond gets the next.
std::string unique();

}  // namespace base::stamp
