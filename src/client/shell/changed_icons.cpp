#include "client/shell/changed_icons.h"

#include "interfaces/desktop/shell_names.h"
#include "platform/text/text.h"
#include "platform/threads/clock.h"
#include "shell/common/change_signal.h"

#include <QDBusMessage>

namespace client {
namespace {

constexpr std::uint32_t gathering_time = 200;
constexpr std::size_t max_paths = 1000; // with more, everything counts as changed

// Calls the bus itself, without waiting for its answer.
void call_bus(const QDBusConnection& bus, const char* method, const QVariantList& arguments) {
    const QString service = "org.freedesktop.DBus";
    QDBusMessage message = QDBusMessage::createMethodCall(service, "/org/freedesktop/DBus", service, method);
    message.setArguments(arguments);
    bus.send(message);
}

std::string_view without_end_separators(std::string_view path) {
    return path.substr(0, path.find_last_not_of('\\') + 1);
}

} // namespace

std::vector<std::string> paths_up_to_root(std::string_view root, std::string_view path) {
    std::vector<std::string> paths;
    if (root.empty() || path.empty()) return paths;
    const std::string start = platform::to_lower(without_end_separators(root)) + '\\';
    do {
        paths.emplace_back(path);
        path = path.substr(0, std::min(path.rfind('\\'), path.size()));
    } while (platform::to_lower(path).starts_with(start));
    return paths;
}

changed_icons::changed_icons(const QDBusConnection& bus) : bus_(bus) {
    timer_.setSingleShot(true);
    timer_.callOnTimeout([this] { send(); });
    // After a restart the previous program may still own the name, and this one gets it next.
    constexpr uint queue_for_it = 0;
    call_bus(bus_, "RequestName", {shell_bus_name, queue_for_it});
}

changed_icons::~changed_icons() {
    call_bus(bus_, "ReleaseName", {shell_bus_name});
}

void changed_icons::NotifyShellAttributesUpToRoot(std::string_view root, std::string_view path) {
    if (root.empty() || path.empty()) return;
    // The engine reports the root alone when more has changed than it lists.
    is_everything_ |=
        platform::equal_ignoring_case(without_end_separators(path), without_end_separators(root));
    if (!is_everything_)
        for (std::string& changed : paths_up_to_root(root, path)) paths_.insert(std::move(changed));
    is_everything_ |= paths_.size() > max_paths;
    if (!timer_.isActive()) timer_.start(platform::real_time(gathering_time));
}

void changed_icons::send() {
    std::vector<std::string> paths;
    if (!is_everything_) paths.assign(paths_.begin(), paths_.end());
    paths_.clear();
    is_everything_ = false;
    shell::announce_changes(paths, bus_);
}

} // namespace client
