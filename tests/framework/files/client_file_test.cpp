// Files as plug-ins use them, on a real frame.
#include "framework/request.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/file_device.h"
#include "support/failure_of.h"
#include "support/scratch_folder.h"

namespace framework {
namespace {

using plugin_support::asyn_io_operation;
using plugin_support::file_ex;
using plugin_support::io_type;

// The fixture is its own completion handler: a test starts a request on the frame thread, and the
// callback wakes the waiting test thread. The single operation and its semaphore allow one request
// at a time.
class client_file : public testing::Test, plugin_support::asyn_io_handler {
protected:
    client_file() {
        // The plug-in classes reach the frame through this global pointer, so it is set before the
        // first operation is created and cleared after the frame has stopped.
        plugin_support::module_frame = started.frame.get();
        started.run([&] { operation = create_operation(8); });
        // Points into the operation's eight bytes, so it is valid only until the operations are
        // deleted.
        operation->get()->GetOpBuffer(&buffer, nullptr);
    }
    ~client_file() override {
        // The file and the operations are given up on the frame thread while it still exists,
        // before the members are destroyed.
        started.stop([&] {
            file.close();
            delete_all_operations();
        });
        plugin_support::module_frame = nullptr;
    }

    // Starts a request on the frame thread and returns its type once it has succeeded.
    io_type run(const std::function<void()>& start) {
        // If start throws or starts nothing, no completion follows and the wait would not end.
        // Failing calls are therefore tested outside this method.
        started.run(start);
        completed_.acquire();
        EXPECT_EQ(outcome_of(operation->get()).error, 0);
        return operation->type;
    }

    scratch_folder folder;
    const std::string path = folder.path("file");
    started_frame started;
    plugin_support::asyn_file_device file;
    asyn_io_operation* operation = nullptr;
    char* buffer = nullptr;

private:
    void on_io_complete(asyn_io_operation*) override { completed_.release(); }

    std::binary_semaphore completed_{0};
};

TEST_F(client_file, is_created_written_read_and_resized) {
    EXPECT_EQ(run([&] { asyn_create_file(10, path, *operation); }), io_type::create_file);
    started.run([&] { file.open(path, file_ex::open_existing, true); });
    std::ranges::copy(std::string_view("--hello-"), buffer);
    // Five bytes from offset 2 of the buffer, "hello", go to the start of the file. The later read
    // puts its first two bytes at offset 0, which turns "--hello-" into "hehello-".
    EXPECT_EQ(run([&] { file.write(*operation, 5, 2); }), io_type::write_file);
    EXPECT_EQ(run([&] { file.post_empty_operation(*operation); }), io_type::flush_file);
    EXPECT_EQ(run([&] { file.read(*operation, 2, 0); }), io_type::read_file);
    EXPECT_EQ(std::string_view(buffer, 8), "hehello-");
    started.run([&] {
        file.set_file_size(7);
        EXPECT_EQ(file.get_file_size(), 7u);
        file.close();
    });
    // The file held "hello" and zeros, was cut to 7 bytes and is now cut to 4, which leaves
    // "hell".
    EXPECT_EQ(run([&] { asyn_resize_file(4, path, *operation); }), io_type::resize_file);
    EXPECT_EQ(content_on_disk(folder.native() / "file"), "hell");
}

TEST_F(client_file, throws_what_fails_at_once_and_stays_usable) {
    folder.write("file", "kept");
    started.run([&] {
        EXPECT_EQ(failure_of([&] { file.open(path, file_ex::create_new); }), "open error, error code: 80");
        // The failed open has left the device closed, so this read has no file to work on.
        EXPECT_EQ(failure_of([&] { file.read(*operation, 4, 0); }), "read error, error code: 6");
        file.open(path, file_ex::open_existing);
        // Nine bytes do not fit the buffer of eight.
        EXPECT_EQ(failure_of([&] { file.write(*operation, 9, 0); }), "write error, error code: 0");
        EXPECT_EQ(failure_of([&] { file.set_file_size(0); }), "set_filesize error, error code: 0");
        EXPECT_EQ(failure_of([&] { asyn_create_file(0, path, *operation); }),
                  "createfile error, error code: 0");
        // A call that throws leaves no request type behind, and the operation can be used again
        // below.
        EXPECT_EQ(operation->type, io_type::none);
    });
    EXPECT_EQ(run([&] { file.read(*operation, 4, 0); }), io_type::read_file);
    EXPECT_EQ(std::string_view(buffer, 4), "kept");
}

} // namespace
} // namespace framework
