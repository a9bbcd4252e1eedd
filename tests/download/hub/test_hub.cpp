#include "test_hub.h"

#include "plugin_support/framework_client/timeout_handler.h"

namespace ferrant {
namespace {

class scripted_query_handler final : public hub_query_handler, plugin_support::timeout_handler {
public:
    scripted_query_handler(test_hub& hub, hub_query_owner& owner) : hub_query_handler(owner), hub_(hub) {}

    void query_hub(const cmd_query& query) override {
        hub_.url_queries.push_back(query);
        answer(hub_.by_url(query));
    }
    void query_hub_by_aux(const cmd_query_by_aux& query) override {
        hub_.cid_queries.push_back(query);
        answer(hub_.by_cid(query));
    }
    void query_hub_by_aux(const cmd_query_auxiliary& query) override {
        hub_.other_queries.push_back(query);
        answer(hub_.by_other_facts(query));
    }

private:
    void answer(hub_answer given) {
        answer_ = std::move(given);
        if (answer_.delay == 0)
            deliver();
        else
            set_timer(0, answer_.delay, false);
    }
    void on_timeout(std::uint32_t) override { deliver(); }
    void deliver() {
        if (const auto* const failure = std::get_if<hub_failure>(&answer_.content))
            post_failure(*failure);
        else
            post_result(std::get<hub_info>(std::move(answer_.content)));
    }

    test_hub& hub_;
    hub_answer answer_;
};

class recording_factory final : public hub_factory, hub_cmd_tcp_handler, statistic_report_handler {
public:
    explicit recording_factory(test_hub& hub) : hub_(hub) {}

private:
    hub_cmd_tcp_handler& commands(hub_endpoint endpoint) override {
        hub_.endpoints.push_back(endpoint);
        return *this;
    }
    statistic_report_handler& reports() override { return *this; }
    std::unique_ptr<hub_query_handler> create_query_handler(hub_endpoint endpoint,
                                                            hub_query_owner& owner) override {
        hub_.endpoints.push_back(endpoint);
        return std::make_unique<scripted_query_handler>(hub_, owner);
    }

    void send_insert_server(cmd_insert_server told) override { hub_.insertions.push_back(std::move(told)); }
    void send_vote_urlinfo(cmd_vote_urlinfo told) override { hub_.votes.push_back(std::move(told)); }
    void send_report_change_ex(cmd_report_change_ex told) override {
        hub_.changes.push_back(std::move(told));
    }
    void send_report_host(cmd_report_host told) override { hub_.hosts.push_back(std::move(told)); }
    void send_report_correction(cmd_report_correction told) override {
        hub_.corrections.push_back(std::move(told));
    }
    void send_insert_url_aux_info(cmd_insert_url_aux_info told) override {
        hub_.auxiliary_insertions.push_back(std::move(told));
    }
    void send_report(cmd_report_dwstat told) override { hub_.completions.push_back(std::move(told)); }
    void send_report(cmd_report_abnormal told) override { hub_.abnormalities.push_back(std::move(told)); }
    void send_report(cmd_report_download_failure told) override { hub_.failures.push_back(std::move(told)); }
    void send_report(cmd_report_res_quality told) override { hub_.qualities.push_back(std::move(told)); }

    test_hub& hub_;
};

} // namespace

test_hub::test_hub() {
    set_hub_factory(std::make_unique<recording_factory>(*this));
}

hub_info info_of_file(std::uint64_t size, const sample_reader& read, std::int32_t gcid_level) {
    hub_info info{.file_size = size, .gcid_level = gcid_level, .block_size = calc_block_size(size)};
    info.cid = calc_cid(size, read);
    std::vector<char> block(info.block_size);
    for (std::uint64_t start = 0; start < size; start += info.block_size) {
        const range r(start, std::min<std::uint64_t>(info.block_size, size - start));
        read(r, block.data());
        info.bcids.push_back(sha1_buffer(block.data(), r.length()));
    }
    info.gcid = sha1_buffer(info.bcids.data(), info.bcids.size() * sizeof(content_id));
    return info;
}

hub_info info_of_file(std::string_view file, std::int32_t gcid_level) {
    const auto read = [&](range r, void* buffer) {
        file.copy(static_cast<char*>(buffer), r.length(), r.pos());
        return true;
    };
    return info_of_file(file.size(), read, gcid_level);
}

com_ptr<server_resource> mirror_at(std::string_view url, const resource_values& values) {
    plugin_support::url_record parsed;
    parse_url(url, parsed);
    return platform::make_object<server_resource>(parsed, plugin_support::url_record(), false, values);
}

} // namespace ferrant
