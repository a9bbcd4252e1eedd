// A stand-in for the frame's files, whose transfers end when and how a test says.
#pragma once

#include "download/cache/cache_test.h"
#include "platform/error.h"

#include <cstring>
#include <list>

namespace brundle {

// It fails the test if a page has two writes under way, or if a write's memory changes before it has ended.
// For the frame thread only.
class fake_disk {
public:
    struct transfer {
        const void* device; // null once it was carried out and only its completion is due
        std::string path;
        io_type type;
        range bytes;
        com_ptr<IAsynFileScatterOperation> operation;
        std::string data; // of a write, as it was at the start
    };
    using transfer_iterator = std::list<transfer>::iterator;

    file_factory factory() {
        return [this] { return com_ptr<IAsynFile>(platform::make_object<device>(*this)); };
    }

    // Moves at most `limit` bytes and ends the transfer with the error, or with none.
    void end(transfer_iterator running, std::uint32_t error = 0, std::uint64_t limit = range::open) {
        if (running->device) carry_out(*running, error, limit);
        plugin_support::module_frame->PostCompletion(running->operation.get());
        transfers.erase(running);
    }
    void end_all(std::uint32_t error = 0) {
        while (!transfers.empty()) end(transfers.begin(), error, error == 0 ? range::open : 0);
    }

    // Moves all bytes of a transfer now. Its completion waits for `end`.
    void carry_out(transfer& running) { carry_out(running, 0, range::open); }

    // Returns the bytes of the transfers of one type that are under way, in the order of their start.
    range_list under_way(io_type type) const {
        range_list ranges;
        for (const transfer& running : transfers)
            if (running.type == type) ranges.push_back(running.bytes);
        return ranges;
    }

    std::map<std::string, std::string> files;
    std::list<transfer> transfers;
    // Decides, when a file is closed, whether one of its transfers had begun. The others are aborted.
    std::function<bool()> has_begun = [] { return false; };

private:
    class device final : public platform::com_object<IAsynFile> {
    public:
        explicit device(fake_disk& disk) : disk_(disk) {}

        HRESULT Open(std::uint32_t length, const char* path, std::uint32_t, std::uint32_t, std::uint32_t,
                     std::uint32_t) override {
            path_.assign(path, length);
            return disk_.files.contains(path_) ? S_OK : E_FAIL;
        }
        HRESULT Close() override {
            for (transfer& running : disk_.transfers) {
                if (running.device != this) continue;
                if (disk_.has_begun())
                    disk_.carry_out(running);
                else
                    disk_.carry_out(running, platform::operation_aborted, 0);
            }
            return S_OK;
        }
        HRESULT ReadScatter(IAsynIoOperation* operation) override { return start(io_type::read, operation); }
        HRESULT WriteGather(IAsynIoOperation* operation) override { return start(io_type::write, operation); }

        HRESULT Read(IAsynIoOperation*) override { return E_NOTIMPL; }
        HRESULT Write(IAsynIoOperation*) override { return E_NOTIMPL; }
        HRESULT ReadComplete(IAsynIoOperation*) override { return E_NOTIMPL; }
        HRESULT WriteComplete(IAsynIoOperation*) override { return E_NOTIMPL; }
        HRESULT Flush(IAsynIoOperation*) override { return E_NOTIMPL; }
        HRESULT SetFileSize(std::uint32_t, std::uint32_t) override { return E_NOTIMPL; }
        HRESULT GetFileSize(std::uint64_t*) override { return E_NOTIMPL; }

    private:
        HRESULT start(io_type type, IAsynIoOperation* started) {
            transfer next{this, path_, type, {}, com_ptr(started).as<IAsynFileScatterOperation>()};
            std::uint64_t position = 0;
            started->GetOpPosition(&position);
            next.bytes = {position, segments_of(next).size() * page};
            if (type == io_type::write) {
                next.data = memory_of(next);
                for (const transfer& other : disk_.transfers)
                    EXPECT_FALSE(other.device && other.type == type && other.path == path_ &&
                                 range_queue(other.bytes).intersects(next.bytes));
            }
            disk_.transfers.push_back(std::move(next));
            return S_OK;
        }

        fake_disk& disk_;
        std::string path_;
    };

    static std::span<void*> segments_of(const transfer& running) {
        std::uint32_t count = 0, first = 0;
        void** segments = nullptr;
        running.operation->GetSegments(&count, &segments);
        running.operation->GetCurrentSegment(&first);
        return std::span(segments, count).subspan(first);
    }

    static std::string memory_of(const transfer& running) {
        std::string memory;
        for (void* const segment : segments_of(running)) memory.append(static_cast<char*>(segment), page);
        return memory;
    }

    void carry_out(transfer& running, std::uint32_t error, std::uint64_t limit) {
        std::string& file = files.at(running.path);
        const std::uint64_t position = running.bytes.pos();
        std::uint64_t length = std::min(running.bytes.length(), limit);
        if (running.type == io_type::write) {
            EXPECT_TRUE(memory_of(running) == running.data);
            if (length != 0) {
                file.resize(std::max(file.size(), position + length));
                file.replace(position, length, running.data, 0, length);
            }
        } else {
            length = position < file.size() ? std::min(length, file.size() - position) : 0;
            if (error == 0 && position >= file.size()) error = platform::end_of_file;
            std::uint64_t offset = 0;
            for (void* const segment : segments_of(running)) {
                std::memset(segment, '?', page);
                if (offset < length)
                    file.copy(static_cast<char*>(segment), std::min(page, length - offset),
                              position + offset);
                offset += page;
            }
        }
        running.operation->SetIoResult(static_cast<std::int32_t>(error), static_cast<std::uint32_t>(length));
        running.device = nullptr;
    }
};

struct fake_disk_holder {
    fake_disk disk;
};

// The cache over a fake disk.
class fake_disk_fixture : public fake_disk_holder, public cache_fixture {
public:
    explicit fake_disk_fixture(const setting_values& settings = {})
        : cache_fixture(disk.factory(), settings) {}
    ~fake_disk_fixture() {
        run([&] {
            cache->shut_down();
            disk.transfers.clear();
        });
    }

    // Ends transfers, with the error or with none, until no more are started.
    void drain(std::uint32_t error = 0) {
        for (bool busy = true; busy;) {
            run([&] {
                busy = !disk.transfers.empty();
                disk.end_all(error);
            });
        }
    }
};

} // namespace brundle
