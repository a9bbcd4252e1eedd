/*
 * Runs the real dispatcher bridge against fake pipes on a clock that moves 10 ms at a time. In
 * each step run_until lets the pipes wait, connect, ask or deliver, then lets the reader take its
 * share, and every two seconds it runs a dispatch pass. Delivered bytes go to checked_task, which
 * enters them in a simulated_file and tells the bridge which blocks have changed. Links, sources
 * and the blame for wrong blocks all share one index.
 */
#include "timed_download.h"

#include "plugin_support/ranges/list_setters.h"

namespace wendle {
namespace {

constexpr std::uint64_t step = 10; // ms
// Has to be a multiple of step, or passes would not fall on a regular beat.
constexpr std::uint64_t period = 2000;

} // namespace

// What the simulation remembers of a pipe's connection, looked up by the pipe's address.
struct timed_download::connection {
    com_ptr<fake_pipe> pipe; // kept, so that no other gets its address
    std::uint64_t waits_until = 0;
    range body{0, 0}; // what remains of the answer
    std::uint64_t bytes = 0;
};

class timed_download::checked_task final : public fake_task {
public:
    // The download is still under construction at this point, so only its reference may be kept.
    checked_task(timed_download& download, simulated_file checked)
        : fake_task(checked.size()), file(std::move(checked)), download_(download) {}

    // Returns the place in sources_, which is also the place in links_. For an unknown resource it
    // is the size of the list, so receive may only be called for one of the sources.
    int source_of(IResource* resource) const {
        const auto is_it = [&](const auto& source) { return source.get() == resource; };
        return static_cast<int>(std::ranges::find_if(download_.sources_, is_it) - download_.sources_.begin());
    }

    void receive(fake_resource& resource, range bytes) override {
        const int source = source_of(&resource);
        const range_queue changed = file.receive(bytes, source, download_.links_[source].lies_every);
        // Brought up to date before the calls to the bridge, so that they find the new state.
        missing = file.missing();
        if (file.is_dropped(source)) download_.bridge_->AbandonResource(&resource);
        const tagRANGE_ARRAY list = plugin_support::range_queue_to_array(changed);
        if (list.count != 0) download_.bridge_->DispatchRanges(list.count, list.items);
    }
    HRESULT GetCorrectingRanges(IRangesSetter* setter) override {
        const plugin_support::range_list blocks = file.wrong_blocks();
        return setter->SetRanges(static_cast<std::uint32_t>(blocks.size()), blocks.data());
    }
    HRESULT CheckCorrectPipe(std::uint64_t pos, std::uint64_t length, IDataPipe* pipe,
                             std::int32_t* allowed) override {
        com_ptr<IResource> resource;
        pipe->GetResource(resource.out());
        *allowed = file.may_correct(range(pos, length), source_of(resource.get()));
        return *allowed ? S_OK : S_FALSE;
    }
    // Asks only make sense for a block that has already received bytes, since deliveries looks it
    // up with at().
    HRESULT GetCorrectProcessInfo(std::uint64_t pos, std::uint64_t length,
                                  ICorrectProcessInfoSetter* setter) override {
        for (const delivery& each : file.deliveries(range(pos, length))) {
            // Contains the source's index, the same text that the constructor gives to the
            // resource. The setter gets a pointer into this string, which lives only until the end
            // of the round.
            const std::string url = "http://" + each.source + "/file";
            const tagRANGE_ARRAY list = plugin_support::range_queue_to_array(each.ranges);
            setter->AddInfo({static_cast<std::uint32_t>(url.size()), url.data()}, list.count, list.items);
        }
        return S_OK;
    }

