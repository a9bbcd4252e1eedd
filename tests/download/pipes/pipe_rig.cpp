#include "download/pipes/pipe_rig.h"

#include "plugin_support/com/module_frame.h"
#include "support/patience.h"

#include <random>

namespace ferrant {

using namespace std::chrono_literals;

plugin_support::url_record url_of(std::string_view text) {
    plugin_support::url_record url;
    EXPECT_TRUE(parse_url(text, url)) << text;
    return url;
}

std::string sample_bytes(std::size_t size) {
    std::string bytes(size, '\0');
    std::minstd_rand random;
    for (char& byte : bytes) byte = static_cast<char>(random() >> 8);
    return bytes;
}

HRESULT played_output::Write(std::uint64_t position, std::uint64_t length, const void* data, tagSTRING url) {
    on_write(length); // first: the data must outlive whatever a write causes
    source = url.view();
    bytes.resize(std::max<std::size_t>(bytes.size(), position + length));
    bytes.replace(position, length, static_cast<const char*>(data), length);
    if (length != 0) written.add_range({position, length});
    return S_OK;
}

class pipe_test::engine final : public plugin_support::asyn_message_handler {
public:
    explicit engine(pipe_test& test) : test_(test) {}
    ~engine() override { close(); }

private:
    void on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override {
        switch (type) {
        case message_get_output:
            *reinterpret_cast<IDataOutput**>(object) = com_ptr<IDataOutput>(test_.output_).detach();
            break;
        case message_get_speed_limit:
            *reinterpret_cast<ISpeedLimit**>(object) = com_ptr(test_.limit_).detach();
            break;
        case message_bytes_received:
            test_.counted_bytes_ += argument;
            test_.note("count");
            break;
        case message_pipe_size: on_size(*reinterpret_cast<pipe_size_record*>(object)); break;
        case message_redirect: on_redirect(*reinterpret_cast<redirect_record*>(object)); break;
        case message_end_of_stream: test_.note("end-of-stream"); break;
        case message_pipe_closed:
            test_.note("given-up");
            if (test_.pipes_) test_.pipes_->remove(reinterpret_cast<server_pipe*>(object));
            break;
        case message_resource_failed: break;
        default: ADD_FAILURE() << "message " << type;
        }
        free_pipe_message(type, object);
    }
    void on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t) override {
        free_pipe_message(type, object);
    }

    void on_size(const pipe_size_record& record) {
        test_.note("size=" + std::to_string(record.size));
        if (test_.accepts_sizes_) accept(*record.pipe);
    }
    void on_redirect(const redirect_record& record) {
        record.pipe->resource().take_redirect(record);
        test_.note("redirect");
        if (test_.pipes_) test_.pipes_->remove(record.pipe.get());
    }

    pipe_test& test_;
};

class pipe_test::sink final : public platform::com_object<IDataPipeEvents> {
public:
    sink(pipe_test& test, server_pipe& pipe, range_list ranges)
        : test_(test), pipe_(pipe), ranges_(std::move(ranges)) {}

    HRESULT OnOpened() override { return S_OK; }
    HRESULT OnIdle() override { return note("done"); }
    HRESULT OnTransportConnecting() override { return note("connecting"); }
    HRESULT OnTransportConnected() override { return note("connected"); }
    HRESULT OnApplicationConnecting() override { return note("request"); }
    HRESULT OnConnected() override { return note("first-data"); }
    HRESULT OnClosed() override { return note("closed"); }
    HRESULT OnFailed(std::int32_t) override { return note("failed"); }
    HRESULT OnData(std::uint64_t, std::uint64_t) override { return note("data"); }
    HRESULT OnRangeNotice(std::uint64_t, std::uint64_t) override { return note("notice"); }
    HRESULT OnDataOutsideRanges(std::uint64_t, std::uint64_t) override { return note("outside"); }
    HRESULT OnReadFinished() override {
        if (!ranges_.empty()) assign(pipe_, std::exchange(ranges_, {}));
        return note("ask");
    }

private:
    HRESULT note(const std::string& word) { return test_.note(word), S_OK; }

