#include "download/tasks/sub_task/sub_task_rig.h"

#include "download/tasks/engine/dispatcher_bridge.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/ranges/list_setters.h"

namespace ferrant {
namespace {

constexpr guid dispatcher_class = "{8AE4BCC0-7638-4767-B1B5-C9EC6FE86AF5}"_guid;

} // namespace

HRESULT played_caller::GetUndownloadRanges(IRangesSetter* setter, std::uint64_t* size) {
    *size = bytes.size();
    const tagRANGE_ARRAY array = plugin_support::range_queue_to_array(missing);
    return setter->SetRanges(array.count, array.items);
}

HRESULT played_caller::Write(std::uint64_t position, std::uint64_t length, const void* data, tagSTRING) {
    EXPECT_LE(position + length, bytes.size());
    bytes.replace(position, length, static_cast<const char*>(data), length);
    missing.subtract(range(position, length));
    return S_OK;
}

HRESULT sub_task_sink::OnQueryResult(std::uint32_t resources, std::uint64_t size, tagSTRING cid,
                                     tagSTRING gcid, tagSTRING bcids, std::uint32_t bcid_count,
                                     std::uint32_t) {
    EXPECT_EQ(bcids.length, bcid_count * sizeof(content_id));
    return note("result=" + std::to_string(resources) + ',' + std::to_string(size) +
                (cid.length ? "+cid" : "") + (gcid.length ? "+gcid" : ""));
}

HRESULT sub_task_sink::note(const std::string& event) {
    story.push_back(event);
    if (const auto action = on_event) action(event);
    return S_OK;
}

sub_task_test::sub_task_test() {
    plugin_support::module_host = host_.operator->();
    host_->LoadPlugin(STRING_EX("Wendle.dll"), dispatcher_class);
    run([&] {
        hub_ = std::make_unique<test_hub>();
        service_ = com_ptr<CP2spDownload>::attach(new CP2spDownload);
    });
}

sub_task_test::~sub_task_test() {
    run([&] {
        sink_->on_event = nullptr;
        sub_task_ = nullptr;
        service_->shut_down();
        service_ = nullptr;
        dispatcher_ = nullptr;
        caller_ = nullptr;
        hub_ = nullptr;
    });
    plugin_support::module_host = nullptr;
}

void sub_task_test::play_caller(std::uint64_t size) {
    caller_ = platform::make_object<played_caller>(size);
    dispatcher_ = create_dispatcher_bridge(*caller_, *caller_, *caller_, *caller_).value().get();
}

void sub_task_test::create_by_cid(const hub_info& file, range part, std::int32_t mode) {
    com_ptr<IP2spSubTask> created;
    EXPECT_EQ(service_->CreateSubTaskByCid(view_of(file.cid), view_of(file.gcid), part.pos(), part.length(),
                                           nullptr, dispatcher_.get(), caller_.get(), nullptr, 0, mode, 0,
                                           created.out()),
              S_OK);
    adopt(created);
}

void sub_task_test::create_by_url(const std::string& url) {
    com_ptr<IP2spSubTask> created;
    EXPECT_EQ(service_->CreateSubTaskByUrl(STRING_EX(url), {}, {}, nullptr, dispatcher_.get(), caller_.get(),
                                           nullptr, 0, 0, 0, created.out()),
              S_OK);
    adopt(created);
}

void sub_task_test::adopt(const com_ptr<IP2spSubTask>& created) {
    EXPECT_EQ(created->Advise(sink_.get()), S_OK);
    sub_task_ = created.as<IP2spSubTask4>(); // an event of the earlier one may create another
}

HRESULT sub_task_test::add_server(const std::string& url) const {
    const server_source source{.url = STRING_EX(url)};
    return sub_task_->AddServerResource(&source);
}

} // namespace ferrant