    simulated_file file;

private:
    timed_download& download_;
};

timed_download::timed_download(std::uint64_t file_size, std::uint64_t block_size,
                               const std::vector<simulated_link>& links, std::int32_t mode)
    : links_(links), task_(platform::make_object<checked_task>(*this, simulated_file(file_size, block_size))),
      bridge_(platform::make_object<dispatcher_bridge_imp>(task_.get(), task_.get(), task_.get(), *task_)) {
    for (const simulated_link& link : links) {
        // The name is the index that the source is about to get, and only the first is made the
        // origin.
        const auto source =
            platform::make_object<fake_resource>(*task_, std::to_string(sources_.size()), sources_.empty());
        source->serves_ranges = link.has_ranges;
        source->mode_value = 1;
        sources_.push_back(source);
    }
    // The engine looks for further sources once the origin has answered.
    task_->on_first_data = [this](fake_resource&) {
        for (const auto& source : sources_) bridge_->AddResource(source.get());
    };
    set_mode(mode);
    bridge_->AddResource(sources_.front().get());
}

timed_download::~timed_download() {
    bridge_ = nullptr; // while all that its pipes use still exists
}

std::uint64_t timed_download::received_twice() const {
    return task_->file.received_twice();
}

// Starts the reader anew but keeps its waiting time, so that reader_waited covers all jumps
// together.
void timed_download::play_from(std::uint64_t position, std::uint64_t rate) {
    reader_ = {.position = position, .rate = rate, .waited = reader_.waited};
    bridge_->ProgressiveCommand(position);
}

// A complete file returns true even after the deadline. The clock is kept between calls, so a
// later call continues where the last one stopped.
bool timed_download::run_until(std::uint64_t deadline) {
    while (!task_->file.is_complete()) {
        if (now_ >= deadline) return false;
        now_ += step;
        // The dispatcher's clock moves before the pipes do, so that what they deliver is measured
        // at the new time.
        platform::set_tick64(start_tick_ + now_);
        // Walks a copy of each list of pipes, because advance may open or close some of them.
        for (std::size_t i = 0; i < sources_.size(); ++i)
            for (const auto& pipe : std::vector(sources_[i]->pipes)) advance(*pipe, links_[i]);
        read();
        // True except at 2000, 4000 and so on, since now_ grows in steps of 10.
        if (now_ % period >= step) continue;
        bridge_->run_pass();
        global_dispatcher::instance().dispatch_now(true);
    }
    return true;
}

// Does at most one thing per step: fail, connect, ask or deliver. The order of the checks matters,
// as a dead server must fail even while the pipe still waits.
void timed_download::advance(fake_pipe& pipe, const simulated_link& link) {
    connection& line = connections_[&pipe];
    // A new or closed pipe starts over, with no answer, no bytes counted and one round trip to
    // wait.
    if (!line.pipe || pipe.now == fake_pipe::stage::closed) line = {&pipe, now_ + link.round_trip};
    if (now_ >= link.dies_at) return pipe.fail();
    if (now_ < line.waits_until) return;
    if (pipe.now == fake_pipe::stage::connecting) return pipe.connect();
    if (pipe.assigned.ranges().empty()) return;
    const range wanted = pipe.assigned.ranges().front();
    // The answer at hand is of use only if it goes on exactly where the pipe's work begins.
    if (line.body.length() == 0 || line.body.pos() != wanted.pos()) return request(line, wanted, link);
    if (link.stalls_after != 0 && line.bytes >= link.stalls_after) return;
    if (link.breaks_after != 0 && line.bytes >= link.breaks_after) return pipe.fail();

    // A link of 4 MiB/s sends 41,943 bytes per step. Below 100 bytes/s the division gives 0, and
    // the link stays silent.
    const std::uint64_t length =
        std::min({std::uint64_t{link.speed} * step / 1000, line.body.length(), wanted.length()});
    if (length == 0) return;
    pipe.body_end = line.body.end();
    // The answer and the count are settled before deliver, which may bring the pipe new work.
    line.body = range::between(line.body.pos() + length, line.body.end());
    line.bytes += length;
    pipe.deliver(length);
}

void timed_download::request(connection& line, range wanted, const simulated_link& link) {
    // Something left of the old answer means that its connection must be given up. The new one
    // costs a second round trip and counts its bytes from 0, so stalls and breaks start over too.
    const bool reconnects = line.body.length() != 0;
    if (reconnects) line.bytes = 0;
    line.waits_until = now_ + link.round_trip * (reconnects ? 2 : 1);
    // The cut at the real size is needed for work that reaches beyond the end of the file.
    line.body = range::intersection(link.has_ranges ? wanted : range(), {0, task_->real_size});
    // Logs where the answer starts, which is what the tests compare for order.
    requests_.push_back(line.body.pos());
}

// Takes one step's worth of bytes, 73,400 at 7 MiB/s, or none at all: a single missing byte makes
// the reader wait for the whole step. A rate of 0 means no reader, and it stops once less than a
// full portion is left.
void timed_download::read() {
    const range next(reader_.position, reader_.rate * step / 1000);
    if (next.length() == 0 || next.end() > task_->real_size) return;
    if (task_->file.missing().intersects(next))
        reader_.waited += step;
    else
        reader_.position = next.end();
}

} // namespace wendle
