#pragma once

#include <map>
#include <string>

namespace plugin_support {

// Computes expressions such as "max(rand,mul(weight,2.5))", without blanks. A number that is not written as a
// call is "rand" (0 to 32767), "GetTickCount" (in milliseconds), a variable, or a decimal number other than
// 0.
//
// Calls take two arguments: add, sub, mul, div, mod (on whole numbers of 32 bits), max, min, and, or, cmp
// (-1, 0 or 1), equal, greater, less, log10 (of the first argument) and pow.
//
// False when the text is none of this or divides by 0.
bool eval_expression(const std::map<std::string, double>& variables, const std::string& text, double& value);

} // namespace plugin_support
