#include "sync_engine/session/commands/upload_check.h"

namespace halvesta {

// Read a chunk and a file of an answer, whose fields differ from the request's in order and content. They are
// static because the templates of fields.h would not find them in an anonymous namespace.
static void read_field(byte_stream& in, block_base& chunk) {
    std::uint32_t offset;
    read_fields(in, chunk.index, chunk.hash, offset);
    chunk.offset = offset;
}
static void read_field(byte_stream& in, upload_in_sec_item& file) {
    read_fields(in, file.action_id, file.gcid, file.code);
    if (file.code != upload_in_sec_item::held && file.code != upload_in_sec_item::check_again)
        read_field(in, file.chunks);
}

void upload_in_sec_answer::read(byte_stream& in) {
    read_field(in, result);
    if (result == 0) read_field(in, files);
}

} // namespace halvesta
