#include "download/tasks/progress/cfgfile_manager.h"

#include "platform/error.h"
#include "platform/files/file.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/files/file_ex.h"

namespace ferrant {
namespace {

using plugin_support::file_ex;
using plugin_support::file_exception;

[[noreturn]] void fail(const std::string& text) {
    throw file_exception(text, static_cast<std::int32_t>(platform::last_error()));
}

} // namespace

cfgfile_manager::cfgfile_manager(std::string path, access mode)
    : path_(std::move(path)), mode_(mode),
      file_(
          file_ex(path_, mode == access::read_only ? file_ex::read_only : file_ex::open_existing).detach()) {}

cfgfile_manager::cfgfile_manager(std::string path, const cfgdata_info& record, platform::flushing flush)
    : path_(std::move(path)), file_(platform::create_whole_file(path_, encode_cfg(record), flush)) {
    if (!file_) fail("open file:" + path_ + " error ");
}

void cfgfile_manager::read_cfg(cfgdata_info& record) const {
    std::string content(length(), '\0');
    const auto count = platform::read_at(file_.get(), 0, content.data(), content.size());
    if (!count) fail("read file error");
    content.resize(*count);
    decode_cfg(content, record);
}

void cfgfile_manager::write_encoded(std::string_view content) {
    if (mode_ == access::read_only) throw file_exception("write file error", platform::access_denied);
    if (!platform::replace_whole_file(file_, path_, content)) fail("write file error");
}

std::uint64_t cfgfile_manager::length() const {
    const auto info = platform::get_file_info(file_.get());
    if (!info) fail("get file length error");
    return info->size;
}

void delete_cfg_file(std::string_view path) {
    if (!platform::delete_whole_file(path)) fail("remove file error");
}

} // namespace ferrant
