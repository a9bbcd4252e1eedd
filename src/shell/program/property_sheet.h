#pragma once

#include "interfaces/desktop/shell_prop_sheet_ext.h"

#include <QDialog>
#include <QTabWidget>
#include <vector>

namespace shell {

// The properties of one thing: a tab for each page, above OK, Cancel and Apply.
class property_sheet : public QDialog {
public:
    explicit property_sheet(const QString& title);
    ~property_sheet() override;

    void add(const property_page& page);
    bool is_empty() const { return pages_.empty(); }

private:
    // Applies all pages if one has changed.
    void apply();

    std::vector<property_page> pages_;
    QTabWidget* const tabs_;
    QPushButton* apply_;
};

} // namespace shell
