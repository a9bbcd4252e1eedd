#include "download/pipes/pipe_rig.h"

namespace ferrant {
namespace {

using server_res_stores = pipe_test;

com_ptr<server_resource> make_mirror(const char* url) {
    return platform::make_object<server_resource>(url_of(url), url_of(""), false);
}

TEST_F(server_res_stores, keep_one_resource_for_each_text) {
    use_url("http://me:secret@127.0.0.1/a.zip");
    run([&] {
        EXPECT_FALSE(store_->add(make_mirror("http://127.0.0.1:80/%61.zip")));
        const auto mirror = make_mirror("http://127.0.0.2/get?id=1");
        EXPECT_TRUE(store_->add(mirror));
        mirror->take_redirect({.url = url_of("http://127.0.0.3/b.zip")});

        EXPECT_EQ(store_->find_resource("http://127.0.0.2/get?id=1"), mirror.get());
        ASSERT_EQ(store_->others().size(), 1u);
        EXPECT_EQ(store_->others()[0].file_name, "b.zip");
        EXPECT_TRUE(store_->others()[0].url_has_query);

        mirror->Abandon();
        EXPECT_EQ(info_.get(1).state, p2sp_resource::FAILED);
        EXPECT_FALSE(store_->all_failed());
        resource_->Abandon();
        resource_->mark_dispatched();
        EXPECT_TRUE(store_->all_failed());
    });
}

// A task's client may hold the origin for longer than the task runs.
TEST_F(server_res_stores, leave_harmless_resources_and_pipes_behind) {
    use_url("http://127.0.0.1/");
    run([&] {
        com_ptr<IDataPipe> pipe;
        ASSERT_EQ(resource_->CreatePipe(pipe.out()), S_OK);
        store_.reset();
        pipes_.reset();
        EXPECT_EQ(pipe->Open(), E_UNEXPECTED);
        EXPECT_EQ(resource_->ClosePipe(pipe.get()), S_OK);
        EXPECT_EQ(resource_->CreatePipe(pipe.out()), E_FAIL);
        EXPECT_EQ(resource_->Abandon(), S_OK);
    });
}

} // namespace
} // namespace ferrant
