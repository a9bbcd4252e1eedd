#pragma once

#include <map>
#include <string>

namespace plugin_support {

// Evaluates an expression such as "max(rand,mul(weight,2.5))", which has no blanks. An operand that is not a
// call is "rand" (0 to 32767), "GetTickCount" (in milliseconds), a variable, or a decimal number other than
// 0.
//
// Functions take two arguments: add, sub, mul, div, mod (on 32-bit integers), max, min, and, or, cmp (-1, 0
// or 1), equal, greater, less, log10 (of the first argument) and pow.
//
// Returns false if the text is malformed or divides by 0.
//
// Nothing in the program calls it: no setting holds an expression.
bool eval_expression(const std::map<std::string, double>& variables, const std::string& text, double& value);

} // namespace plugin_support
