#include "plugins/stat/cmd_report_statistic.h"

#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/wire/byte_stream.h"
#include "plugin_support/wire/cmd.h"

namespace zu_stat {
namespace {

using plugin_support::byte_stream;
using plugin_support::module_setting;

// Runs a codec, whose failures are exceptions.
template <class Action>
HRESULT catch_codec_errors(Action&& action) {
    try {
        return action();
    } catch (const std::exception&) {
        return E_FAIL;
    }
}

std::string encode_fields(const std::string& peer_id, const stat_record& record) {
    const std::string partner_id = module_setting.get_partner_id();
    const std::string version = module_setting.get_vorhelm_version();
    const std::string* const texts[] = {&partner_id, &version, &record.module, &record.name, &record.data};

    std::size_t length = 4 + peer_id.size() + 4;
    for (const std::string* text : texts) length += 4 + text->size();
    std::string fields(length, '\0');
    byte_stream out(fields.data(), fields.size());
    out.write_string_host_order(peer_id);
    out.write_u32(static_cast<std::uint32_t>(module_setting.get_product_flag()));
    for (const std::string* text : texts) out.write_string_host_order(*text);
    return fields;
}

} // namespace

HRESULT cmd_report_statistic_resp::Decode(const void* data, std::uint32_t length) {
    return catch_codec_errors([&] {
        command_ = stat_command::decode({static_cast<const char*>(data), length});
        result_data_ = byte_stream(command_.fields.data(), command_.fields.size()).read_string_host_order();
        return S_OK;
    });
}

HRESULT cmd_report_statistic_resp::ToString(IStringSetter* text) {
    return platform::catch_bad_alloc([&] {
        return plugin_support::return_string(command_.describe("cmd_report_statistic_resp") +
                                                 "result_data: " + result_data_ + "\r\n\r\n",
                                             text);
    });
}

cmd_report_statistic::cmd_report_statistic(const std::string& peer_id, const stat_record& record,
                                           report_receivers receivers)
    : counted("cmd_report_statistic"),
      command_{.sequence = plugin_support::cmd::next_sequence(),
               .release_id = static_cast<std::uint32_t>(module_setting.get_product_release_id()),
               .code = stat_command::report_statistic,
               .fields = encode_fields(peer_id, record)},
      receivers_(std::move(receivers)) {}

HRESULT cmd_report_statistic::GetLength(std::uint32_t* length) {
    *length = static_cast<std::uint32_t>(stat_command::header_length + command_.fields.size());
    return S_OK;
}

HRESULT cmd_report_statistic::Encode(void* buffer, std::uint32_t* length) {
    return catch_codec_errors([&] {
        const std::string bytes = command_.encode();
        byte_stream(buffer, *length).write_bytes(bytes.data(), bytes.size());
        *length = static_cast<std::uint32_t>(bytes.size());
        return S_OK;
    });
}

HRESULT cmd_report_statistic::ToString(IStringSetter* text) {
    return catch_codec_errors([&] {
        std::string all = command_.describe("cmd_report_statistic");
        byte_stream in(command_.fields.data(), command_.fields.size());
        all += "peer_id: " + in.read_string_host_order() + "\r\n";
        all += "product_flag: " + std::to_string(in.read_u32()) + "\r\n";
        for (const char* name :
             {"partner_id: ", "vorhelm_version: ", "module_name: ", "stat_data_name: ", "stat_data: "})
            all += name + in.read_string_host_order() + "\r\n";
        return plugin_support::return_string(all + "\r\n", text);
    });
}

HRESULT cmd_report_statistic::CreateResponse(ICommand** response) {
    return platform::catch_bad_alloc([&] {
        response_ = com_ptr<cmd_report_statistic_resp>::attach(new cmd_report_statistic_resp);
        return response_->QueryInterface(ICommand::iid, reinterpret_cast<void**>(response));
    });
}

HRESULT cmd_report_statistic::GetEvents(ICommandEvents** events) {
    return QueryInterface(ICommandEvents::iid, reinterpret_cast<void**>(events));
}

HRESULT cmd_report_statistic::OnResponse(std::int32_t result, ICommand*, ICommand*) {
    const bool answered = result == 0;
    if (answered && !(response_ && response_->is_reply())) return S_OK;
    return platform::catch_bad_alloc(
        [&] { receivers_.deliver(result, answered ? response_->result_data() : ""); });
}

} // namespace zu_stat
