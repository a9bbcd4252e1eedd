// The whole service, as frames and other callers use it, against real name servers.
#include "framework/dns/answers.h"
#include "framework/dns/sync_dns.h"
#include "framework/own_names.h"
#include "framework/started_frame.h"
#include "interfaces/frame/asyn_dns.h"
#include "platform/net/socket.h"
#include "platform/process/module.h"
#include "platform/threads/clock.h"
#include "platform/threads/wait.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/machine/address_text.h"
#include "support/name_server.h"
#include "support/own_network.h"

#include <future>

namespace framework {
namespace {

using platform::make_object;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

std::uint32_t ipv4(const std::string& text) {
    return plugin_support::string_to_ipv4(text);
}

struct host_answer {
    std::int32_t error = -1;
    std::string host;
    std::vector<std::uint32_t> addresses;
};

host_answer read_answer(IAsynIoOperation* operation) {
    host_answer read;
    com_ptr<IUnknown> object;
    operation->GetOpObject(object.out());
    const auto result = object.as<IAsynDnsResult>();
    std::int32_t count = 0;
    EXPECT_EQ(result->GetResult(nullptr, &count), S_OK);
    read.addresses.resize(static_cast<std::size_t>(count));
    for (std::uint32_t i = 0; i < read.addresses.size(); ++i) result->GetAddress(i, &read.addresses[i]);
    EXPECT_EQ(result->GetAddress(static_cast<std::uint32_t>(count), read.addresses.data()), E_INVALIDARG);
    plugin_support::CStringSetter host(&read.host);
    result->GetHostName(&host);
    EXPECT_EQ(result->GetResult(&read.error, nullptr), S_OK);
    std::int32_t error = -1;
    operation->GetIoResult(&error, nullptr);
    EXPECT_EQ(error, read.error);
    return read;
}

// A look-up for an operation, started on the frame thread.
std::future<host_answer> resolve(started_frame& frame, const std::string& host) {
    const auto answer = std::make_shared<std::promise<host_answer>>();
    frame.run([&] {
        const auto sink = make_object<operation_sink>();
        com_ptr<IAsynIoOperation> operation;
        com_ptr<IAsynDns> dns;
        EXPECT_EQ(frame.frame->CreateAsynIoOperation(sink.get(), operation.out()), S_OK);
        EXPECT_EQ(frame.frame->CreateDns(dns.out()), S_OK);
        operation->SetOpParam(0);
        const auto has_returned = std::make_shared<bool>(false);
        sink->on_complete = [=](IAsynIoOperation* ended) {
            EXPECT_TRUE(*has_returned);
            answer->set_value(read_answer(ended));
        };
        EXPECT_EQ(dns->Resolve(operation.get(), static_cast<std::uint32_t>(host.size()), host.data()), S_OK);
        EXPECT_EQ(dns->Resolve(operation.get(), 1, "a"), E_INVALIDARG) << "it is busy";
        *has_returned = true;
    });
    return answer->get_future();
}

class name_service : public testing::Test {
protected:
    const own_names names;
};

TEST_F(name_service, answers_operations_on_a_later_turn_of_the_frame) {
    started_frame frame;
    const host_answer literal = resolve(frame, "10.1.2.3").get();
    EXPECT_EQ(literal.error, 0);
    EXPECT_EQ(literal.host, "10.1.2.3");
    EXPECT_THAT(literal.addresses, ElementsAre(ipv4("10.1.2.3")));

    const host_answer unknown = resolve(frame, "unknown.test.").get();
    EXPECT_EQ(unknown.error, 1);
    EXPECT_EQ(unknown.host, "unknown.test.");
    EXPECT_THAT(unknown.addresses, IsEmpty());
}

TEST_F(name_service, refuses_what_it_cannot_look_up) {
    started_frame frame;
    com_ptr<IAsynDns> dns;
    com_ptr<IAsynIoOperation> operation;
    EXPECT_EQ(frame.frame->CreateDns(dns.out()), E_ACCESSDENIED);
    frame.run([&] {
        frame.frame->CreateDns(dns.out());
        frame.frame->CreateAsynIoOperation(make_object<operation_sink>().get(), operation.out());
        EXPECT_EQ(dns->Resolve(operation.get(), 1, "a"), E_INVALIDARG) << "without a parameter";
        operation->SetOpParam(0);
        EXPECT_EQ(dns->Resolve(operation.get(), 0, "a"), E_INVALIDARG);
        EXPECT_EQ(dns->Resolve(nullptr, 1, "a"), E_INVALIDARG);
    });
    EXPECT_EQ(dns->Resolve(operation.get(), 1, "a"), E_ACCESSDENIED);
}

TEST_F(name_service, asks_a_name_server_once_for_all_addresses) {
    const bool allowed = run_in_own_network([] {
        platform::replace_resolv_conf("nameserver 127.0.0.2\n");
        started_frame frame;
        const auto both = UnorderedElementsAre(ipv4("10.0.0.1"), ipv4("10.0.0.2"));
        {
            const name_server server(
                "--listen-address=127.0.0.2 --local-ttl=600 --cname=alias.test,host.test "
                "--address=/host.test/10.0.0.1 --address=/host.test/10.0.0.2");
            EXPECT_THAT(resolve(frame, "host.test").get().addresses, both);
            EXPECT_EQ(resolve(frame, "other.test").get().error, 1);
        }
        EXPECT_THAT(resolve(frame, "host.test").get().addresses, both) << "the server has gone";
    });
    if (!allowed) GTEST_SKIP() << "needs the right to make a network namespace";
}

// The first server is silent, but a forged answer arrives from another port of its address.
TEST_F(name_service, waits_for_the_next_server_when_one_is_silent) {
    const bool allowed = run_in_own_network([] {
        platform::replace_resolv_conf("nameserver 127.0.0.3\nnameserver 127.0.0.2\n");
        const name_server server("--listen-address=127.0.0.2 --address=/host.test/10.0.0.1");
        const platform::unique_handle silent = platform::create_udp_socket(),
                                      forger = platform::create_udp_socket();
        const platform::unique_handle asked = platform::create_event(platform::reset::automatic);
        ASSERT_TRUE(platform::bind(silent.get(), {ipv4("127.0.0.3"), 53}));
        ASSERT_TRUE(platform::bind(forger.get(), {ipv4("127.0.0.3"), 54}));
        platform::bind_event(silent.get(), asked.get(), platform::socket_readable);

        started_frame frame;
        auto answer = resolve(frame, "host.test");
        platform::wait(asked.get());
        std::string query(512, '\0');
        platform::endpoint resolver;
        query.resize(platform::receive_datagram(silent.get(), query.data(), query.size(), resolver).value());
        const std::string forged = answer_to(query, {record(type_a, 60, "\6\6\6\6")});
        EXPECT_TRUE(platform::send_datagram(forger.get(), forged.data(), forged.size(), resolver));

        platform::set_tick64(platform::tick64() + 1000); // the first attempt times out
        resolve(frame, "unknown").get();                 // and new work makes the service check the clock
        EXPECT_THAT(answer.get().addresses, ElementsAre(ipv4("10.0.0.1")));
    });
    if (!allowed) GTEST_SKIP() << "needs the right to make a network namespace";
}

TEST_F(name_service, serves_callers_that_wait_for_an_event) {
    const started_frame frame;
    const platform::unique_handle ended = platform::create_event(platform::reset::automatic);
    EXPECT_EQ(sync_dns_request("10.1.2.3", ended.get(), sync_dns_guard + 1), 0);
    EXPECT_EQ(platform::wait(ended.get(), 0), platform::wait_status::timed_out);

    const std::intptr_t literal = sync_dns_request("10.1.2.3", ended.get(), sync_dns_guard);
    EXPECT_EQ(platform::wait(ended.get(), 0), platform::wait_status::signalled);
    EXPECT_EQ(sync_dns_result(literal), 0);
    EXPECT_EQ(sync_dns_count(literal), 1u);
    char text[9] = "garbage";
    EXPECT_EQ(sync_dns_address(literal, 0, text, 8), -1) << "no room for the end of the text";
    EXPECT_STREQ(text, "");
    EXPECT_EQ(sync_dns_address(literal, 0, text, 9), 0);
    EXPECT_STREQ(text, "10.1.2.3");
    EXPECT_EQ(sync_dns_address(literal, 1, text, 9), -1);
    EXPECT_EQ(sync_dns_cancel(literal), 0);
    EXPECT_EQ(sync_dns_cancel(literal), -1);
    EXPECT_EQ(sync_dns_result(literal), -1);
    EXPECT_EQ(sync_dns_count(literal), 0u);

    const std::intptr_t unknown = sync_dns_request("unknown", ended.get(), sync_dns_guard);
    EXPECT_EQ(platform::wait(ended.get()), platform::wait_status::signalled);
    EXPECT_EQ(sync_dns_result(unknown), 1);
    EXPECT_EQ(sync_dns_cancel(unknown), 0);
}

// A system resolver that does not answer, and so blocks its thread indefinitely.
class silent_system {
public:
    silent_system() {
        platform::replace_host_lookup([asked = asked_.get(), silence = silence_.get_future().share()](auto&) {
            platform::set_event(asked);
            silence.wait();
            return std::vector<std::string>();
        });
    }
    ~silent_system() { silence_.set_value(); }

