#include "framework/dns/asyn_dns.h"

#include "framework/devices/operation_object.h"
#include "framework/dns/resolver.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/machine/address_text.h"

namespace framework {
namespace {

class CAsynDnsResult final : public platform::com_object<IAsynDnsResult> {
public:
    explicit CAsynDnsResult(std::string host) : host_(std::move(host)) {}

    void set(dns_result result, std::span<const std::string> addresses) {
        result_ = result;
        addresses_.assign(addresses.begin(), addresses.end());
    }

    HRESULT GetHostName(IStringSetter* host) override {
        if (!host) return E_INVALIDARG;
        plugin_support::return_string(host_, host);
        return S_OK;
    }

    HRESULT GetResult(std::int32_t* error, std::int32_t* count) override {
        if (error) *error = static_cast<std::int32_t>(result_);
        if (count) *count = static_cast<std::int32_t>(addresses_.size());
        return S_OK;
    }

    HRESULT GetAddress(std::uint32_t index, std::uint32_t* address) override {
        if (index >= addresses_.size() || !address) return E_INVALIDARG;
        *address = plugin_support::string_to_ipv4(addresses_[index]);
        return S_OK;
    }

private:
    const std::string host_;
    dns_result result_ = dns_result::pending;
    std::vector<std::string> addresses_;
};

// The look-up of one operation. On completion it posts itself to the frame thread, so the operation is
// touched only there.
class operation_lookup final : public dns_request, public completion {
public:
    operation_lookup(asyn_io_manager& manager, CAsynIoOperation& operation, std::string host)
        : dns_request(host, &manager), manager_(manager), record_(operation.take_record()),
          operation_(com_ptr<CAsynIoOperation>::attach(&operation)),
          answer_(platform::make_object<CAsynDnsResult>(std::move(host))) {
        record_.begin(request_type::look_up_name, platform::handle::none);
    }
    ~operation_lookup() override {
        if (operation_) record_.undo_begin();
    }

private:
    void on_end() override { manager_.post(*this); }

    void complete() override {
        answer_->set(result(), addresses());
        operation_->SetOpObject(answer_.get());
        operation_->SetIoResult(static_cast<std::int32_t>(result()), record_.bytes);
        operation_.detach(); // the record's completion releases the reference
        record_.post();
        delete this;
    }
    void abandon() override { delete this; }

    asyn_io_manager& manager_;
    asyn_io_operation& record_;
    com_ptr<CAsynIoOperation> operation_; // null once the record is posted
    const com_ptr<CAsynDnsResult> answer_;
};

} // namespace

HRESULT CAsynDns::Resolve(IAsynIoOperation* operation, std::uint32_t host_length, const char* host) {
    if (!manager_.in_frame_thread()) return E_ACCESSDENIED;
    CAsynIoOperation* const own = CAsynIoOperation::from(operation);
    if (!own || own->is_busy() || host_length == 0 || !host) return E_INVALIDARG;
    try {
        auto lookup = std::make_unique<operation_lookup>(manager_, *own, std::string(host, host_length));
        dns_submit(*lookup);
        lookup.release(); // deletes itself when the queue delivers it
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
    return S_OK;
}

} // namespace framework
