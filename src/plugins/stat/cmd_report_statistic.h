#pragma once

#include "interfaces/servers/command.h"
#include "plugin_support/com/unknown_base.h"
#include "plugins/stat/report_receivers.h"
#include "plugins/stat/stat_command.h"

#include <string>

namespace zu_stat {

// A record as it is reported.
struct stat_record {
    std::string module; // that has made it
    std::string name;
    std::string data; // bencode
};

class cmd_report_statistic_resp final
    : public plugin_support::counted<plugin_support::CUnknownSingleThread, ICommand> {
public:
    cmd_report_statistic_resp() : counted("cmd_report_statistic_resp") {}

    // Returns false if the server has answered with another command.
    bool is_reply() const { return command_.code == stat_command::report_statistic_resp; }
    const std::string& result_data() const { return result_data_; } // bencode

    HRESULT GetLength(std::uint32_t* length) override { return *length = stat_command::header_length, S_OK; }
    HRESULT Encode(void*, std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT Decode(const void* data, std::uint32_t length) override;
    HRESULT ToString(IStringSetter* text) override;
    HRESULT CreateResponse(ICommand**) override { return E_NOTIMPL; }
    HRESULT GetEvents(ICommandEvents**) override { return E_NOTIMPL; }

private:
    stat_command command_;
    std::string result_data_;
};

// Reports one record, and passes the server's reply on. It receives its own outcome.
class cmd_report_statistic final
    : public plugin_support::counted<plugin_support::CUnknownSingleThread, ICommand, ICommandEvents> {
public:
    cmd_report_statistic(const std::string& peer_id, const stat_record& record, report_receivers receivers);

    HRESULT GetLength(std::uint32_t* length) override;
    HRESULT Encode(void* buffer, std::uint32_t* length) override;
    HRESULT Decode(const void*, std::uint32_t) override { return E_NOTIMPL; }
    HRESULT ToString(IStringSetter* text) override;
    HRESULT CreateResponse(ICommand** response) override;
    HRESULT GetEvents(ICommandEvents** events) override;

    HRESULT OnResponse(std::int32_t result, ICommand* command, ICommand* response) override;

private:
    stat_command command_;
    const report_receivers receivers_;
    com_ptr<cmd_report_statistic_resp> response_;
};

} // namespace zu_stat
