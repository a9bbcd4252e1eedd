/*
 * Answers the program's calls from public fields that a test sets, and keeps a short text of those
 * that change something. LoginWithDigest raises the next of `results` before it returns, while
 * Login leaves the answer to the test, which then calls `answer`. A Login or ForgetPassword that
 * is refused leaves no note.
 */
#pragma once

#include "client/stand_in_engine.h"
#include "platform/com/bstr.h"
#include "platform/text/text.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/string_setter.h"

#include <string>
#include <vector>

// An engine that has an account. It notes the calls that change something, and answers each log-in with the
// next of the test's results.
class account_engine : public stand_in_engine {
public:
    std::string name = "a_b@norvek.example", digest = "0123";
    std::string folder;
    bool has_store = true, accepts_logins = true, forgets = true;
    transfer_list transfers;
    std::vector<int> results; // when they are used up, log-ins stay unanswered

    std::vector<std::string> calls;
    std::vector<std::uint64_t> opening_times; // of the account's store, which begins each log-in, in ticks

    // Raises the event as the engine does.
    void answer(int result) {
        // The text is freed at the end of this statement, so a receiver that needs it for longer
        // has to copy it.
        raise(&IHalvestaEvents::OnSyncResult, sync_result{result},
              platform::unique_bstr(u"the result").get());
    }

private:
    HRESULT OpenAccountData(const char16_t*, const char16_t*) override {
        // Noted before the result is decided, so a try that ends here for want of a store counts,
        // too.
        opening_times.push_back(platform::tick64());
        return has_store ? S_OK : S_FALSE;
    }
    HRESULT GetAccount(IStringSetter* to_name, IStringSetter* to_digest) override {
        // Both strings are handed over in either case; an empty digest shows in the result.
        plugin_support::return_string(name, to_name);
        plugin_support::return_string(digest, to_digest);
        return digest.empty() ? S_FALSE : S_OK;
    }
    HRESULT GetSyncFolder(char16_t** out) override {
        // The string passes to the caller, who has to free it. Without a folder `out` is left as
        // it was.
        if (!folder.empty()) *out = platform::make_bstr(platform::to_utf16(folder));
        return folder.empty() ? S_FALSE : S_OK;
    }
    HRESULT LoginWithDigest(std::uint32_t name_length, const char* login_name, std::uint32_t digest_length,
                            const char* login_digest) override {
        // The lengths come with the texts, so neither has to end with a null.
        note("log in " + std::string(login_name, name_length) + " " +
             std::string(login_digest, digest_length));
        if (results.empty()) return S_OK;
        const int result = results.front();
        // Removed before the event is raised, so that a log-in begun from inside it takes the next
        // result and not this one again.
        results.erase(results.begin());
        answer(result);
        return S_OK;
    }
    HRESULT Login(const char16_t* login_name, const char16_t* password) override {
        if (!accepts_logins) return S_FALSE;
        return note("log in " + platform::to_utf8(login_name) + " with " + platform::to_utf8(password));
    }
    // The list stays the engine's own, and the pointer is good as long as the engine lives.
    HRESULT GetTransferList(const transfer_list** list) override {
        *list = &transfers;
        return S_OK;
    }
    HRESULT CloseAccountData() override { return note("close"); }
    HRESULT ForgetPassword() override { return forgets ? note("forget") : S_FALSE; }
    HRESULT Start() override { return note("start"); }
    HRESULT Pause() override { return note("pause"); }
    HRESULT Resume() override { return note("resume"); }

    // Returns S_OK, so that a method can note its call and succeed in one statement.
    HRESULT note(std::string call) {
        calls.push_back(std::move(call));
        return S_OK;
    }
};