    void wait_until_asked() { platform::wait(asked_.get()); }

private:
    const platform::unique_handle asked_ = platform::create_event(platform::reset::manual);
    std::promise<void> silence_;
};

TEST_F(name_service, ends_look_ups_when_it_stops) {
    silent_system system;
    started_frame frame;
    const platform::unique_handle ended = platform::create_event(platform::reset::automatic);
    const std::intptr_t lookup = sync_dns_request("unknown", ended.get(), sync_dns_guard);
    frame.run([&] { // this one's completion is never delivered
        com_ptr<IAsynIoOperation> operation;
        com_ptr<IAsynDns> dns;
        frame.frame->CreateAsynIoOperation(make_object<operation_sink>().get(), operation.out());
        frame.frame->CreateDns(dns.out());
        operation->SetOpParam(0);
        EXPECT_EQ(dns->Resolve(operation.get(), 7, "unknown"), S_OK);
        operation->Detach();
    });
    system.wait_until_asked();
    frame.stop();
    EXPECT_EQ(platform::wait(ended.get(), 0), platform::wait_status::signalled);
    EXPECT_EQ(sync_dns_result(lookup), 2);
    EXPECT_EQ(sync_dns_cancel(lookup), 0);
}

TEST_F(name_service, can_be_unloaded_during_a_system_look_up) {
    silent_system system;
    {
        const platform::unique_handle library = platform::load_library("framework.dll");
        const auto frame = make_frame(
            *platform::find_function<decltype(DllGetClassObject)>(library.get(), "DllGetClassObject"));
        frame->Init(false, nullptr, nullptr, 0);
        const platform::unique_handle ended = platform::create_event(platform::reset::automatic);
        platform::find_function<decltype(sync_dns_request)>(library.get(), "sync_dns_request")(
            "unknown", ended.get(), sync_dns_guard);
        system.wait_until_asked();
        frame->Uninit();
    }
    EXPECT_FALSE(platform::loaded_library_path("framework.dll"));
}

} // namespace
} // namespace framework
