#include "sync_engine/transfer/upload/chunk_reader.h"

#include "sync_engine/base/files/file_handle.h"
#include "sync_engine/state/changes/disk_view.h"
#include "sync_engine/state/hashing/content_id.h"

namespace halvesta {
namespace {

read_result result_of(file_util::open_error error) {
    switch (error) {
    case file_util::open_not_found: return read_result::changed;
    case file_util::open_in_use:
    case file_util::open_access_denied: return read_result::locked;
    default: return read_result::unreadable;
    }
}

read_result read_chunk(const sync_folder& folder, const chunk_request& chunk, std::string& data) {
    const presence what = disk_view(folder).look(chunk.path).what;
    if (what == presence::unknown) return read_result::unreadable;
    if (what != presence::file) return read_result::changed;

    std::int32_t error = file_util::open_ok;
    const scoped_handle file =
        file_util::open_file(folder.without_links(chunk.path),
                             file_util::open_if_exists | file_util::access_read, nullptr, &error);
    if (!file) return result_of(static_cast<file_util::open_error>(error));

    data.resize(chunk.range.length());
    const std::int32_t length = file_util::read_file_at(file.get(), chunk.range.pos(), data.data(),
                                                        static_cast<std::uint32_t>(data.size()));
    if (length < 0) return read_result::unreadable;
    const bool is_same = static_cast<std::size_t>(length) == data.size() && hash_chunk(data) == chunk.hash;
    return is_same ? read_result::ok : read_result::changed;
}

} // namespace

void chunk_reader::read(chunk_request request, std::weak_ptr<const void> token, callback on_read) {
    worker_.add(std::move(token), [this, request = std::move(request), on_read = std::move(on_read)] {
        std::string data;
        read_result result = read_result::unreadable;
        platform::catch_bad_alloc([&] { result = read_chunk(folder_, request, data); });
        return [on_read, result, data = std::move(data)]() mutable { on_read(result, std::move(data)); };
    });
}

} // namespace halvesta
