#pragma once

#include "shell/nautilus/gobject.h"
#include "shell/nautilus/nautilus_api.h"
#include "shell/nautilus/worker.h"

#include <string>

namespace nautilus {

// The menu item of the virtual disk's folder, which opens the disk's page. It lives on the main loop's
// thread.
class disk_menu {
public:
    explicit disk_menu(worker& thread) : worker_(thread) { update(); }

    // Reads from the registry whether there is a virtual disk.
    void update();

    // Returns the items for a folder, as NautilusMenuProvider does.
    GList* items_for(NautilusFileInfo* folder) const;

    NautilusMenuProvider* provider = nullptr; // which reports changed items

private:
    // Both are empty while no virtual disk is registered.
    struct disk {
        std::string folder, name;
        bool operator==(const disk&) const = default;
    };
    static disk read_disk();
    void set(const disk& found);

    worker& worker_;
    disk disk_;
};

} // namespace nautilus
