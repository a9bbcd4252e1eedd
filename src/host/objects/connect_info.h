#pragma once

#include "interfaces/host/connect_info.h"
#include "plugin_support/com/unknown_base.h"

#include <deque>
#include <string>

namespace pindrel {

// A FIFO queue of log lines about a transfer.
class CConnectInfo final : public plugin_support::counted<plugin_support::CUnknownMultiThread, IConnectInfo> {
public:
    CConnectInfo() : counted("CConnectInfo") {}

    HRESULT AddText(std::int32_t level, tagSTRING text, std::int32_t tag1, std::int32_t tag2) override;
    HRESULT AddMessage(std::int32_t level, std::int32_t number, std::int32_t tag1,
                       std::int32_t tag2) override;
    HRESULT AddMessageInt(std::int32_t level, std::int32_t number, std::int32_t value, std::int32_t tag1,
                          std::int32_t tag2) override;
    HRESULT AddMessageInt64(std::int32_t level, std::int32_t number, std::int64_t value, std::int32_t tag1,
                            std::int32_t tag2) override;
    HRESULT AddMessageIntInt(std::int32_t level, std::int32_t number, std::int32_t value1,
                             std::int32_t value2, std::int32_t tag1, std::int32_t tag2) override;
    HRESULT AddMessageText(std::int32_t level, std::int32_t number, tagSTRING text, std::int32_t tag1,
                           std::int32_t tag2) override;
    HRESULT AddMessageTextText(std::int32_t level, std::int32_t number, tagSTRING text1, tagSTRING text2,
                               std::int32_t tag1, std::int32_t tag2) override;
    HRESULT AddMessageIntText(std::int32_t level, std::int32_t number, std::int32_t value, tagSTRING text,
                              std::int32_t tag1, std::int32_t tag2) override;
    HRESULT AddMessageTextInt(std::int32_t level, std::int32_t number, tagSTRING text, std::int32_t value,
                              std::int32_t tag1, std::int32_t tag2) override;
    HRESULT TakeLines(char* buffer, std::uint32_t size, std::uint32_t* used, std::int32_t* flag) override;

private:
    struct line {
        std::int32_t tag1;
        std::int32_t tag2;
        std::int32_t level;
        std::string text;
    };

    HRESULT add(std::int32_t level, std::string_view text, std::int32_t tag1, std::int32_t tag2);
    template <class... Values>
    HRESULT add_message(std::int32_t level, std::int32_t number, std::int32_t tag1, std::int32_t tag2,
                        const Values&... values);

    std::deque<line> lines_;
};

} // namespace pindrel
