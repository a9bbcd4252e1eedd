#pragma once

#include "download/tasks/data_file/data_file_manager.h"

namespace ferrant {

// A message to the engine, with the record that it may carry taken out of `object`.
struct engine_message {
    std::uint32_t type = 0;
    std::intptr_t object = 0;
    std::intptr_t argument = 0;
    block_check_record checks;

    bool operator==(const engine_message&) const = default;
};

// A task as its data file manager sees it: the records, an engine that passes every message to a function,
// and at most one source with a name. Create, use and destroy it on the frame thread.
class played_task final : private plugin_support::asyn_message_handler, private name_sources {
public:
    static constexpr std::string_view origin_url = "http://origin.example/file";

    using listener = std::function<void(const engine_message&)>;

    // The folder ends with a separator.
    played_task(std::string folder, std::string name, listener on_message);
    ~played_task() override;

    data_file_manager& files() { return *files_; }

    task_parameters parameters;
    task_information info;
    std::optional<name_source> origin_source;

private:
    void on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;
    void on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;

    std::optional<name_source> origin() const override { return origin_source; }
    std::vector<name_source> others() const override { return {}; }
    std::optional<name_source> find(std::string_view) const override { return std::nullopt; }

    const listener listener_;
    com_ptr<data_file_manager> files_;
};

} // namespace ferrant
