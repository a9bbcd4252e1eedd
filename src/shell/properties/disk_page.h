#pragma once

#include <QCheckBox>
#include <functional>

namespace pellory {

// The virtual disk's page: the account, its space and the sync folder, while the program runs and a user is
// logged in. It reads them once.
class disk_page : public QWidget {
public:
    explicit disk_page(std::function<void()> on_change);

    // Removes the virtual disk if the user has asked for that.
    void apply() const;

private:
    QCheckBox* const remove_;
};

} // namespace pellory
