#include <string>
#include <vector>

extern "C" {

// Leaves text in a block that this library allocated.
[[gnu::visibility("default")]] void write_text(std::string& text) {
    text = std::string(1000, 'x');
}

// Returns the number of calls since the library was loaded.
[[gnu::visibility("default")]] std::size_t count_calls() {
    static std::vector<std::string> calls;
    calls.emplace_back(100, 'x');
    return calls.size();
}
}