    pipe_test& test_;
    server_pipe& pipe_;
    range_list ranges_;
};

pipe_test::pipe_test() {
    plugin_support::module_frame = frame_.frame.get();
    output_->on_write = [this](std::uint64_t length) { note(length != 0 ? "write" : "empty"); };
    run([&] { frame_.frame->CreateSpeedLimit(limit_.out()); });
}

pipe_test::~pipe_test() {
    run([&] {
        on_word_ = nullptr;
        drop_resource();
        limit_ = nullptr;
    });
    frame_.stop();
    plugin_support::module_frame = nullptr;
}

void pipe_test::drop_resource() {
    pipes_.reset();
    store_.reset();
    engine_.reset();
    pipe_ = nullptr;
}

void pipe_test::use_url(const std::string& url, const std::string& referrer) {
    run([&] {
        drop_resource();
        engine_ = std::make_unique<engine>(*this);
        resource_ = platform::make_object<server_resource>(url_of(url), url_of(referrer), true);
        resource_->set_mode_value(5);
        store_.emplace(resource_context{info_, settings_, pipes_.emplace(), engine_.get()}, resource_);
        output_->bytes.clear();
        output_->written.clear();
        const std::scoped_lock guard(story_lock_);
        story_.clear();
    });
}

com_ptr<server_pipe> pipe_test::open_pipe(range_list ranges) {
    com_ptr<server_pipe> opened;
    run([&] {
        com_ptr<IDataPipe> made;
        ASSERT_EQ(resource_->CreatePipe(made.out()), S_OK);
        pipe_ = opened = static_cast<server_pipe*>(made.get());
        pipe_->Advise(platform::make_object<sink>(*this, *pipe_, std::move(ranges)).get());
        EXPECT_EQ(pipe_->Open(), S_OK);
    });
    return opened;
}

std::string pipe_test::fetch(const std::string& url, range_list ranges) {
    use_url(url);
    open_pipe(std::move(ranges));
    return wait_for_end();
}

void pipe_test::run(const std::function<void()>& action) {
    frame_.run(action);
    frame_.run([] {});
}

void pipe_test::note(const std::string& word) {
    if (word != "write" && word != "count" && word != "data") {
        const std::scoped_lock guard(story_lock_);
        story_.push_back(word);
        story_changed_.notify_all();
    }
    if (const auto action = on_word_) action(word);
}

std::string pipe_test::wait_for(const std::vector<std::string>& words) {
    std::unique_lock guard(story_lock_);
    const auto find = [&] { return std::ranges::find_first_of(story_, words); };
    const bool has_come = story_changed_.wait_for(guard, patience, [&] { return find() != story_.end(); });
    const auto end = has_come ? find() + 1 : story_.end();
    std::string told;
    for (auto word = story_.begin(); word != end; ++word) told += (told.empty() ? "" : " ") + *word;
    EXPECT_TRUE(has_come) << "no " << testing::PrintToString(words) << " after: " << told;
    story_.erase(story_.begin(), end);
    guard.unlock();
    run([] {}); // the callback that noted the word has returned
    return told;
}

void pipe_test::wait_until(const std::function<bool()>& condition) {
    const auto end = std::chrono::steady_clock::now() + patience;
    for (bool holds = false; run([&] { holds = condition(); }), !holds; std::this_thread::sleep_for(1ms))
        ASSERT_LT(std::chrono::steady_clock::now(), end);
}

void pipe_test::assign(server_pipe& pipe, const range_list& ranges) {
    EXPECT_EQ(pipe.SetRanges(static_cast<std::uint32_t>(ranges.size()), ranges.data()), S_OK);
}

void pipe_test::accept(server_pipe& pipe) {
    if (pipe.resource().supports_ranges())
        pipe.start_reading();
    else
        pipe.replace_ranges(range(0, pipe.announced_size() != 0 ? pipe.announced_size() : range::open));
}

std::int32_t pipe_test::allowed_pipes() {
    std::int32_t count = -1;
    run([&] { resource_->GetAllowedPipes(&count); });
    return count;
}

} // namespace ferrant
