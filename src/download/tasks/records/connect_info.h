// The channel on which a task tells its client what it is doing.
#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/host/connect_info.h"

#include <cstdint>
#include <string>

namespace ferrant {

// The component that writes a line. Its number and owner go with the line.
struct client_identifier {
    static constexpr std::int32_t no_resource = -1;

    std::string name = "main";
    std::int32_t number = no_resource; // the index of a source in resource_info_ex
    std::int32_t owner = 0;
};

enum class line_level : std::int32_t { info = 2, error = 3, warning = 4 };

// Holds one reference to an IConnectInfo and writes lines to it. An empty holder drops them.
class connect_info {
public:
    connect_info() = default;
    explicit connect_info(IConnectInfo* channel) : channel_(channel) {}

    IConnectInfo* get() const { return channel_.get(); }

    // Writes a text as it stands.
    void add_text(line_level level, const std::string& text, const client_identifier& from) const;
    // Writes the message with this number, such as a state code. The values replace its "$1" and "$2".
    void add_message(line_level level, std::int32_t number, const client_identifier& from) const;
    void add_message(line_level level, std::int32_t number, std::uint64_t value,
                     const client_identifier& from) const;
    void add_message(line_level level, std::int32_t number, const std::string& value,
                     const client_identifier& from) const;
    void add_message(line_level level, std::int32_t number, const std::string& first,
                     const std::string& second, const client_identifier& from) const;

private:
    com_ptr<IConnectInfo> channel_;
};

using task_event_channel = connect_info;

} // namespace ferrant
