#include "download/player/played_task.h"

namespace ferrant {
namespace {

plugin_support::url_record parsed(std::string_view url) {
    plugin_support::url_record record;
    plugin_support::parse_url(url, record);
    return record;
}

engine_message take_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    if (type != message_blocks_checked) return {type, object, argument};
    const std::unique_ptr<block_check_record> checks(reinterpret_cast<block_check_record*>(object));
    return {type, 0, argument, std::move(*checks)};
}

} // namespace

played_task::played_task(std::string folder, std::string name, listener on_message)
    : parameters(parsed(origin_url), {}), listener_(std::move(on_message)),
      files_(com_ptr<data_file_manager>::attach(new data_file_manager(info, parameters, *this, *this))) {
    parameters.is_name_given = true;
    info.file_info_ptr()->set_folder(std::move(folder));
    info.file_info_ptr()->set_file_name(std::move(name));
}

played_task::~played_task() {
    files_ = nullptr;
    close();
}

void played_task::on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    listener_(take_message(type, object, argument));
}

void played_task::on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    take_message(type, object, argument);
}

} // namespace ferrant
