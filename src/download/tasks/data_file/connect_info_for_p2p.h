#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/host/connect_info.h"
#include "plugin_support/com/unknown_base.h"

namespace ferrant {

// A task's connection info as the peer module gets it. The module numbers its resources from 0, so each
// line's resource number is raised by a base: the number of the task's own resources.
class connect_info_for_p2p final
    : public plugin_support::counted<plugin_support::CUnknownMultiThread, IConnectInfo> {
public:
    explicit connect_info_for_p2p(IConnectInfo& inner) : counted("connect_info_for_p2p"), inner_(&inner) {}

    void set_base(std::int32_t base) { base_ = base; }

    HRESULT AddText(std::int32_t level, tagSTRING text, std::int32_t tag1, std::int32_t tag2) override {
        return inner_->AddText(level, text, rebased(tag1), tag2);
    }
    HRESULT AddMessage(std::int32_t level, std::int32_t number, std::int32_t tag1,
                       std::int32_t tag2) override {
        return inner_->AddMessage(level, number, rebased(tag1), tag2);
    }
    HRESULT AddMessageInt(std::int32_t level, std::int32_t number, std::int32_t value, std::int32_t tag1,
                          std::int32_t tag2) override {
        return inner_->AddMessageInt(level, number, value, rebased(tag1), tag2);
    }
    HRESULT AddMessageInt64(std::int32_t level, std::int32_t number, std::int64_t value, std::int32_t tag1,
                            std::int32_t tag2) override {
        return inner_->AddMessageInt64(level, number, value, rebased(tag1), tag2);
    }
    HRESULT AddMessageIntInt(std::int32_t level, std::int32_t number, std::int32_t value1,
                             std::int32_t value2, std::int32_t tag1, std::int32_t tag2) override {
        return inner_->AddMessageIntInt(level, number, value1, value2, rebased(tag1), tag2);
    }
    HRESULT AddMessageText(std::int32_t level, std::int32_t number, tagSTRING text, std::int32_t tag1,
                           std::int32_t tag2) override {
        return inner_->AddMessageText(level, number, text, rebased(tag1), tag2);
    }
    HRESULT AddMessageTextText(std::int32_t level, std::int32_t number, tagSTRING text1, tagSTRING text2,
                               std::int32_t tag1, std::int32_t tag2) override {
        return inner_->AddMessageTextText(level, number, text1, text2, rebased(tag1), tag2);
    }
    HRESULT AddMessageIntText(std::int32_t level, std::int32_t number, std::int32_t value, tagSTRING text,
                              std::int32_t tag1, std::int32_t tag2) override {
        return inner_->AddMessageIntText(level, number, value, text, rebased(tag1), tag2);
    }
    HRESULT AddMessageTextInt(std::int32_t level, std::int32_t number, tagSTRING text, std::int32_t value,
                              std::int32_t tag1, std::int32_t tag2) override {
        return inner_->AddMessageTextInt(level, number, text, value, rebased(tag1), tag2);
    }
    HRESULT TakeLines(char* buffer, std::uint32_t size, std::uint32_t* used, std::int32_t* flag) override {
        return inner_->TakeLines(buffer, size, used, flag);
    }

private:
    static constexpr std::int32_t no_resource = -1;

    std::int32_t rebased(std::int32_t resource) const {
        return resource == no_resource ? no_resource : resource + base_;
    }

    const com_ptr<IConnectInfo> inner_;
    std::int32_t base_ = -1;
};

} // namespace ferrant
