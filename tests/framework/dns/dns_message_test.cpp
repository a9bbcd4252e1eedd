#include "framework/dns/answers.h"
#include "plugin_support/base/exceptions.h"
#include "support/failure_of.h"

#include <gmock/gmock.h>

namespace framework {
namespace {

using namespace std::string_literals;

std::vector<std::string> addresses(const adns_answer& answer) {
    std::vector<std::string> found;
    for (const rrecord& each : answer.records()) found.push_back(each.address);
    return found;
}

TEST(dns_message, asks_for_the_addresses_of_a_name) {
    EXPECT_EQ(dns_package("a.bc", 1984).build(),
              "\x07\xC0\x01\x00\x00\x01\x00\x00\x00\x00\x00\x00\x01\x61\x02\x62\x63\x00\x00\x01\x00\x01"s);
    EXPECT_EQ(dns_package("a.bc.", 1984).build(), dns_package("a.bc", 1984).build());
}

TEST(dns_message, carries_names_up_to_their_limits) {
    const auto failure = [](const std::string& name) {
        return failure_of<plugin_support::format_exception>([&] { dns_package(name, 1).build(); });
    };
    const std::string label = std::string(63, 'a') + '.';
    EXPECT_EQ(failure(label), "no failure");
    EXPECT_EQ(failure('a' + label), "label too long.");
    EXPECT_EQ(failure(label + label + label + std::string(61, 'a')), "no failure");
    EXPECT_EQ(failure(label + label + label + std::string(62, 'a')), "domain too long!");
}

TEST(dns_message, reads_the_addresses_of_a_name_and_of_its_alias) {
    const std::string query = dns_package("www.a.bc", 0xABCD).build();
    const adns_answer answer =
        read_answer(answer_to(query, {
                                         record(type_cname, 5, "\3cdn\xC0\x10"),
                                         record(type_a, 1, "\1\2\3\4", 3), // another class
                                         record(type_a, 180, "\x0A\x00\xFF\x01"s),
                                         record(28, 5, std::string(16, '6')),
                                         record(type_a, 0, "\x0A\x00\xFF\x02"s),
                                     }));
    EXPECT_TRUE(answer.is_response());
    EXPECT_EQ(answer.id(), 0xABCD);
    EXPECT_EQ(answer.question_name(), "www.a.bc");
    EXPECT_TRUE(answer.is_about_addresses());
    EXPECT_THAT(addresses(answer), testing::ElementsAre("", "10.0.255.1", "", "10.0.255.2"));
    EXPECT_EQ(answer.records()[0].alias, "cdn.a.bc");
    EXPECT_EQ(answer.records()[1].owner, "www.a.bc");
    EXPECT_EQ(answer.records()[1].ttl, 180u);
}

TEST(dns_message, keeps_the_records_before_a_broken_one) {
    const std::string query = dns_package("a.bc", 1).build();
    const std::string good = record(type_a, 9, "\1\2\3\4");
    const std::string broken[] = {
        good.substr(0, 10) + "\xFF" + good.substr(11), // longer than the message
        record(type_cname, 9, "\3cdn"),                // an unterminated name
        record(type_cname, 9, "\x40" + query),         // an overlong label
        "\xC0\xFF" + good.substr(2),                   // points past the end of the message
        "\x01x\xC0\x26" + good.substr(2),              // to its own label: an endless loop
        "\xC0\x26" + good.substr(2),                   // to itself
    };
    for (const std::string& each : broken)
        EXPECT_THAT(addresses(read_answer(answer_to(query, {good, each, good}))),
                    testing::ElementsAre("1.2.3.4"))
            << testing::PrintToString(each);
}

TEST(dns_message, rejects_what_is_not_an_answer) {
    const std::string query = dns_package("a.bc", 1).build();
    EXPECT_FALSE(read_answer(query).is_response());
    const std::string answer = answer_to(query, {record(type_a, 9, "\1\2\3\4")});
    EXPECT_FALSE(read_answer(answer.substr(0, 12)).is_response());
    std::string two_questions = answer;
    two_questions[5] = 2;
    EXPECT_EQ(read_answer(two_questions).question_name(), "");
    for (std::size_t length = 0; length < answer.size(); ++length)
        EXPECT_THAT(read_answer(answer.substr(0, length)).records(), testing::IsEmpty());
}

} // namespace
} // namespace framework
