#pragma once

#include "plugin_support/com/lock.h"

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace pindrel {

// The numbered templates of the texts in connection infos. Their file is read once, when the first template
// is asked for; without one, every template is empty.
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
