#include "download/tracker_agent/commands/stracker_command.h"

#include "plugin_support/base/exceptions.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/wire/byte_stream.h"

#include <utility>

namespace corvale {
namespace {

using plugin_support::byte_stream;
using plugin_support::module_setting;

constexpr std::uint16_t compressed_flag = 0x0100;
constexpr std::size_t own_fields_length = stracker_command::header_length - packet::head_length;

} // namespace

std::size_t stracker_command::encode(void* buffer, std::size_t capacity) const {
    const bool compresses = module_setting.get_int("stracker_command", "encode_need_compress", 0) != 0;
    packet sent{version_, sequence_, std::string(own_fields_length, '\0')};
    byte_stream fields(sent.rest.data(), sent.rest.size());
    fields.write_u8(code_);
    fields.write_u32(static_cast<std::uint32_t>(module_setting.get_product_release_id()));
    fields.write_u16(compresses ? compressed_flag : 0);
    sent.rest += compresses ? plugin_support::compress_fields(encode_params()) : encode_params();
    sent.encrypt();
    return store(sent.join(), buffer, capacity);
}

void stracker_command::decode(const void* buffer, std::size_t length) {
    packet received = packet::split({static_cast<const char*>(buffer), length});
    if (received.may_be_encrypted() && !received.decrypt())
        throw plugin_support::io_exception("the packet was encrypted with another constant");
    version_ = received.version;
    sequence_ = received.sequence;
    byte_stream fields(std::as_const(received.rest).data(), received.rest.size());
    code_ = fields.read_u8();
    fields.read_u32(); // the release id
    const std::uint16_t flags = fields.read_u16();
    const std::string_view params = std::string_view(received.rest).substr(own_fields_length);
    if (flags & compressed_flag)
        decode_params(plugin_support::uncompress_fields(params));
    else
        decode_params(params);
}

bool stracker_command::wrap_with_http() const {
    return module_setting.get_wrap_with_http();
}

} // namespace corvale
