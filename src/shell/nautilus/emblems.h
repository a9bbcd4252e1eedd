#pragma once

#include "shell/nautilus/icon_handlers.h"
#include "shell/nautilus/known_files.h"
#include "shell/nautilus/worker.h"

#include <optional>

namespace nautilus {

// Answers Nautilus's requests for the emblems of files, on the thread of its main loop. The handlers are
// asked on the worker's thread, since Nautilus must never wait for them.
class emblems {
public:
    explicit emblems(worker& thread) : worker_(thread) {}

    // These two are the functions of NautilusInfoProvider.
    NautilusOperationResult update_file_info(NautilusInfoProvider* provider, NautilusFileInfo* file,
                                             GClosure* complete, NautilusOperationHandle** handle);
    void cancel_update(NautilusOperationHandle* handle);

    // Each makes Nautilus ask again for the files that it knows.
    void refresh(const std::vector<std::string>& paths);
    void refresh_all();
    void renew_handlers(); // also creates the handlers anew

private:
    struct request;

    bool ask(request& asked);
    std::string find_emblem(const std::string& path);
    void answer(request& asked);
    void invalidate(const known_files::list& files);

    worker& worker_;
    std::optional<icon_handlers> handlers_; // of the worker's thread
    known_files files_;
    std::map<NautilusFileInfo*, request*> requests_; // that Nautilus waits for
};

} // namespace nautilus
