// What Nautilus does with an extension.
#pragma once

#include "support/patience.h"

#include <dlfcn.h>
#include <functional>
#include <gio/gio.h>
#include <stdexcept>
#include <string>
#include <vector>

extern "C" {
#include <nautilus-extension.h>
}

// Runs the main loop until the condition holds. Returns false if that takes much too long.
inline bool run_until(const std::function<bool()>& condition) {
    const auto end = std::chrono::steady_clock::now() + patience;
    const auto look = [](gpointer) -> gboolean { return G_SOURCE_CONTINUE; };
    const guint timer = g_timeout_add(1, look, nullptr);
    while (!condition() && std::chrono::steady_clock::now() < end) g_main_context_iteration(nullptr, TRUE);
    g_source_remove(timer);
    return condition();
}

// An extension that is loaded into this process, for good.
class loaded_extension {
public:
    explicit loaded_extension(const std::string& library);

    GObject* object() const { return object_; } // null if it offers nothing

private:
    GObject* object_ = nullptr;
};

// A file in a window. It asks the extension for its emblems, and again when that invalidates them.
class shown_file {
public:
    // The location is a path or a URI.
    shown_file(const loaded_extension& extension, const std::string& location);
    shown_file(const shown_file&) = delete;
    ~shown_file();

    void close(); // cancels its request, and makes no more

    NautilusFileInfo* info() const { return info_; }
    bool is_asking() const { return is_asking_; }

    std::vector<std::string> emblems;
    int answers = 0;

private:
    friend struct file_functions;
    void ask();
    void finish();

    NautilusInfoProvider* const provider_;
    GFile* const location_;
    NautilusFileInfo* const info_;
    NautilusOperationHandle* handle_ = nullptr;
    guint idle_ = 0;
    bool is_asking_ = false, is_closed_ = false;
    std::vector<std::string> next_emblems_;
};
