#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/speed_limit.h"
#include "interfaces/tasks/task.h"

namespace ferrant {

// Returns a new limit that restricts nothing by itself. Downloads also count against the user's limit.
com_ptr<ISpeedLimit> create_speed_limit(ITask::limit_kind kind);

// A speed limit, as the sources of a task draw on it.
class speed_limit_interface {
public:
    struct grant {
        std::uint32_t bytes = 0;
        std::uint32_t wait = 0; // milliseconds, if no bytes are granted
    };

    virtual grant request(std::uint32_t wanted) = 0;
    virtual void add_bytes(std::uint32_t bytes) = 0;

protected:
    ~speed_limit_interface() = default;
};

// The speed limit of one task.
class speed_limit_adapter final : public speed_limit_interface {
public:
    // Without a limit it creates one.
    explicit speed_limit_adapter(ISpeedLimit* limit = nullptr);

    const com_ptr<ISpeedLimit>& get() const { return limit_; }

    grant request(std::uint32_t wanted) override;
    void add_bytes(std::uint32_t bytes) override { limit_->AddBytes(bytes); }

private:
    com_ptr<ISpeedLimit> limit_; // never null
};

} // namespace ferrant
