#pragma once

#include "sync_engine/session/web/http_data_handler.h"
#include "sync_engine/transfer/upload/chunk_reader.h"
#include "sync_engine/transfer/upload/upload_file.h"

namespace halvesta {

// How the upload of a chunk has ended.
enum class block_result {
    stored,
    no_space,    // the account has no room for the file
    failed,      // refused for another reason, or the connection has failed
    unreachable, // there was no connection
    changed,     // it could not be read: see read_result
    locked,
    unreadable,
};

class post_block_file_handler;

class post_block_listener {
public:
    // The handler is idle again.
    virtual void on_block_done(post_block_file_handler& handler, upload_file& file, block_result result) = 0;
    // A new connection is needed, and waits for permit_connection.
    virtual void request_proof() = 0;
    // Says why a chunk has failed.
    virtual void note_failure(const std::string& reason) = 0;

protected:
    ~post_block_listener() = default;
};

// Uploads one chunk at a time: has it read and verified, and posts it to the file server. A chunk ends with
// one call of on_block_done, unless the handler is reset first.
class post_block_file_handler final : public http_data_handler {
public:
    post_block_file_handler(server_address server, const http_context& context, chunk_reader& reader,
                            post_block_listener& listener)
        : http_data_handler(std::move(server), context), reader_(reader), listener_(listener) {
        disable_receive_timeout(); // on_timeout ends what is stalled
    }

    // Starts with a chunk of the file, which is at this path of the service. The handler must be idle.
    void send_block(upload_file& file, const std::u16string& path, block_item block);
    void reset() override;

    // Returns the file whose chunk is under way, or null if the handler is idle.
    const upload_file* file() const { return file_; }

private:
    void on_chunk_read(read_result result, std::string data);
    std::vector<std::string> request_parameters(std::size_t length) const;
    bool may_connect() override;
    void on_sent(std::uint32_t bytes) override { file_->add_sent(bytes); }
    void on_reply(std::string body) override;
    void on_failure(const request_failure& failure) override;
    void on_timeout(std::uint32_t timer_id) override;
    void finish(block_result result);
    void count_result(const std::string& code) const;

    chunk_reader& reader_;
    post_block_listener& listener_;
    upload_file* file_ = nullptr;
    block_item block_;
    std::shared_ptr<const bool> reading_; // exists while the chunk is read
    std::uint32_t started_ = 0;           // the tick at which the request began
    std::uint32_t connected_ = 0;         // the tick at which a connection was last needed
};

// Returns the key in upload_counters of a file's outcomes.
std::string upload_counter_key(std::string_view gcid, std::size_t chunk_count);

} // namespace halvesta
