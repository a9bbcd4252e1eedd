#pragma once

#include "plugin_support/com/lock.h"

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace pindrel {

// The numbered message templates of CConnectInfo. The file is read once, on first use; without a file, every
// template is empty.
class msg_pool {
public:
    void set_file(std::string_view path);
    std::string get(std::int32_t number);

private:
    void load();

    std::string file_;
    plugin_support::mutex lock_;
    std::map<std::int64_t, std::string> templates_;
    bool loaded_ = false;
};

} // namespace pindrel
