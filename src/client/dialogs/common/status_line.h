// The line in which a dialog says how a request stands, or what is wrong with an input.
#pragma once

#include "client/images/skin_static.h"

namespace client {

class status_line : public CSkinXStatic {
    Q_OBJECT

public:
    explicit status_line(QWidget* parent = nullptr);

    // The arguments are put into the text, if it has places for them.
    void show_error(std::uint32_t text, std::initializer_list<QString> arguments = {});
    void show_progress(std::uint32_t text);
};

} // namespace client
