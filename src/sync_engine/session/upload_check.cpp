#include "sync_engine/session/upload_check.h"

namespace halvesta {

// A chunk and a file in an answer: not in the order of the question, and with fields of their own. The
// templates of fields.h would not find these in a nameless namespace.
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
