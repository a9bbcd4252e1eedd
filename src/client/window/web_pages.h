#pragma once

#include "client/program.h"

#include <string>
#include <string_view>

namespace client {

// Opens pages of the service's web site in the browser.
class web_pages {
public:
    explicit web_pages(program& owner) : program_(owner) {}

    // Opens "/html/jump.html" with this value, which names the page.
    void open(std::string_view page) const;
    void open_forum() const;

    // Opens a page as the logged-in user. First the engine fetches a code for that, whose arrival is a
    // message.
    void open_logged_in(std::string_view page);
    void OnAuthCode() const;

private:
    program& program_;
    std::string page_; // the last that was chosen
};

} // namespace client
