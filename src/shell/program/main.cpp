// What Norvek's part in the file manager cannot do in that program's own process.
#include "shell/program/properties.h"
#include "shell/program/registration.h"

#include <iostream>
#include <string_view>

int main(int count, char** arguments) {
    const std::string_view command = count == 2 ? arguments[1] : "";
    if (command == "register") return shell::register_extensions() ? 0 : 1;
    if (command == "unregister") return shell::unregister_extensions() ? 0 : 1;
    if (command == "properties") return shell::show_properties(count, arguments);
    std::cerr << "usage: norvek_shell register | unregister | properties" << std::endl;
    return 2;
}
