#include "plugin_support/host_access/back_agent.h"

#include "platform/com/com_object.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

// Lists "avi".
class agent : public platform::com_object<IBackAgent> {
    HRESULT Advise(IBackAgentEvents*) override { return E_NOTIMPL; }
    HRESULT Unadvise(IBackAgentEvents*) override { return E_NOTIMPL; }
    HRESULT SetProxy(const system_proxy_record*) override { return E_NOTIMPL; }
    HRESULT GetVersion(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetCommandVersion(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT CreateCommandSender(std::int32_t, std::uint32_t, const char*, std::uint32_t,
                                ICommandSender**) override {
        return E_NOTIMPL;
    }
    HRESULT GetStatisticsSender(ICommandSender**) override { return E_NOTIMPL; }
    HRESULT Reserved10(std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t) override {
        return E_NOTIMPL;
    }
    HRESULT IsListedExtension(std::uint32_t length, const char* extension) override {
        return std::string_view(extension, length) == "avi";
    }
    HRESULT Reserved12(std::int32_t) override { return E_NOTIMPL; }
    HRESULT Reserved13() override { return E_NOTIMPL; }
};

TEST(back_agent, is_asked_for_extensions_in_lower_case) {
    EXPECT_FALSE(is_back_agent_listed_ext("film.avi")) << "without an agent";
    module_back_agent = platform::make_object<agent>();
    EXPECT_TRUE(is_back_agent_listed_ext("film.AVI"));
    EXPECT_FALSE(is_back_agent_listed_ext("avi"));
    module_back_agent = nullptr;
}

} // namespace
} // namespace plugin_support
