#pragma once

#include "download/pipes/server_pipe.h"
#include "interfaces/dispatcher/dispatcher_bridge.h"

#include <vector>

namespace ferrant {

// Learns which pipes there are.
class pipe_observer {
public:
    virtual void on_pipe_created(IDataPipe* pipe) = 0;
    virtual void on_pipe_closed(IDataPipe* pipe) = 0;

protected:
    ~pipe_observer() = default;
};

// The server pipes of one task or sub-task, from their creation until their removal; a pipe that waits for
// its retry is among them. Frame thread only.
class server_pipe_manager {
public:
    // The observer learns of the origin's pipes. The servers have exactly the bytes of `window`, a range of
    // the dispatcher's file.
    explicit server_pipe_manager(pipe_observer* observer = nullptr, range window = {})
        : observer_(observer), window_(window) {}
    server_pipe_manager(const server_pipe_manager&) = delete;
    server_pipe_manager& operator=(const server_pipe_manager&) = delete;
    // Closes the pipes that are left, without telling the observer.
    ~server_pipe_manager();

    bool contains(const server_pipe* pipe) const;
    std::size_t size() const { return pipes_.size(); }

    // Sets who learns of the pipes that the first observer does not; null for nobody.
    void set_sub_task(pipe_observer* observer) { sub_task_ = observer; }

    // Takes a pipe from the dispatcher, closes it for good and forgets it. Ignores one that is not here.
    void remove(server_pipe* pipe);
    // Removes every other pipe; all if `kept` is null.
    void remove_all_but(const server_pipe* kept);

    // Has the dispatcher put a new pipe of the same resource in the place of this one. Returns false, and
    // changes nothing, if it cannot do that.
    bool swap(server_pipe& pipe);

    // Gives the resource to the dispatcher, if there is one, which then opens the pipes that it lacks.
    void redispatch(server_resource& resource);

private:
    friend class server_res_store;
    friend class server_resource;
    friend class server_pipe;

    void add(com_ptr<server_pipe> pipe);
    // Does what `remove` does, for a pipe that the dispatcher has given up.
    void close(IDataPipe* pipe);
    std::vector<com_ptr<server_pipe>> pipes_of(const server_resource& resource) const;
    pipe_observer* observer_of(const server_pipe& pipe) const;

    pipe_observer* const observer_;
    pipe_observer* sub_task_ = nullptr;
    const range window_;
    com_ptr<IDispatcherBridge> dispatcher_;
    std::vector<com_ptr<server_pipe>> pipes_;
};

} // namespace ferrant
