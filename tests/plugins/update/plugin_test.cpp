// The update control in a program of its own, with an update server and an updater.
#include "peers/service_peers.h"
#include "platform/process/machine.h"
#include "plugins/update/installed_client.h"

#include <gmock/gmock.h>
#include <set>

namespace {

using nlohmann::json;
using testing::HasSubstr;

// Commands for the client program, followed by lines that it prints and by arguments as the
// updater reports them, each in brackets.
const std::string automatic = "start 0", manual = "start 1";
const std::string is_asked_to_close = "is asked to close\n", ends = "ends\n";
const std::string no_connection = "[full][-error][connect]", no_answer = "[full][-error][timeout]";

json answer_with(const json& pairs) {
    // The pairs are a list of two-element arrays, not an object.
    return {{"server", "update"}, {"result", 0}, {"pairs", pairs}};
}
const json no_update{{"server", "update"}};

TEST(update_control, starts_the_updater_as_the_answer_calls_for) {
    const installed_client installed;
    // Two strings in braces make a JSON array, so each of these is a pair of key and value. The
    // lists below are built with json::array, because a plain list of such pairs would turn into
    // an object.
    const json url{"xmlurl", "http://a/b.xml?c=d&e"}, forced{"upgradeType", "1"}, other{"upgradeType", "2"};
    const std::string file = "[-updatefile][http://a/b.xml?c=d&e]";
    // An upgradeType of "1" forces the update: the updater gets -force, and the client is asked to
    // close. Otherwise an automatic start stays hidden and a manual one shows the full updater.
    // Without an xmlurl the -updatefile argument is left out.
    const struct {
        json answer;
        std::string command, report, output;
    } cases[] = {
        {answer_with(json::array({url, other})), automatic, installed.report(file, "[hidden]"), ""},
        {answer_with(json::array({url, forced})), automatic, installed.report(file, "[full]", "[-force]"),
         is_asked_to_close},
        {answer_with(json::array({url})), manual, installed.report(file, "[full]"), ""},
        {answer_with(json::array({forced})), manual, installed.report("", "[full]", "[-force]"),
         is_asked_to_close},
        {no_update, manual, installed.report("", "[full]", "[-noupdate]"), ""},
    };
    service_peers peers;
    for (const auto& [answer, command, report, output] : cases) {
        SCOPED_TRACE(answer.dump() + ' ' + command);
        peers.set(answer);
        client_run client(installed, peers.client_settings());
        client.say(command);
        EXPECT_EQ(installed.updater.next_report(), report);
        EXPECT_EQ(client.end(), output + ends);
        // The counter is still "1" after the fifth run, so it does not add up.
        EXPECT_EQ(installed.stored("STATISTIC", "updaterequire"), "1");
    }
}

TEST(update_control, says_who_asks_in_every_form_of_the_query) {
    const installed_client installed;
    installed.store("APPLICATION", "version", "1.2");
    for (const char* const is_wrapped : {"1", "0"})
        for (const char* const constant : {"0", "77"}) {
            // Server and client must use the same constant. The peers are new in each round, so
            // the request found below is the one of this round.
            const service_peers peers(std::string("--constant ") + constant);
            setting_values settings = peers.client_settings();
            settings["system/wrap_with_http"] = is_wrapped;
            settings["system/cipher_constant"] = constant;
            client_run client(installed, settings);
            client.say(manual);
            EXPECT_EQ(installed.updater.next_report(), installed.report("", "[full]", "[-noupdate]"));
            const json query = peers.wait_for_request("update");
            EXPECT_EQ(query["http"].is_null(), *is_wrapped == '0');
            // A version with fewer than four parts is filled up with zeros.
            EXPECT_EQ(query["version"], "1.2.0.0");
            EXPECT_EQ(query["peer_id"].get<std::string>().size(), 16);
            EXPECT_EQ(query["computer_name"], std::string(platform::host_name().value_or("")));
            EXPECT_EQ(client.end(), ends);
        }
}

// An answer that cannot be read fails its query, and the next query works.
TEST(update_control, reports_what_is_wrong_with_an_answer_only_if_asked) {
    const installed_client installed;
    service_peers peers;
    client_run client(installed, peers.client_settings());
    // Each fault is laid over a good answer, so only that one thing is wrong. The updater then
    // hears of a failed connection, although the server did answer.
    for (const json& fault :
         {json{{"cut", 90}}, json{{"length_off_by", -1}}, json{{"constant", 1}}, json{{"plain", "65"}}}) {
        SCOPED_TRACE(fault.dump());
        json answer = no_update;
        answer.update(fault);
        peers.set(answer);
        client.say(manual);
        EXPECT_EQ(installed.updater.next_report(), installed.report("", no_connection, "[-noupdate]"));
        peers.set(no_update);
        client.say(manual);
        EXPECT_EQ(installed.updater.next_report(), installed.report("", "[full]", "[-noupdate]"));
    }
    EXPECT_EQ(client.end(), ends);
}

TEST(update_control, asks_a_silent_server_three_times_on_new_connections) {
    const installed_client installed;
    service_peers peers;
    peers.set({{"server", "update"}, {"silent", true}});
    client_run client(installed, peers.client_settings());
    client.say(manual);
    std::set<int> connections;
    // Queries 1 to 3 belong to the first command: each skip of ten seconds lets one time out, and
    // the third timeout starts the updater. Query 4 comes from the next command and is reported
    // after a single timeout. The last command sends query 5, which is still open when the client
    // ends.
    for (std::size_t query = 1; query <= 4; ++query) {
        connections.insert(peers.wait_for_request("update", query)["connection"].get<int>());
        client.say("skip 10000");
        if (query < 3) continue;
        EXPECT_EQ(installed.updater.next_report(), installed.report("", no_answer, "[-noupdate]"));
        client.say(manual); // from now on once is enough
    }
    // The set drops duplicates, so four entries mean that no connection was used twice.
    EXPECT_EQ(connections.size(), 4);
    peers.wait_for_request("update", 5);
    EXPECT_EQ(client.end(), ends) << "with a query under way";
}

TEST(update_control, has_no_server_by_default) {
    const installed_client installed;
    client_run client(installed);
    client.say(manual);
    // Without any settings for a server, a manual start still ends in a report to the updater.
    EXPECT_EQ(installed.updater.next_report(), installed.report("", no_connection, "[-noupdate]"));
    EXPECT_EQ(client.end(), ends);
}

TEST(update_control, installs_what_the_updater_has_left_and_closes_only_for_a_running_updater) {
    // This updater looks for the path behind -settingsfile and marks an update as waiting in that
    // file. It does so before it reports, so the mark is in place once next_report() has returned.
    const installed_client installed(R"sh(
        settings_of() { while [ "$1" != -settingsfile ]; do shift; done; echo "$2"; }
        printf '[UPDATER]\nneedinstall=True\n' >>"$(settings_of "$@")"
        report "$@")sh");
    service_peers peers;
    peers.set(answer_with(json::array({json{"upgradeType", "2"}})));
    client_run first(installed, peers.client_settings());
    // Nothing waits yet, hence "installs 0". The automatic start then runs the updater, which
    // leaves the mark for the second client.
    first.say("install");
    first.say(automatic);
    EXPECT_EQ(installed.updater.next_report(), installed.report("", "[hidden]"));
    EXPECT_EQ(first.end(), "installs 0\n" + ends);

    client_run second(installed);
    second.say("install");
    EXPECT_EQ(installed.updater.next_report(), installed.report("", "[install]"));
    EXPECT_EQ(second.end(), "installs 1\n" + is_asked_to_close + ends);

    // The mark is still there, so the control answers 1 again. But no updater can run now, and so
    // the client is not asked to close.
    remove(installed.updater_file);
    client_run third(installed);
    third.say("install");
    EXPECT_EQ(third.end(), "installs 1\n" + ends);
}

TEST(update_control, looks_for_a_waiting_update_in_another_folder) {
    const installed_client installed;
    const auto other = installed.data_folder / "other/settings.ini";
    create_directory(other.parent_path());
    std::ofstream(other) << "[UPDATER]\nneedinstall=true\n";
    client_run client(installed);
    // Drive Z: stands for the root of the Linux file system, and the updater gets the path without
    // it. Setting the folder is enough to start a waiting install; no "install" command is given.
    client.say("folder Z:" + other.parent_path().native() + "/");
    EXPECT_THAT(installed.updater.next_report(),
                HasSubstr("[install][-settingsfile][" + other.native() + ']'));
    EXPECT_EQ(client.end(), is_asked_to_close + ends);
}

TEST(update_control, reports_and_clears_the_counters_unless_an_update_waits_or_has_succeeded) {
    const installed_client installed;
    // With this library beside the program, the reports appear in the client's own output.
    std::filesystem::copy_file(REPORT_LIBRARY, installed.program_folder / "Quessel.dll");
    installed.store("APPLICATION", "version", "9.8.7.6");
    // These are the lines that the report library prints; 16 is the length of the peer id.
    const std::string call = "init\nset_rpt_mode 1 16 9.8.7.6\nsend_rpt upgrade_success_rate ";
    const struct {
        // An empty counter is sent as 0. Nothing is sent if an update waits, in whatever case
        // "true" is written, if the success counter is 1, or if there is nothing to count.
        std::string counters[4], needs_install, output;
    } cases[] = {
        {{"1", "", "20", "0"},
         "false",
         call + "require_count=1&get_info_count=0&get_package_count=20&success_count=0 3\n"},
        {{"0", "3", "0", "0"},
         "",
         call + "require_count=0&get_info_count=3&get_package_count=0&success_count=0 3\n"},
        {{"1", "1", "1", "0"}, "TRUE", ""},
        {{"1", "1", "1", "1"}, "", ""},
        {{"0", "", "0", ""}, "", ""},
    };
    const std::string keys[] = {"updaterequire", "getupdateinfo", "getupdatepackage", "updatesuccess"};
    for (const auto& [counters, needs_install, output] : cases) {
        for (int i = 0; i < 4; ++i) installed.store("STATISTIC", keys[i], counters[i]);
        installed.store("UPDATER", "needinstall", needs_install);
        EXPECT_EQ(client_run(installed).end(), output + ends);
        // Counters that were sent are emptied, and the others keep their values for a later run.
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(installed.stored("STATISTIC", keys[i]), output.empty() ? counters[i] : "");
    }
}

} // namespace
