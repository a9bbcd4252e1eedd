#include "shell/nautilus/emblems.h"

#include "platform/files/path.h"
#include "platform/text/text.h"

#include <atomic>

namespace nautilus {
namespace {

// Nautilus takes in an answer in an idle callback of its own, which also drops what was invalidated since the
// answer came. So files are invalidated when no such callback waits.
constexpr int after_nautilus = G_PRIORITY_LOW;

struct drop_closure {
    void operator()(GClosure* closure) const { g_closure_unref(closure); }
};

} // namespace

// Exists until the worker has answered, even if Nautilus cancels it before.
struct emblems::request {
    NautilusInfoProvider* const provider;
    object_ptr<NautilusFileInfo> file;
    std::unique_ptr<GClosure, drop_closure> complete;
    const std::string path;
    std::atomic<bool> is_cancelled = false;
    bool is_outdated = false; // the file has changed since the worker was asked
    std::string emblem;       // the worker's answer

    NautilusOperationHandle* handle() { return reinterpret_cast<NautilusOperationHandle*>(this); }
};

NautilusOperationResult emblems::update_file_info(NautilusInfoProvider* provider, NautilusFileInfo* file,
                                                  GClosure* complete, NautilusOperationHandle** handle) {
    const object_ptr<GFile> location(nautilus_file_info_get_location(file));
    const char* const native = g_file_is_native(location.get()) ? g_file_peek_path(location.get()) : nullptr;
    auto path = native ? platform::from_native_path(native) : std::nullopt;
    if (!path) return NAUTILUS_OPERATION_COMPLETE;

    files_.add(file, platform::to_lower(*path));
    g_closure_ref(complete);
    auto* const asked =
        new request{provider, share(file), decltype(request::complete)(complete), std::move(*path)};
    if (!ask(*asked)) {
        delete asked;
        return NAUTILUS_OPERATION_FAILED;
    }
    requests_[file] = asked;
    *handle = asked->handle();
    return NAUTILUS_OPERATION_IN_PROGRESS;
}

void emblems::cancel_update(NautilusOperationHandle* handle) {
    auto* const cancelled = reinterpret_cast<request*>(handle);
    requests_.erase(cancelled->file.get());
    cancelled->file.reset();
    cancelled->complete.reset();
    cancelled->is_cancelled = true;
}

// Returns false if there is no thread.
bool emblems::ask(request& asked) {
    return worker_.post([this, &asked] {
        if (!asked.is_cancelled) asked.emblem = find_emblem(asked.path);
        run_on_main_loop([this, &asked] { answer(asked); });
    });
}

// Runs on the worker's thread.
std::string emblems::find_emblem(const std::string& path) {
    try {
        if (!handlers_) handlers_.emplace();
        return handlers_->find_emblem(path);
    } catch (const std::exception&) {
        return {};
    }
}

void emblems::answer(request& asked) {
    if (asked.is_outdated && !asked.is_cancelled) {
        asked.is_outdated = false;
        ask(asked);
        return;
    }
    const std::unique_ptr<request> answered(&asked);
    if (asked.is_cancelled) return;
    requests_.erase(asked.file.get());
    if (!asked.emblem.empty()) nautilus_file_info_add_emblem(asked.file.get(), asked.emblem.c_str());
    nautilus_info_provider_update_complete_invoke(asked.complete.get(), asked.provider, asked.handle(),
                                                  NAUTILUS_OPERATION_COMPLETE);
}

void emblems::refresh(const std::vector<std::string>& paths) {
    run_on_main_loop(
        [this, paths] {
            for (const std::string& path : paths) invalidate(files_.find(platform::to_lower(path)));
        },
        after_nautilus);
}

void emblems::refresh_all() {
    refresh(files_.paths()); // what Nautilus asks about from now on gets the new state anyway
}

void emblems::renew_handlers() {
    worker_.post([this] { handlers_.reset(); });
    refresh_all();
}

void emblems::invalidate(const known_files::list& files) {
    for (const auto& file : files) {
        const auto asked = requests_.find(file.get());
        if (asked != requests_.end())
            asked->second->is_outdated = true;
        else if (!nautilus_file_info_is_gone(file.get()))
            nautilus_file_info_invalidate_extension_info(file.get());
    }
}

} // namespace nautilus
