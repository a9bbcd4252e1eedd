#include "platform/internal/object_table.h"

#include <array>
#include <atomic>
#include <bit>
#include <cstddef>
#include <mutex>
#include <vector>

namespace platform {
namespace {

// Holds one object at a time, each under a new id. It has its own cache line and lock, so look-ups of
// different objects never contend.
struct alignas(64) slot {
    std::mutex lock;
    std::int64_t id = 0; // the slot's index in the low bits, a generation count above them
    std::shared_ptr<object> value;
};

constexpr int number_bits = 24;
constexpr std::int64_t generation_step = std::int64_t{1} << number_bits;

// Slots never move. Each block is twice as long as the one before it.
constexpr std::size_t first_block = 64;
std::array<std::atomic<slot*>, number_bits> blocks;

struct slot_place {
    std::size_t block;
    std::size_t offset;
};

slot_place place_of(std::size_t number) {
    const std::size_t position = number + first_block;
    return {static_cast<std::size_t>(std::bit_width(position / first_block) - 1),
            position - std::bit_floor(position)};
}

slot* slot_of(handle id) {
    const slot_place place = place_of(static_cast<std::uint64_t>(id) % generation_step);
    slot* const block = blocks[place.block].load(std::memory_order_acquire);
    return block ? block + place.offset : nullptr;
}

class free_slots {
public:
    std::size_t take() {
        const std::scoped_lock hold(lock_);
        if (numbers_.empty()) return make();
        const std::size_t number = numbers_.back();
        numbers_.pop_back();
        return number;
    }

    void release(std::size_t number) {
        const std::scoped_lock hold(lock_);
        numbers_.push_back(number);
    }

private:
    std::size_t make() {
        const slot_place place = place_of(made_);
        if (place.offset == 0) {
            const std::size_t length = first_block << place.block;
            numbers_.reserve(made_ + length); // so that release() never allocates
            auto* const block = new slot[length];
            for (std::size_t i = 0; i < length; ++i) block[i].id = static_cast<std::int64_t>(made_ + i);
            blocks[place.block].store(block, std::memory_order_release);
        }
        return made_++;
    }

    std::mutex lock_;
    std::vector<std::size_t> numbers_;
    std::size_t made_ = 0;
};

// Never destroyed, like the slots: threads may still close handles while the process exits.
free_slots& unused() {
    static free_slots& slots = *new free_slots;
    return slots;
}

} // namespace

handle add_object(std::shared_ptr<object> made) {
    slot& home = *slot_of(handle(unused().take()));
    const std::scoped_lock hold(home.lock);
    home.id += generation_step;
    home.value = std::move(made);
    return handle(home.id);
}

std::shared_ptr<object> find_object(handle id) {
    slot* const home = slot_of(id);
    if (!home) return nullptr;
    const std::scoped_lock hold(home->lock);
    return handle(home->id) == id ? home->value : nullptr;
}

bool close(handle id) {
    std::shared_ptr<object> closed;
    if (slot* const home = slot_of(id)) {
        const std::scoped_lock hold(home->lock);
        if (handle(home->id) == id) closed = std::move(home->value);
    }
    if (!closed) {
        set_last_error(invalid_handle);
        return false;
    }
    unused().release(static_cast<std::size_t>(id) % generation_step);
    closed->on_close();
    return true;
}

} // namespace platform
