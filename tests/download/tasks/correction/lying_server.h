#pragma once

#include "download/pipes/server_pipe.h"
#include "download/player/played_content.h"

#include <functional>
#include <random>
#include <set>

namespace ferrant {

// A server that has the file, but for some blocks.
struct lying_server {
    std::set<std::uint32_t> wrong_blocks;
    bool wavers = false;                     // it sends each copy of them otherwise
    std::optional<std::uint64_t> dies_after; // this many bytes

    bool is_honest() const { return wrong_blocks.empty() && !dies_after; }
};

// Returns a range as the server has it. Two servers never have the same wrong bytes.
inline std::string read_from(const lying_server& server, char number, const played_content& content,
                             range piece, std::uint64_t block_size) {
    std::string bytes = content.copy(piece);
    for (std::uint64_t i = 0; i < bytes.size(); ++i)
        if (server.wrong_blocks.contains(static_cast<std::uint32_t>((piece.pos() + i) / block_size)))
            bytes[i] ^= number;
    return bytes;
}

// A real pipe without a connection. It delivers one piece in each turn of the frame.
class played_server_pipe final : public server_pipe {
public:
    // `read` returns the first bytes of a range, or nothing if the server is dead.
    using reader = std::function<std::string(range)>;

    played_server_pipe(com_ptr<server_resource> resource, std::uint64_t file_size, reader read)
        : server_pipe(std::move(resource)), file_size_(file_size), read_(std::move(read)) {}

private:
    class next_turn final : public plugin_support::asyn_message_handler {
    public:
        explicit next_turn(played_server_pipe& pipe) : pipe_(pipe) {}
        ~next_turn() override { close(); }

    private:
        void on_message(std::uint32_t, std::intptr_t, std::intptr_t) override {
            pipe_.has_turn_ = true;
            pipe_.run();
        }
        void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}

        played_server_pipe& pipe_;
    };

    bool step() override {
        if (!std::exchange(is_connected_, true)) {
            announce({.size = file_size_, .has_ranges = true});
            report_connected(0);
            return true;
        }
        if (!may_read()) return false;
        if (report_if_done()) return true;
        if (ranges().ranges().empty() || !has_turn_ || !may_write()) return false;
        has_turn_ = false;
        if (const std::string piece = read_(ranges().ranges().front()); !piece.empty()) deliver(piece);
        turn_.post_message(0, 0, 0);
        return true;
    }
    void reset_protocol() override { is_connected_ = false; }
    std::uint64_t body_position() const override { return no_position; }

    const std::uint64_t file_size_;
    const reader read_;
    bool is_connected_ = false;
    bool has_turn_ = true;
    next_turn turn_{*this};
};

} // namespace ferrant
