/*
 * Keeps one task running for its clients while the inner task behind it changes. A switch takes
 * three steps: OnSwitchTask records the request and stops the old task, the old task's OnTaskEvent
 * puts the new one in its place and starts it, and the new task's OnTaskStarted clears the record.
 * The old end and the new start are kept from service_, which so sees a single run. state_lock_
 * guards the steps against calls from clients.
 */
#include "download/tasks/task/p2sp_task_shell.h"

#include "download/tasks/task/task_interfaces.h"
#include "platform/debug_text.h"
#include "plugin_support/base/assertion.h"

namespace ferrant {

using platform::catch_bad_alloc;
using plugin_support::scoped_lock;

CP2spTaskShell::CP2spTaskShell(std::shared_ptr<frame_gate> gate, com_ptr<IP2spEvents> service, task_kind kind,
                               com_ptr<IP2spTask5> inner)
    : CUnknownMultiThread("CP2spTaskShell"), gate_(std::move(gate)), service_(std::move(service)),
      kind_(kind), inner_(std::move(inner)) {
    inner_.as<IP2spEventsHolder>()->SetEventsHolder(this);
}

CP2spTaskShell::~CP2spTaskShell() {
    debug_assert(!switch_); // the new inner task would hold it
    inner_.as<IP2spEventsHolder>()->ClearEventsHolder(this);
}

// COM wants the same pointer for IUnknown each time, and the shell has several bases that derive
// from it, so one fixed base answers for it.
HRESULT CP2spTaskShell::QueryInterface(const guid& id, void** out) {
    if (!out) return E_POINTER;
    if (id == IP2spTaskEvents::iid || id == IP2spTaskEvents2::iid)
        *out = static_cast<IP2spTaskEvents2*>(this);
    else if (id == IP2spTaskEventsEx::iid || id == IUnknown::iid)
        *out = static_cast<IP2spTaskEventsEx*>(this);
    else if (!(*out = find_task_interface(*this, id)))
        *out = platform::find_interface<IStatObject, IP2pQueryResParam, IDispatcherBridgeGetter>(*this, id);
    if (!*out) return E_NOINTERFACE;
    AddRef();
    return S_OK;
}

// Returns a counted copy, so the caller can use the task without the lock, even if a switch
// replaces it meanwhile.
com_ptr<IP2spTask5> CP2spTaskShell::inner() const {
    const scoped_lock guard(state_lock_);
    return inner_;
}

bool CP2spTaskShell::is_switching() const {
    const scoped_lock guard(state_lock_);
    return switch_.has_value();
}

HRESULT CP2spTaskShell::Start() {
    {
        const scoped_lock guard(state_lock_);
        if (kind_ == task_kind::pre_download) kind_ = task_kind::fresh;
    }
    return inner()->Start();
}

HRESULT CP2spTaskShell::Stop() {
    // Comes first, since the old task's end notice would otherwise carry out the switch and start
    // a new download after the stop.
    cancel_switch();
    return inner()->Stop();
}

HRESULT CP2spTaskShell::StopAsync() {
    return cancel_switch() ? S_OK : inner()->StopAsync();
}

// Returns true if there was a switch whose old inner task is still stopping.
bool CP2spTaskShell::cancel_switch() {
    const scoped_lock guard(state_lock_);
    // Once the new task is in place, a stop has to go to that task, and the record must stay so
    // that OnTaskStarted still withholds its start notice.
    if (!switch_ || switch_->is_detached) return false;
    switch_.reset();
    return true;
}

std::int32_t CP2spTaskShell::IsRunning() {
    return is_switching() || inner()->IsRunning();
}

HRESULT CP2spTaskShell::GetTaskInfo(task_info* info) {
    {
        const scoped_lock guard(state_lock_);
        if (switch_) return *info = switch_->last_info, S_OK;
    }
    return inner()->GetTaskInfo(info);
}

HRESULT CP2spTaskShell::OnTaskStarted(IP2spTask*) {
    inner()->Advise(this);
    {
        const scoped_lock guard(state_lock_);
        if (std::exchange(switch_, std::nullopt)) return S_OK;
    }
    return service_->OnTaskStarted(this);
}

// A sink may begin the next run at once, so this one is cleared away before the notice.
HRESULT CP2spTaskShell::OnTaskEvent(IP2spTask*, std::int32_t type) {
    // The calls below may drop the inner task's references to the shell, and a client may have
    // released its own already.
    const com_ptr<IP2spTask> self(this);
    const com_ptr<IP2spTask5> ended = inner();
    {
        const scoped_lock guard(state_lock_);
        ended->Unadvise(this);
        if (switch_) {
            if (catch_bad_alloc([&] { return carry_out_switch() ? S_OK : E_FAIL; }) == S_OK) return S_OK;
            platform::write_debug_text("a download fails: no task can carry it on from its new URL");
            switch_.reset();
            // The old task ended because the switch had stopped it, so its own exit type would
            // hide the failure.
            type = EXIT_FAILED;
        }
    }
    return service_->OnTaskEvent(this, type);
}

// A continued task is bound to its files, so its run just ends.
HRESULT CP2spTaskShell::OnSwitchTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                                     tagSTRING name, tagSTRING_ARRAY) {
    return catch_bad_alloc([&] {
        pending_switch pending{.next =
                                   make_request(task_kind::fresh, url, referrer, task_text, folder, name)};
        const com_ptr<IP2spTask5> old = inner();
        old->GetTaskInfo(&pending.last_info);
        {
            const scoped_lock guard(state_lock_);
            // Recorded before StopAsync, so that the end notice which the stop brings finds the
            // switch and is not passed on as the end of the run.
            if (kind_ != task_kind::continued) switch_ = std::move(pending);
        }
        old->StopAsync();
    });
}

// Replaces the inner task and starts the new one. Returns false if that fails. The lock is held, so that a
// client's Stop finds either the old task or a started one.
bool CP2spTaskShell::carry_out_switch() {
    task_request next = switch_->next;
    // The request was made as fresh. The kind is read only now, because a Start since then may
    // have turned a pre-download into a fresh one.
    next.kind = kind_;
    const std::optional<task_provider> provider = find_provider(next.url);
    const com_ptr<IP2spTask5> created = provider ? create_inner_task(gate_, *provider, next) : nullptr;
    if (!created) return false;
    std::exchange(inner_, created).as<IP2spEventsHolder>()->ClearEventsHolder(this);
    created.as<IP2spEventsHolder>()->SetEventsHolder(this);
    // Set before the start, because OnTaskStarted may empty switch_ while that call is still under
    // way.
    switch_->is_detached = true;
    return succeeded(kind_ == task_kind::pre_download ? created->Resume() : created->Start());
}

HRESULT CP2spTaskShell::OnReserved() {
    return catch_bad_alloc([&] {
        // Sinks are registered under the older interface; those that do not offer IP2spTaskEvents2
        // are passed over.
        for (const com_ptr<IP2spTaskEvents>& sink : sinks())
            if (const auto newer = sink.as<IP2spTaskEvents2>()) newer->OnReserved();
    });
}

} // namespace ferrant
