// What a fuzzer defines. main.cpp mutates the seeds and feeds the results to fuzz_one.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// Returns valid inputs to start from; at least one.
std::vector<std::string> fuzz_seeds();

// Runs the code under test on one input. A finding is a crash, a sanitizer's report, a failed assertion or an
// exception that escapes.
void fuzz_one(std::string_view input);
