#pragma once

#include <QWidget>

namespace client {

// One page of the options. What the user changes on it takes effect when it is applied.
class option_page : public QWidget {
    Q_OBJECT

public:
    option_page();

    bool IsModified() const { return is_modified_; }
    // Puts the page's values in force.
    void Apply();

Q_SIGNALS:
    void modified();

protected:
    void on_change(); // by the user
    virtual void apply_values() = 0;

private:
    bool is_modified_ = false;
};

} // namespace client
