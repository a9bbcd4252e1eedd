#pragma once

namespace shell {

// Shows the virtual disk's page until the user closes it. Takes the arguments of the program, for Qt, and
// returns its exit code.
int show_properties(int& argument_count, char** arguments);

} // namespace shell
