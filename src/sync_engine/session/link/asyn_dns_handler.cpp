#include "sync_engine/session/link/asyn_dns_handler.h"

#include "platform/debug_text.h"
#include "plugin_support/com/module_frame.h"

#include <random>

namespace halvesta {
namespace {

std::optional<std::uint32_t> random_address(IAsynIoOperation& finished) {
    com_ptr<IUnknown> object;
    finished.GetOpObject(object.out());
    const auto result = object.as<IAsynDnsResult>();
    std::int32_t error = 0, count = 0;
    if (!result || failed(result->GetResult(&error, &count)) || error != 0 || count < 1) return std::nullopt;
    std::uint32_t address = 0;
    if (failed(result->GetAddress(std::random_device()() % count, &address))) return std::nullopt;
    return address;
}

} // namespace

void asyn_dns_handler::start() {
    cancel();
    const auto* const operation = create_operation(0);
    if (!operation || failed(plugin_support::module_frame->CreateDns(dns_.out())) ||
        failed(dns_->Resolve(operation->get(), static_cast<std::uint32_t>(host_.size()), host_.c_str())))
        report(std::nullopt);
}

void asyn_dns_handler::cancel() {
    delete_all_operations();
    dns_ = nullptr;
}

void asyn_dns_handler::on_io_complete(plugin_support::asyn_io_operation* operation) {
    report(random_address(*operation->get()));
}

void asyn_dns_handler::report(std::optional<std::uint32_t> address) {
    cancel();
    if (!std::exchange(is_failing_, !address) && !address)
        platform::write_debug_text("cannot resolve " + host_);
    on_result_(address);
}

} // namespace halvesta
