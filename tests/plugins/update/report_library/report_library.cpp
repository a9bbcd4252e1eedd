// A report library that prints how it is called.
#include <iostream>

// Plain C names with default visibility let a program look these functions up by name at run time.
#define EXPORT extern "C" [[gnu::visibility("default")]]

EXPORT void init() {
    std::cout << "init" << std::endl;
}

// Of the peer id only its length is printed.
EXPORT void set_rpt_mode(int mode, const char* peer_id, const char* version) {
    std::cout << "set_rpt_mode " << mode << ' ' << std::string(peer_id).size() << ' ' << version << std::endl;
}

EXPORT void send_rpt(const char* name, const char* text, int kind) {
    std::cout << "send_rpt " << name << ' ' << text << ' ' << kind << std::endl;
}
